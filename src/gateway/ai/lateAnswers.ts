// Of two answers to one question the last one counts. But the first may have arrived unnoticed as the line broke: then
// the last one is carried out in the form that fits by now, or the person is told.
import { withKey, withoutKey } from '../../vocabulary/maps';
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
const DRAFT_ANSWERS = ['ai-draft-send', 'ai-draft-discard'] as const;
export type DraftAnswer = (typeof DRAFT_ANSWERS)[number];
type AnsweredDraft = SentBy<typeof aiSends, DraftAnswer>;

const isDecision = (msg: Frame): msg is Frame & Decision => msg.type === 'ai-permission-set';
const isDraftAnswer = (msg: Frame): msg is Frame & AnsweredDraft =>
  DRAFT_ANSWERS.some((type) => type === msg.type);

export interface LateAnswersState {
  /** The last answer of each draft that is still listed, and whether the other one was given before. */
  readonly aiDraftAnswers: ReadonlyMap<string, { readonly answer: DraftAnswer; readonly isSecond: boolean }>;
  /** The last decision about each friend's AI, until a list shows it. */
  readonly aiDecisions: ReadonlyMap<string, { readonly decision: Decision; readonly isSecond: boolean }>;
}

export const NO_ANSWERS: LateAnswersState = { aiDraftAnswers: new Map(), aiDecisions: new Map() };

interface LateAnswersOptions {
  readonly decide: (decision: Decision) => void;
  readonly tell: (text: string) => void;
  readonly state: () => LateAnswersState;
  readonly set: (fields: Partial<LateAnswersState>) => void;
}

export function createLateAnswers({ decide, tell, state, set }: LateAnswersOptions) {
  /** The next list of drafts is from before anything that waits for this connection. */
  let isFirstList = false;

  const forgetDraft = (draftId: string) =>
    set({ aiDraftAnswers: withoutKey(state().aiDraftAnswers, draftId) });
  const forgetDecision = (userId: string) => set({ aiDecisions: withoutKey(state().aiDecisions, userId) });

  function onDecision(decision: Decision): void {
    const { fromUserId, allow } = decision;
    const last = state().aiDecisions.get(fromUserId);
    const isSecond = last !== undefined && (last.isSecond || last.decision.allow !== allow);
    set({ aiDecisions: withKey(state().aiDecisions, fromUserId, { decision, isSecond }) });
  }

  function onDraftAnswer({ draftId, type: answer }: AnsweredDraft): void {
    const last = state().aiDraftAnswers.get(draftId);
    const isSecond = last !== undefined && (last.isSecond || last.answer !== answer);
    set({ aiDraftAnswers: withKey(state().aiDraftAnswers, draftId, { answer, isSecond }) });
  }

  return {
    onAuthOk() {
      isFirstList = true;
    },
    onDraftAnswer,
    onDraftRefused: forgetDraft,
    onDrafts(list: readonly AiDraft[]) {
      const listed = new Set(list.map(({ id }) => id));
      for (const [id, { answer, isSecond }] of state().aiDraftAnswers) {
        if (!listed.has(id)) {
          forgetDraft(id);
          if (isSecond) tell(answer === 'ai-draft-send' ? DRAFT_DISCARDED_BEFORE : DRAFT_SENT_BEFORE);
        } else if (isFirstList && isSecond) {
          set({ aiDraftAnswers: withKey(state().aiDraftAnswers, id, { answer, isSecond: false }) });
        }
      }
      isFirstList = false;
    },

    onDecision,
    onPermissions(list: readonly AiPermission[]) {
      for (const [userId, { decision, isSecond }] of state().aiDecisions) {
        const now = list.find(({ fromUserId }) => fromUserId === userId);
        const expectAt = now && aiPermissionVersion(now);
        // It hasn't arrived yet.
        if (now?.state === decision.expect && expectAt === decision.expectAt) continue;
        forgetDecision(userId);
        // Gone with the friendship, or asked anew.
        if (!now || now.state === 'pending' || (now.state === 'allowed') === decision.allow) continue;
        // What another device has shut out stays out.
        if (decision.allow && !isSecond) tell(AI_TURNED_OFF_BEFORE);
        else decide({ ...decision, expect: now.state, expectAt: aiPermissionVersion(now) });
      }
    },
    restoreOutbox(entries: readonly OutboxEntry[]) {
      for (const { msg } of entries) {
        if (isDecision(msg) && !state().aiDecisions.has(msg.fromUserId)) onDecision(msg);
        if (isDraftAnswer(msg) && !state().aiDraftAnswers.has(msg.draftId)) onDraftAnswer(msg);
      }
    },
    /** They will never go out: the question is open again. */
    outboxDropped(entries: readonly OutboxEntry[]) {
      for (const { msg } of entries) {
        if (isDecision(msg)) forgetDecision(msg.fromUserId);
        if (isDraftAnswer(msg)) forgetDraft(msg.draftId);
      }
    },
    reset() {
      isFirstList = false;
    },
  };
}
