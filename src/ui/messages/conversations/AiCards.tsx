// Cards that AI tools bring into a conversation: drafts from the person's own AI, and a friend's AI asking for
// permission to write.
import { type ReactNode, useEffect, useState } from 'react';
import { ScrollView, useWindowDimensions, View } from 'react-native';
import { answerTo } from '../../../gateway/ai/lateAnswers';
import type { AiDraft, AiDraftNotice, AiDraftResult, ConversationTarget } from '../../../gateway/ai/records';
import type { AiApi } from '../../../gateway/ai/sync';
import { aiDraftNoticeFresh, aiDraftsFor, isSameConversation } from '../../../gateway/ai/views';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { systemClock } from '../../../platform/clock';
import {
  AI_CARD_PRESENCE_LABEL,
  AI_DRAFT_DETAIL,
  AI_REQUEST_DETAIL,
  aiDraftOutcomeText,
  aiDraftTitle,
  aiHeldLine,
  aiRequestText,
} from '../../../vocabulary/aiTexts';
import { HAPPENS_ONCE_ONLINE, SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import { ActionButton } from '../../controls/ActionButton';
import { FoldedText, useFold } from '../../controls/FoldedText';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import { createStyles } from '../../createStyles';
import { MovingRows } from '../../overlays/MovingRows';
import { NewlyShown } from '../../overlays/NewlyShown';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';

const OUTCOME_SHOWN_MS = 6000;
/** Maximum height of a stack of cards, as a share of the window's. */
const MAX_FRACTION = 0.4;
/** Lines of a draft shown at first, so that the next card stays visible. */
const DRAFT_LINES = 6;
const BODY_LINE = 20;

/** The result of the conversation's last draft, while it is recent. */
function freshNotice({ aiDraftNotice: notice }: AiApi, target: ConversationTarget): AiDraftNotice | null {
  if (!notice || !aiDraftNoticeFresh(notice, systemClock.now())) return null;
  return isSameConversation(notice.target, target) ? notice : null;
}

interface AiDraftBannerProps {
  readonly gateway: MobileGateway;
  readonly target: ConversationTarget;
}

/** The AI drafts that wait in a conversation; nothing if there are none or the server doesn't support them. */
export function AiDraftBanner({ gateway, target }: AiDraftBannerProps) {
  const ai = useGatewayValue(gateway, (g) => (g.features.aiSettings === true ? g.ai : undefined));
  const isOnline = useGatewayValue(gateway, (g) => g.authed);
  return ai && <OpenDrafts gateway={gateway} ai={ai} isOnline={isOnline} target={target} />;
}

interface OpenDraftsProps extends AiDraftBannerProps {
  readonly ai: AiApi;
  readonly isOnline: boolean;
}

function OpenDrafts({ gateway, ai, isOnline, target }: OpenDraftsProps) {
  const { clearAiDraftNotice } = ai;
  const notice = freshNotice(ai, target);
  useEffect(() => {
    if (notice) return systemClock.setTimer(OUTCOME_SHOWN_MS, clearAiDraftNotice);
  }, [notice, clearAiDraftNotice]);
  return (
    <>
      {notice && (
        <Text role="status" testID="ai-draft-outcome" style={styles.outcome}>
          {aiDraftOutcomeText(notice.outcome, notice.message)}
        </Text>
      )}
      <AiDraftCards gateway={gateway} ai={ai} isOnline={isOnline} drafts={aiDraftsFor(ai.aiDrafts, target)} />
    </>
  );
}

interface AiDraftCardsProps extends Omit<OpenDraftsProps, 'target'> {
  readonly drafts: readonly AiDraft[];
}

/** A draft is shown until it is missing from the server's next list. */
function AiDraftCards({ gateway, ai, isOnline, drafts }: AiDraftCardsProps) {
  if (drafts.length === 0) return null;
  return (
    <NewlyShown question style={styles.shrinking}>
      <MovingRows style={styles.shrinking}>
        <Stack testID="ai-draft-stack">
          {drafts.map((draft) => (
            <AiDraftCard
              key={draft.id}
              gateway={gateway}
              draft={draft}
              result={ai.aiDraftResults.get(draft.id)}
              isOnline={isOnline}
              onSend={() => ai.sendAiDraft(draft.id)}
              onDiscard={() => ai.discardAiDraft(draft.id)}
            />
          ))}
        </Stack>
      </MovingRows>
    </NewlyShown>
  );
}

interface UnderWayProps {
  /** What is being done, as a sentence. */
  readonly children: string;
  readonly isOnline: boolean;
}

/** Replaces the buttons once the person has answered, and says if the answer waits for the connection. */
const UnderWay = ({ children, isOnline }: UnderWayProps) => (
  <Text role="status" style={styles.dim}>
    {isOnline ? children : `${children} ${HAPPENS_ONCE_ONLINE}`}
  </Text>
);

interface AiDraftCardProps extends Pick<AiDraftBannerProps, 'gateway'> {
  readonly draft: AiDraft;
  /** Set if the server refused to send the draft. */
  readonly result: AiDraftResult | undefined;
  readonly isOnline: boolean;
  readonly onSend: () => void;
  readonly onDiscard: () => void;
}

/** A draft is sent in the person's name, so it can be sent only after all of it could be read. */
function AiDraftCard(props: AiDraftCardProps) {
  const { gateway, draft, result, isOnline, onSend, onDiscard } = props;
  const answer = useGatewayValue(gateway, (g) => answerTo(g.pendingChanges, draft.id));
  const { tokenName, body } = draft;
  const isSent = answer === 'ai-draft-send';
  const fold = useFold(DRAFT_LINES, BODY_LINE);
  const refusal = result?.outcome === 'refused' && result.message;
  return (
    <Card testID="ai-draft-card">
      <Text style={styles.dim}>{aiDraftTitle(tokenName)}</Text>
      <FoldedText fold={fold} more="Show all before you send it" style={styles.body}>
        {body}
      </FoldedText>
      {answer ? (
        <UnderWay isOnline={isOnline}>{isSent ? 'Sending…' : 'Discarding…'}</UnderWay>
      ) : refusal ? (
        <Text role="alert" testID="ai-draft-refused" style={styles.refusal}>
          {refusal}
        </Text>
      ) : (
        <Text style={styles.title}>{AI_DRAFT_DETAIL}</Text>
      )}
      <View style={styles.buttons}>
        <ActionButton
          tone="quiet"
          label="Discard"
          spoken={`Discard the draft from ${tokenName}`}
          testID="ai-draft-discard"
          busy={answer === 'ai-draft-discard'}
          onPress={onDiscard}
        />
        <ActionButton
          label="Send"
          spoken={`Send the draft from ${tokenName}`}
          testID="ai-draft-send"
          busy={isSent}
          disabled={isSent || !fold.isWhole}
          onPress={onSend}
        />
      </View>
    </Card>
  );
}

interface AiRequestCardProps {
  readonly name: string;
  /** `held` messages wait for the answer. Without one, they are deleted at `dropsAt`. */
  readonly held?: number;
  readonly dropsAt?: number;
  /** Offers to let the AI see also when the person is online. */
  readonly presenceChoice?: boolean;
  /** An AI can't be allowed while offline. */
  readonly isOnline: boolean;
  /** The person's last decision, until the server's list shows it. */
  readonly allowed?: boolean | undefined;
  readonly onAllow: (seePresence?: boolean) => void;
  readonly onDeny: () => void;
}

export function AiRequestCard(props: AiRequestCardProps) {
  const { name, held, dropsAt, presenceChoice = false, isOnline, allowed, onAllow, onDeny } = props;
  const [seePresence, setSeePresence] = useState(true);
  const heldLine = aiHeldLine(name, held, dropsAt);
  return (
    <Stack>
      <Card testID="ai-request-card">
        <Text style={styles.title}>{aiRequestText(name)}</Text>
        {heldLine && <Text style={styles.body}>{heldLine}</Text>}
        <Text style={styles.dim}>{AI_REQUEST_DETAIL}</Text>
        {presenceChoice && (
          <View style={styles.toggle}>
            <SettingsToggle
              label={AI_CARD_PRESENCE_LABEL}
              value={seePresence}
              onChange={setSeePresence}
              testID="ai-request-presence"
            />
          </View>
        )}
        {allowed !== undefined ? (
          <UnderWay isOnline={isOnline}>{allowed ? 'Allowing…' : 'Declining…'}</UnderWay>
        ) : (
          !isOnline && (
            <Text role="status" style={styles.dim}>
              {SEND_ONCE_ONLINE}
            </Text>
          )
        )}
        <NewlyShown question style={styles.buttons}>
          <ActionButton
            tone="quiet"
            label="Don’t allow"
            spoken={`Don’t allow AI messages from ${name}`}
            testID="ai-request-deny"
            busy={allowed === false}
            onPress={onDeny}
          />
          <ActionButton
            label="Allow"
            spoken={`Allow AI messages from ${name}`}
            testID="ai-request-allow"
            busy={allowed === true}
            disabled={allowed === true || !isOnline}
            onPress={() => onAllow(presenceChoice ? seePresence : undefined)}
          />
        </NewlyShown>
      </Card>
    </Stack>
  );
}

interface PartProps {
  readonly testID?: string;
  readonly children: ReactNode;
}

/** Scrolls when it gets high, to leave room for the messages and the text field in a low window. */
function Stack({ testID, children }: PartProps) {
  const { height } = useWindowDimensions();
  return (
    <ScrollView
      testID={testID}
      keyboardShouldPersistTaps="handled"
      style={[styles.stack, { maxHeight: Math.round(height * MAX_FRACTION) }]}
    >
      {children}
    </ScrollView>
  );
}

const Card = ({ testID, children }: PartProps) => (
  <View testID={testID} style={styles.card}>
    {children}
  </View>
);

const styles = createStyles({
  outcome: {
    margin: space.sm,
    padding: space.md,
    borderRadius: radius.sm,
    backgroundColor: colors.bgElevated,
    color: colors.text,
    fontSize: typeScale.bodyLg,
  },
  stack: { flexGrow: 0, flexShrink: 1 },
  shrinking: { flexShrink: 1, minHeight: 0 },
  card: {
    gap: space.sm,
    margin: space.sm,
    paddingVertical: space.md,
    paddingHorizontal: space.md,
    borderRadius: radius.sm,
    borderLeftWidth: 3,
    borderLeftColor: colors.accent,
    backgroundColor: colors.bgElevated,
  },
  title: { color: colors.text, fontSize: typeScale.title, fontWeight: '600', lineHeight: 21 },
  body: { color: colors.text, fontSize: typeScale.bodyLg, lineHeight: BODY_LINE },
  dim: { color: colors.textDim, fontSize: typeScale.meta, lineHeight: 17 },
  refusal: { color: colors.dangerText, fontSize: typeScale.bodyLg },
  // Cancels the row's own margins, since the card has some already.
  toggle: { marginHorizontal: -space.md },
  buttons: { flexDirection: 'row', justifyContent: 'flex-end', gap: space.sm },
});
