import { useState } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { useGiven } from '../../../state/hooks/useGiven';
import { AI_POSTS_HINT, AI_POSTS_LABEL } from '../../../vocabulary/aiTexts';
import { SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import { groupLabel } from '../../../vocabulary/people/names';
import { groupCallButtonLabel } from '../../../vocabulary/people/noticeTexts';
import type { Group } from '../../../vocabulary/people/people';
import { ConnectionWaitLine } from '../../controls/connectionWait';
import { IconButton } from '../../controls/IconButton';
import { CANCEL, showAlert } from '../../overlays/alert';
import { NewlyShown } from '../../overlays/NewlyShown';
import type { ThreadMenuRow } from '../../thread/sheets/ThreadMenuSheet';
import { ThreadScreen } from '../../thread/ThreadScreen';
import { GroupBanner } from './GroupBanner';
import { type GroupSurroundings, groupConversation } from './groupConversation';
import { useMuteControl } from './muteControls';

interface GroupScreenProps extends GroupSurroundings {
  readonly onBack: () => void;
  /** Starts the group's call or joins the running one; absent if the app can't make calls. */
  readonly onJoinCall?: (group: Group) => void;
  /** Another call is running. */
  readonly callBusy?: boolean;
}

export const GroupScreen = (props: GroupScreenProps) => <OpenGroup key={props.group.id} {...props} />;

function OpenGroup(props: GroupScreenProps) {
  const { group, selfUserId, gateway, onBack, onJoinCall, callBusy } = props;
  const { id } = group;
  const title = groupLabel(group, selfUserId);
  const given = useGiven(props);
  const [conversation] = useState(() => groupConversation(given));
  const callRuns = useGatewayValue(
    gateway,
    (g) => g.groups.calls.get(id)?.some((userId) => userId !== selfUserId) ?? false,
  );
  const canJoin = callRuns && !callBusy;
  const [callRan, setCallRan] = useState(callRuns);
  if (callRuns && !callRan) setCallRan(true);
  const mute = useMuteControl({ gateway, convoId: id, title });
  const aiPostsRows = useAiPostsRows(gateway, group, selfUserId);
  return (
    <>
      <ThreadScreen
        conversation={conversation}
        onBack={onBack}
        subtitle={<ConnectionWaitLine />}
        isMuted={mute.muted}
        menuRows={[mute.menuRow, ...aiPostsRows]}
        headerAction={
          onJoinCall && (
            // A finger on its way to "Join" as the call ends must not start another.
            <NewlyShown question={callRan && !callRuns}>
              <IconButton
                name="phone"
                variant={canJoin ? 'accent' : 'plain'}
                text={canJoin ? 'Join' : undefined}
                disabled={callBusy}
                accessibilityLabel={groupCallButtonLabel(title, callRuns)}
                onPress={() => onJoinCall(group)}
              />
            </NewlyShown>
          )
        }
        banner={<GroupBanner group={group} selfUserId={selfUserId} gateway={gateway} onLeft={onBack} />}
      />
      {mute.sheet}
    </>
  );
}

/** The menu row with which a group's owner decides whether members' AIs may post. */
function useAiPostsRows(
  gateway: MobileGateway,
  { id, ownerId, aiPosts = false }: Group,
  selfUserId: string,
): readonly ThreadMenuRow[] {
  const offered = useGatewayValue(gateway, (g) => g.features.aiSettings === true);
  if (!offered || ownerId !== selfUserId) return [];
  const state = aiPosts ? 'on' : 'off';
  const ask = () => {
    const title = `${AI_POSTS_LABEL}?`;
    if (!aiPosts && !gateway.authed) {
      showAlert(title, SEND_ONCE_ONLINE);
      return;
    }
    showAlert(title, `${AI_POSTS_HINT} It is ${state} now.`, [
      CANCEL,
      {
        text: aiPosts ? 'Turn off' : 'Allow',
        style: aiPosts ? 'destructive' : 'default',
        onPress: () => gateway.groups.setGroupAiPosts(id, !aiPosts),
      },
    ]);
  };
  return [{ key: 'ai-posts', icon: 'sliders', label: `${AI_POSTS_LABEL}: ${state}`, onPress: ask }];
}
