import { type Cancel, type Clock, systemClock } from '../../platform/clock';
import { apiOf, createStore, patch } from '../../state/store';
import type { AiTokenExpiry } from '../../vocabulary/aiTexts';
import { pruneWhere, withKey, withoutKey } from '../../vocabulary/maps';
import type { Friend } from '../../vocabulary/people/people';
import type { Holder, SendFrame } from '../contracts';
import { connectionFrames } from '../line/frames';
import { KeyedTimers } from '../line/keyedTimers';
import { peopleFrames } from '../people/frames';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { aiFrames } from './frames';
import type {
  AiActivityEntry,
  AiAskResult,
  AiDraft,
  AiDraftNotice,
  AiDraftResult,
  AiPermission,
  AiReachEntry,
  AiStatus,
  AiToken,
  AiTokenReveal,
  AiTokenSettings,
} from './records';
import { ackSent, baseFor, nextSent, type SentEdits, settleSent } from './settingsBridge';

export const AI_CREATE_TIMEOUT_MS = 8000;
export const AI_ASK_TIMEOUT_MS = 8000;
export const AI_ASK_TIMEOUT_TEXT = 'The server didn’t answer. Check your connection and ask again.';
/** An outcome comes soon after its draft has left the list, so the latest are enough. */
const MAX_REMEMBERED_DRAFTS = 64;

export interface AiSyncOptions {
  readonly send: SendFrame;
  readonly friendsRef: Holder<readonly Friend[]>;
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
  /** Filled here: the friends whose AIs arrive without a notification. */
  readonly quietRef?: Holder<ReadonlySet<string>>;
  readonly clock?: Clock;
}

interface AiState {
  readonly aiTokens: readonly AiToken[] | null;
  readonly aiTokenCreating: boolean;
  readonly aiTokenReveal: AiTokenReveal | null;
  /** A short code for what went wrong with a token. */
  readonly aiTokenProblem: string | null;
  readonly aiPermissions: readonly AiPermission[] | null;
  readonly aiActivity: readonly AiActivityEntry[] | null;
  readonly aiDrafts: readonly AiDraft[] | null;
  /** Refused drafts by id. */
  readonly aiDraftResults: ReadonlyMap<string, AiDraftResult>;
  readonly aiDraftNotice: AiDraftNotice | null;
  readonly aiStatus: AiStatus | null;
  readonly aiReach: readonly AiReachEntry[] | null;
  /** The friends asked and not yet heard from. */
  readonly aiAsking: ReadonlySet<string>;
  readonly aiAskResults: ReadonlyMap<string, AiAskResult>;
}

const NOTHING: AiState = {
  aiTokens: null,
  aiTokenCreating: false,
  aiTokenReveal: null,
  aiTokenProblem: null,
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

function withoutMember(set: ReadonlySet<string>, member: string): ReadonlySet<string> {
  if (!set.has(member)) return set;
  const next = new Set(set);
  next.delete(member);
  return next;
}

/** The person's own AI tokens and what they do, and what the AIs of friends may do here. */
export function createAiSync(options: AiSyncOptions) {
  const { send, friendsRef, quietRef, clock = systemClock } = options;
  const store = createStore(NOTHING);
  const state = store.get;
  const set = (fields: Partial<AiState>) => patch(store, fields);
  let stopCreateTimer: Cancel = () => {};
  const asks = new KeyedTimers(clock);
  const sentEdits: SentEdits = new Map();
  /** Numbers the edits for the life of the app, so that an echo never meets a newer edit's number. */
  let lastSeq = 0;
  let watchesTokens = false;
  let wantsActivity = false;
  let wantsReach = false;
  let isFirstPermissionList = false;
  const seenRequests = new Set<string>();
  /** Drafts here and lately gone: an outcome names its draft only by id. */
  let rememberedDrafts: readonly AiDraft[] = [];

  const listTokens = () => void send({ type: 'ai-token-list-req', watch: true });

  function endCreation(patch: Partial<AiState>): void {
    stopCreateTimer();
    set({ aiTokenCreating: false, ...patch });
  }

  const setQuiet = (ids: ReadonlySet<string>) => {
    if (quietRef) quietRef.current = ids;
  };

  function endAsk(userId: string, result: AiAskResult): void {
    asks.stop(userId);
    set({
      aiAsking: withoutMember(state().aiAsking, userId),
      aiAskResults: withKey(state().aiAskResults, userId, result),
    });
  }

  const actions = {
    requestAiTokens() {
      watchesTokens = true;
      listTokens();
    },
    releaseAiTokens() {
      watchesTokens = false;
      endCreation({ aiTokenProblem: null, aiTokenReveal: null });
    },
    createAiToken: (name: string) => actions.createAiTokenWithExpiry(name, 'never'),
    createAiTokenWithExpiry(name: string, expiry: AiTokenExpiry, caps?: number) {
      set({ aiTokenProblem: null, aiTokenReveal: null, aiTokenCreating: true });
      stopCreateTimer();
      stopCreateTimer = clock.setTimer(AI_CREATE_TIMEOUT_MS, () =>
        endCreation({ aiTokenProblem: 'timeout' }),
      );
      send({
        type: 'ai-token-create',
        name,
        ...(expiry === 'never' ? {} : { expiry }),
        ...(caps === undefined ? {} : { caps }),
      });
    },
    clearAiTokenReveal: () => set({ aiTokenReveal: null }),
    revokeAiToken(tokenId: string) {
      set({ aiTokenProblem: null });
      send({ type: 'ai-token-revoke', tokenId });
    },
    updateAiToken(tokenId: string, settings: AiTokenSettings) {
      const seq = ++lastSeq;
      sentEdits.set(tokenId, nextSent(sentEdits.get(tokenId), settings, seq, clock.now()));
      const { caps, askFirst, recipients, places } = settings;
      send({ type: 'ai-token-update', tokenId, caps, askFirst, recipients, places, seq });
    },
    /** What a change of the token's settings starts from; the list shown may lag behind. */
    aiSettingsBase: (token: AiToken): AiTokenSettings =>
      baseFor(sentEdits, state().aiTokens?.find(({ id }) => id === token.id) ?? token, clock.now()),

    requestAiActivity() {
      wantsActivity = true;
    },
    releaseAiActivity() {
      if (wantsActivity) send({ type: 'ai-activity-req', stop: true });
      wantsActivity = false;
    },
    deleteAiActivity: (which: { readonly entryId: string } | { readonly tokenId: string }) =>
      void send({ type: 'ai-activity-delete', ...which }),

    sendAiDraft: (draftId: string) => void send({ type: 'ai-draft-send', draftId }),
    discardAiDraft: (draftId: string) => void send({ type: 'ai-draft-discard', draftId }),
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
      void send({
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
      const { aiReach, aiAskResults, aiAsking } = NOTHING;
      set({ aiReach, aiAskResults, aiAsking });
    },
    askAiFriend(userId: string) {
      asks.start(userId, AI_ASK_TIMEOUT_MS, () =>
        endAsk(userId, { outcome: 'refused', message: AI_ASK_TIMEOUT_TEXT }),
      );
      set({
        aiAsking: new Set(state().aiAsking).add(userId),
        aiAskResults: withoutKey(state().aiAskResults, userId),
      });
      send({ type: 'ai-permission-ask', toUserId: userId });
    },
  };

  function announceRequest({ fromUserId, requestedAt, held }: AiPermission, first: boolean): void {
    const key = `${fromUserId}:${requestedAt}`;
    if (seenRequests.has(key)) return;
    seenRequests.add(key);
    const name = friendsRef.current.find(({ userId }) => userId === fromUserId)?.displayName ?? 'Friend';
    options.onAiRequest?.(fromUserId, name, requestedAt, first, held);
  }

  const frames = { ...connectionFrames, ...peopleFrames, ...aiFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      isFirstPermissionList = true;
      if (watchesTokens) listTokens();
      sentEdits.clear();
    },
    'ai-token-list'({ tokens }) {
      settleSent(sentEdits, tokens, clock.now());
      set({ aiTokens: tokens });
    },
    'ai-token-updated': ({ tokenId, seq }) => ackSent(sentEdits, tokenId, seq),
    'ai-token-created'({ token, secret }) {
      if (watchesTokens) endCreation({ aiTokenProblem: null, aiTokenReveal: { token, secret } });
      else {
        endCreation({});
        // Nobody can see the secret any more, so nobody shall be able to use it.
        send({ type: 'ai-token-revoke', tokenId: token.id });
      }
    },
    'ai-token-error': ({ error }) => endCreation({ aiTokenProblem: error }),
    'ai-permissions'({ permissions }) {
      const first = isFirstPermissionList;
      isFirstPermissionList = false;
      set({ aiPermissions: permissions });
      const quiet = permissions.filter((p) => p.quiet && p.state === 'allowed');
      setQuiet(new Set(quiet.map((p) => p.fromUserId)));
      for (const permission of permissions) {
        if (permission.state === 'pending') announceRequest(permission, first);
      }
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
    },
    'ai-draft-result'({ draftId, outcome, message }) {
      const result = { draftId, outcome, ...(message ? { message } : {}) };
      if (outcome === 'refused') {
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
      if (!wantsReach) return;
      const { toUserId, outcome, message, final } = frame;
      endAsk(toUserId, {
        outcome,
        ...(message === undefined ? {} : { message }),
        ...(final === true ? { final } : {}),
      });
      if (outcome !== 'asked') return;
      const isAsked = (entry: AiReachEntry) => entry.userId === toUserId && entry.status === 'ask';
      set({
        aiReach:
          state().aiReach?.map((entry) => (isAsked(entry) ? { ...entry, status: 'asked' } : entry)) ?? null,
      });
    },
  };

  function reset(): void {
    stopCreateTimer();
    asks.stopAll();
    sentEdits.clear();
    watchesTokens = false;
    wantsActivity = false;
    wantsReach = false;
    isFirstPermissionList = false;
    seenRequests.clear();
    rememberedDrafts = [];
    setQuiet(new Set());
    store.reset();
  }

  const api = apiOf(store, actions, store.get);

  return createSynchroniser({
    api,
    frames,
    handlers,
    hello: () => ({ aiDms: true, aiDeclines: true }),
    reset,
    dispose: reset,
  });
}

export type AiSync = ReturnType<typeof createAiSync>;
export type AiApi = AiSync['api'];
