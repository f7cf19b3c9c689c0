import { View } from 'react-native';
import { decisionOn } from '../../../gateway/ai/lateAnswers';
import { pendingAiRequestFrom } from '../../../gateway/ai/views';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { aiDenyConfirm } from '../../../vocabulary/aiTexts';
import type { Friend } from '../../../vocabulary/people/people';
import { createStyles } from '../../createStyles';
import { CANCEL, showAlert } from '../../overlays/alert';
import { AiDraftBanner, AiRequestCard } from './AiCards';
import { CallbackRequestBanner } from './CallbackRequestBanner';

interface DmBannerProps {
  readonly gateway: MobileGateway;
  readonly friend: Friend;
  readonly callBusy: boolean;
  readonly onCallBack?: () => void;
}

/** What waits for an answer in a direct conversation: a request to call back, an AI's request to write, AI drafts. */
export function DmBanner({ gateway, friend, callBusy, onCallBack }: DmBannerProps) {
  const { userId, displayName: name } = friend;
  const callback = useGatewayValue(gateway, (g) =>
    g.calls.callbackRequests.find((one) => one.fromUserId === userId),
  );
  const request = useGatewayValue(gateway, (g) =>
    g.features.aiDms === true ? pendingAiRequestFrom(g.ai.aiPermissions, userId) : null,
  );
  const decision = useGatewayValue(gateway, (g) => decisionOn(g.pendingChanges, userId));
  const isOnline = useGatewayValue(gateway, (g) => g.authed);
  const answer = (allow: boolean, requestedAt: number, seePresence?: boolean) =>
    gateway.ai.setAiPermission(userId, allow, 'pending', requestedAt, seePresence);

  function denyAi(held: number | undefined, requestedAt: number): void {
    const { title, body } = aiDenyConfirm(name, held);
    showAlert(title, body, [
      CANCEL,
      { text: 'Don’t allow', style: 'destructive', onPress: () => answer(false, requestedAt) },
    ]);
  }

  return (
    <>
      {callback && (
        <CallbackRequestBanner
          name={name}
          at={callback.at}
          callBusy={callBusy}
          onCallBack={onCallBack}
          onDismiss={() => gateway.calls.dismissCallback(userId)}
        />
      )}
      <View style={styles.ai}>
        {request && (
          <AiRequestCard
            key={`${userId} ${request.requestedAt}`}
            name={name}
            presenceChoice={gateway.features.aiReach === true}
            isOnline={isOnline}
            allowed={decision?.expectAt === request.requestedAt ? decision.allow : undefined}
            held={request.held}
            dropsAt={request.dropsAt}
            onAllow={(seePresence) => answer(true, request.requestedAt, seePresence)}
            onDeny={() => denyAi(request.held, request.requestedAt)}
          />
        )}
        {gateway.features.aiDms === true && (
          <AiDraftBanner gateway={gateway} target={{ kind: 'dm', userId }} />
        )}
      </View>
    </>
  );
}

// Leaves at least a third of the screen to the messages and the text field.
const styles = createStyles({ ai: { flexShrink: 1, minHeight: 0, maxHeight: '65%' } });
