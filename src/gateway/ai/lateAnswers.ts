// When a person answers the same question twice, the last answer counts. The first may have arrived unnoticed as the
// connection broke: then the last is sent again in the form that fits by now, or the person is told.
import type { SentBy } from '../line/sentFrames';
import type { PendingChanges } from '../pendingChanges';
import type { AiDraft, AiPermission } from './records';
import type { aiSends } from './sends';
import { aiPermissionVersion } from './views';

export const DRAFT_SENT_BEFORE = 'That draft had already been sent before you discarded it.';
export const DRAFT_DISCARDED_BEFORE = 'That draft had already been discarded. It wasn’t sent.';
export const AI_TURNED_OFF_BEFORE =
  'That AI was turned off meanwhile. You can allow it under AI messages in your settings.';

export type Decision = SentBy<typeof aiSends, 'ai-permission-set'>;
const DRAFT_ANSWERS = ['ai-draft-send', 'ai-draft-discard'] as const;
export type DraftAnswer = (typeof DRAFT_ANSWERS)[number];

/** The person's last decision about a friend's AI, as long as the server isn't known to have it. */
export const decisionOn = (pendingChanges: PendingChanges['of'], friendId: string): Decision | undefined =>
  pendingChanges('ai-permission-set').find(({ fromUserId }) => fromUserId === friendId);

/** The person's last answer about a draft, as long as the server isn't known to have it. */
export const answerTo = (pendingChanges: PendingChanges['of'], id: string): DraftAnswer | undefined =>
  DRAFT_ANSWERS.find((answer) => pendingChanges(answer).some(({ draftId }) => draftId === id));

interface LateAnswersOptions {
  readonly pendingChanges: PendingChanges;
  readonly decide: (decision: Decision) => void;
  readonly tell: (text: string) => void;
}

export function createLateAnswers({ pendingChanges, decide, tell }: LateAnswersOptions) {
  /** Friends and drafts about which the person changed their mind before the first answer was confirmed. */
  const reconsidered = new Set<string>();

  function note<T>(id: string, first: T | undefined, last: T): void {
    if (first === undefined) reconsidered.delete(id);
    else if (first !== last) reconsidered.add(id);
  }

  return {
    /** Like `onDraftAnswer`, to be called before the answer is sent. */
    onDecision: ({ fromUserId, allow }: Decision) =>
      note(fromUserId, decisionOn(pendingChanges.of, fromUserId)?.allow, allow),
    onDraftAnswer: (draftId: string, answer: DraftAnswer) =>
      note(draftId, answerTo(pendingChanges.of, draftId), answer),
    onDraftRefused: (draftId: string) => void reconsidered.delete(draftId),

    /** `isFirst`: the connection's first list, made before the answers that waited for it arrived. */
    onDrafts(drafts: readonly AiDraft[], isFirst: boolean) {
      const listed = new Set(drafts.map(({ id }) => id));
      for (const id of reconsidered) {
        const answer = answerTo(pendingChanges.of, id);
        if (!answer || (listed.has(id) && !isFirst)) continue;
        reconsidered.delete(id);
        if (!listed.has(id)) tell(answer === 'ai-draft-send' ? DRAFT_DISCARDED_BEFORE : DRAFT_SENT_BEFORE);
      }
    },
    onPermissions(permissions: readonly AiPermission[]) {
      for (const decision of pendingChanges.of('ai-permission-set')) {
        const { fromUserId, allow, expect, expectAt } = decision;
        const now = permissions.find((permission) => permission.fromUserId === fromUserId);
        // Gone with the friendship, asked for anew, or still as it was when the person decided: nothing to correct.
        if (!now || now.state === 'pending') continue;
        const version = aiPermissionVersion(now);
        if ((now.state === 'allowed') === allow || (now.state === expect && version === expectAt)) continue;
        // An AI that another device has turned off stays off.
        if (allow && !reconsidered.has(fromUserId)) tell(AI_TURNED_OFF_BEFORE);
        else decide({ ...decision, expect: now.state, expectAt: version });
      }
    },
    reset: () => reconsidered.clear(),
  };
}
