import { type Clock, systemClock } from '../../platform/clock';
import { apiOf, createStore, patch } from '../../state/store';
import { pruneWhere, withKey, withMember, withoutKey } from '../../vocabulary/maps';
import type { Friend } from '../../vocabulary/people/people';
import type { KeptSends } from '../contracts';
import { connectionFrames } from '../line/frames';
import { KeyedTimers } from '../line/keyedTimers';
import type { Send } from '../line/sentFrames';
import type { PendingChanges } from '../pendingChanges';
import { peopleFrames } from '../people/frames';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { aiFrames } from './frames';
import { createLateAnswers, type Decision, type DraftAnswer } from './lateAnswers';
import { createOwnTokens, NO_TOKENS, type TokenState } from './ownTokens';
import type {
  AiActivityEntry,
  AiAskResult,
  AiDraft,
  AiDraftNotice,
  AiDraftResult,
  AiPermission,
  AiReachEntry,
  AiStatus,
} from './records';
import type { aiSends } from './sends';

const AI_ASK_TIMEOUT_MS = 8000;
export const AI_ASK_TIMEOUT_TEXT = 'The server didn’t answer. Check your connection and ask again.';
/** How many drafts to remember after they have left the list; the outcome comes soon after. */
const MAX_REMEMBERED_DRAFTS = 64;

export interface AiSyncOptions {
  readonly send: Send<typeof aiSends>;
  readonly sends: KeptSends;
  readonly pendingChanges: PendingChanges;
  readonly friends: () => readonly Friend[];
  /** `first` marks what was already waiting when the connection came up. */
  readonly onAiRequest?:
    | ((
        fromUserId: string,
        name: string,
        requestedAt: number,
        first: boolean,
        held: number | undefined,
      ) => void)
    | undefined;
  /** Called with a text for the person when their answer has had no effect. */
  readonly onTooLate?: ((text: string) => void) | undefined;
  readonly clock?: Clock;
}

interface AiState extends TokenState {
  readonly aiPermissions: readonly AiPermission[] | null;
  readonly aiActivity: readonly AiActivityEntry[] | null;
  readonly aiDrafts: readonly AiDraft[] | null;
  /** Why drafts were refused, by draft id. */
  readonly aiDraftResults: ReadonlyMap<string, AiDraftResult>;
  readonly aiDraftNotice: AiDraftNotice | null;
  readonly aiStatus: AiStatus | null;
  readonly aiReach: readonly AiReachEntry[] | null;
  /** The friends asked and not yet heard from. */
  readonly aiAsking: ReadonlySet<string>;
  readonly aiAskResults: ReadonlyMap<string, AiAskResult>;
}

const NOTHING: AiState = {
  ...NO_TOKENS,
  aiPermissions: null,
  aiActivity: null,
  aiDrafts: null,
  aiDraftResults: new Map(),
  aiDraftNotice: null,
  aiStatus: null,
  aiReach: null,
  aiAsking: new Set(),
  aiAskResults: new Map(),
};

/** The person's own AI tokens and what they do, and what the AIs of friends may do here. */
export function createAiSync(options: AiSyncOptions) {
  const { send, sends, friends, clock = systemClock } = options;
  const store = createStore(NOTHING);
  const state = store.get;
  const set = (fields: Partial<AiState>) => patch(store, fields);
  const tokens = createOwnTokens({ send, sends, clock, state, set });
  const late = createLateAnswers({
    pendingChanges: options.pendingChanges,
    decide: send,
    tell: (text) => options.onTooLate?.(text),
  });
  const asks = new KeyedTimers(clock);
  let wantsActivity = false;
  let wantsReach = false;
  let isFirstPermissionList = false;
  let isFirstDraftList = false;
  const seenRequests = new Set<string>();
  /** Drafts here and lately gone: an outcome names its draft only by id. */
  let rememberedDrafts: readonly AiDraft[] = [];

  function decide(decision: Decision): void {
    late.onDecision(decision);
    send(decision);
  }

  function answerDraft(draftId: string, type: DraftAnswer): void {
    late.onDraftAnswer(draftId, type);
    send({ type, draftId });
  }

  function endAsk(userId: string, result: AiAskResult): void {
    asks.stop(userId);
    set({
      aiAsking: withMember(state().aiAsking, userId, false),
      aiAskResults: withKey(state().aiAskResults, userId, result),
    });
  }

  const actions = {
    ...tokens.actions,

    requestAiActivity() {
      wantsActivity = true;
    },
    releaseAiActivity() {
      if (wantsActivity) send({ type: 'ai-activity-req', stop: true });
      wantsActivity = false;
    },
    deleteAiActivity: (which: { readonly entryId: string } | { readonly tokenId: string }) =>
      void send({ type: 'ai-activity-delete', ...which }),

    sendAiDraft: (draftId: string) => answerDraft(draftId, 'ai-draft-send'),
    discardAiDraft: (draftId: string) => answerDraft(draftId, 'ai-draft-discard'),
    clearAiDraftNotice: () => set({ aiDraftNotice: null }),

    requestAiPermissions: () => void send({ type: 'ai-permission-list-req' }),
    /** `expect` and `expectAt` say what the person saw when they decided. */
    setAiPermission: (
      fromUserId: string,
      allow: boolean,
      expect: AiPermission['state'],
      expectAt: number,
      seePresence?: boolean,
    ) =>
      decide({
        type: 'ai-permission-set',
        fromUserId,
        allow,
        expect,
        expectAt,
        ...(seePresence === undefined ? {} : { seePresence }),
      }),
    setAiQuiet: (fromUserId: string, quiet: boolean) =>
      void send({ type: 'ai-permission-quiet', fromUserId, quiet }),
    setAiPresence: (fromUserId: string, on: boolean) =>
      void send({ type: 'ai-permission-presence', fromUserId, on }),

    requestAiReach() {
      wantsReach = true;
    },
    releaseAiReach() {
      if (wantsReach) send({ type: 'ai-reach-req', stop: true });
      wantsReach = false;
      asks.stopAll();
      // The list stays, as the server may not send it again when the page is next opened.
      const { aiAskResults, aiAsking } = NOTHING;
      set({ aiAskResults, aiAsking });
    },
    askAiFriend(userId: string) {
      asks.start(userId, AI_ASK_TIMEOUT_MS, () =>
        endAsk(userId, { outcome: 'refused', message: AI_ASK_TIMEOUT_TEXT }),
      );
      set({
        aiAsking: withMember(state().aiAsking, userId, true),
        aiAskResults: withoutKey(state().aiAskResults, userId),
      });
      send({ type: 'ai-permission-ask', toUserId: userId });
    },
  };

  function announceRequest({ fromUserId, requestedAt, held }: AiPermission, first: boolean): void {
    const key = `${fromUserId}:${requestedAt}`;
    if (seenRequests.has(key)) return;
    seenRequests.add(key);
    const name = friends().find(({ userId }) => userId === fromUserId)?.displayName ?? 'Friend';
    options.onAiRequest?.(fromUserId, name, requestedAt, first, held);
  }

  const frames = { ...connectionFrames, ...peopleFrames, ...aiFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      isFirstPermissionList = true;
      isFirstDraftList = true;
      tokens.onAuthOk();
    },
    'ai-token-list': (frame) => tokens.onList(frame.tokens),
    'ai-token-updated': ({ tokenId, seq }) => tokens.onUpdated(tokenId, seq),
    'ai-token-created': ({ token, secret }) => tokens.onCreated(token, secret),
    'ai-token-error': ({ error }) => tokens.onError(error),
    'ai-permissions'({ permissions }) {
      const first = isFirstPermissionList;
      isFirstPermissionList = false;
      set({ aiPermissions: permissions });
      for (const permission of permissions) {
        if (permission.state === 'pending') announceRequest(permission, first);
      }
      // The connection's first list was made before the decisions that waited for it arrived.
      if (!first) late.onPermissions(permissions);
    },
    'ai-activity': ({ entries }) => set({ aiActivity: entries }),
    'ai-drafts'({ drafts }) {
      const ids = new Set(drafts.map(({ id }) => id));
      const gone = rememberedDrafts.filter(({ id }) => !ids.has(id));
      rememberedDrafts = [...gone, ...drafts].slice(-MAX_REMEMBERED_DRAFTS);
      set({
        aiDrafts: drafts,
        aiDraftResults: pruneWhere(state().aiDraftResults, (_, id) => !ids.has(id)),
      });
      late.onDrafts(drafts, isFirstDraftList);
      isFirstDraftList = false;
    },
    'ai-draft-result'({ draftId, outcome, message }) {
      const result = { draftId, outcome, ...(message ? { message } : {}) };
      if (outcome === 'refused') {
        late.onDraftRefused(draftId);
        set({ aiDraftResults: withKey(state().aiDraftResults, draftId, result) });
        return;
      }
      const draft = rememberedDrafts.find(({ id }) => id === draftId);
      if (draft) set({ aiDraftNotice: { ...result, target: draft.target, at: clock.now() } });
    },
    'ai-status': ({ presence, tokenName }) => set({ aiStatus: { presence, tokenName, at: clock.now() } }),
    'ai-reach'({ friends }) {
      const open = new Set(friends.filter(({ status }) => status === 'ask').map(({ userId }) => userId));
      set({ aiReach: friends, aiAskResults: pruneWhere(state().aiAskResults, (_, id) => !open.has(id)) });
    },
    'ai-ask-result'(frame) {
      const { toUserId, outcome, message, final } = frame;
      if (outcome === 'asked') {
        const isAsked = (entry: AiReachEntry) => entry.userId === toUserId && entry.status === 'ask';
        const reach = state().aiReach?.map((entry) =>
          isAsked(entry) ? { ...entry, status: 'asked' } : entry,
        );
        set({ aiReach: reach ?? null });
      }
      if (!wantsReach) return;
      endAsk(toUserId, {
        outcome,
        ...(message === undefined ? {} : { message }),
        ...(final === true ? { final } : {}),
      });
    },
  };

  function reset(): void {
    tokens.reset();
    late.reset();
    asks.stopAll();
    wantsActivity = false;
    wantsReach = false;
    isFirstPermissionList = false;
    seenRequests.clear();
    rememberedDrafts = [];
    store.reset();
  }

  const api = apiOf(store, actions, store.get);

  const sync = createSynchroniser({
    api,
    frames,
    handlers,
    hello: () => ({ aiDms: true, aiDeclines: true }),
    reset,
    dispose: reset,
  });
  /** Whether this friend's AI may write without an alert. */
  const isQuiet = (friendId: string): boolean =>
    state().aiPermissions?.some((p) => p.fromUserId === friendId && p.quiet && p.state === 'allowed') ??
    false;
  return Object.assign(sync, { isQuiet, restoreOutbox: tokens.restoreOutbox });
}

export type AiSync = ReturnType<typeof createAiSync>;
export type AiApi = AiSync['api'];
