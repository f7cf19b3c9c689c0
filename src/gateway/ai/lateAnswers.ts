// Of two answers to one question the last one counts. But the first may have arrived unnoticed as the line broke: then
// the last one is carried out in the form that fits by now, or the person is told.
import type { Frame, OutboxEntry } from '../contracts';
import type { SentBy } from '../line/sentFrames';
import type { AiDraft, AiPermission } from './records';
import type { aiSends } from './sends';
import { aiPermissionVersion } from './views';

export const DRAFT_SENT_BEFORE = 'That draft had already been sent before you discarded it.';
export const DRAFT_DISCARDED_BEFORE = 'That draft had already been discarded. It wasn’t sent.';
export const AI_TURNED_OFF_BEFORE =
  'That AI was turned off meanwhile. You can allow it under AI messages in your settings.';

type Decision = SentBy<typeof aiSends, 'ai-permission-set'>;
type DraftAnswer = 'send' | 'discard';

interface LateAnswersOptions {
  readonly decide: (decision: Decision) => void;
  readonly tell: (text: string) => void;
}

export function createLateAnswers({ decide, tell }: LateAnswersOptions) {
  /** The last answer of each draft that is still listed, and whether the other one was given before. */
  const drafts = new Map<string, { readonly answer: DraftAnswer; readonly isSecond: boolean }>();
  /** The next list of drafts is from before anything that waits for this connection. */
  let isFirstList = false;
  /** The last decision about each friend's AI, until a list shows it. */
  const decisions = new Map<string, { readonly decision: Decision; readonly isSecond: boolean }>();

  function onDecision(decision: Decision): void {
    const { fromUserId, allow } = decision;
    const last = decisions.get(fromUserId);
    const isSecond = last !== undefined && (last.isSecond || last.decision.allow !== allow);
    decisions.set(fromUserId, { decision, isSecond });
  }

  return {
    onAuthOk() {
      isFirstList = true;
    },
    onDraftAnswer(draftId: string, answer: DraftAnswer) {
      const last = drafts.get(draftId);
      drafts.set(draftId, {
        answer,
        isSecond: last !== undefined && (last.isSecond || last.answer !== answer),
      });
    },
    onDraftRefused: (draftId: string) => void drafts.delete(draftId),
    onDrafts(list: readonly AiDraft[]) {
      const listed = new Set(list.map(({ id }) => id));
      for (const [id, { answer, isSecond }] of drafts) {
        if (!listed.has(id)) {
          drafts.delete(id);
          if (isSecond) tell(answer === 'send' ? DRAFT_DISCARDED_BEFORE : DRAFT_SENT_BEFORE);
        } else if (isFirstList) drafts.set(id, { answer, isSecond: false });
      }
      isFirstList = false;
    },

    onDecision,
    onPermissions(list: readonly AiPermission[]) {
      for (const [userId, { decision, isSecond }] of decisions) {
        const now = list.find(({ fromUserId }) => fromUserId === userId);
        const expectAt = now && aiPermissionVersion(now);
        // It hasn't arrived yet.
        if (now?.state === decision.expect && expectAt === decision.expectAt) continue;
        decisions.delete(userId);
        // Gone with the friendship, or asked anew.
        if (!now || now.state === 'pending' || (now.state === 'allowed') === decision.allow) continue;
        // What another device has shut out stays out.
        if (decision.allow && !isSecond) tell(AI_TURNED_OFF_BEFORE);
        else decide({ ...decision, expect: now.state, expectAt: aiPermissionVersion(now) });
      }
    },
    restoreOutbox(entries: readonly OutboxEntry[]) {
      const isDecision = (msg: Frame): msg is Frame & Decision => msg.type === 'ai-permission-set';
      for (const { msg } of entries) {
        if (isDecision(msg) && !decisions.has(msg.fromUserId)) onDecision(msg);
      }
    },
    reset() {
      drafts.clear();
      decisions.clear();
      isFirstList = false;
    },
  };
}
