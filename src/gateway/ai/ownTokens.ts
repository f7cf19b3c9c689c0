import type { Cancel, Clock } from '../../platform/clock';
import type { AiTokenExpiry } from '../../vocabulary/aiTexts';
import { pruneWhere, withKey, withMember, withoutKey } from '../../vocabulary/maps';
import type { Frame, OutboxEntry } from '../contracts';
import type { Send } from '../line/sentFrames';
import type { GatewayBase } from '../subsystem';
import type { AiToken, AiTokenReveal, AiTokenSettings } from './records';
import type { aiSends } from './sends';
import { aiTokenSettingsOf, sameSettings, type TokenEdit, withEdits } from './tokenEdits';

const AI_CREATE_TIMEOUT_MS = 8000;
/**
 * Within this time after the server took a change, a list without it means that another device, which had not heard of
 * the change, wrote over it. Later, it means that the person has taken the change back there.
 */
const FRESH_MS = 1000;
/** How often a change is repaired, lest two devices insist on opposite settings for ever. */
const MAX_MENDS = 5;

type EditsByToken = ReadonlyMap<string, readonly TokenEdit[]>;
type TokenIds = ReadonlySet<string>;

export interface TokenState {
  readonly aiTokens: readonly AiToken[] | null;
  /** Whether the list came on this connection. No change may start from an older one, which may be out of date. */
  readonly aiTokensFresh: boolean;
  readonly aiTokenCreating: boolean;
  readonly aiTokenReveal: AiTokenReveal | null;
  /** A short code for what went wrong with a token. */
  readonly aiTokenProblem: string | null;
  /** Changes of settings that the server has not confirmed, by token id. */
  readonly aiTokenEdits: EditsByToken;
  /** The settings that the person last wanted for a token, if that change was lost; by token id. */
  readonly aiEditsLost: ReadonlyMap<string, AiTokenSettings>;
  /** Tokens that the person has revoked and the server still lists. */
  readonly aiRevoking: TokenIds;
}

export const NO_TOKENS: TokenState = {
  aiTokens: null,
  aiTokensFresh: false,
  aiTokenCreating: false,
  aiTokenReveal: null,
  aiTokenProblem: null,
  aiTokenEdits: new Map(),
  aiEditsLost: new Map(),
  aiRevoking: new Set(),
};

interface OwnTokensOptions extends Pick<GatewayBase, 'sends'> {
  readonly send: Send<typeof aiSends>;
  readonly clock: Clock;
  readonly state: () => TokenState;
  readonly set: (fields: Partial<TokenState>) => void;
}

/** These errors are about a token that is being made; all others may be about a change. */
const OF_CREATION: ReadonlySet<string> = new Set(['invalid-name', 'token-limit']);

const REVOKE = 'ai-token-revoke';

/** The tokens by which the person's own AI tools sign in: creates, limits and revokes them. */
export function createOwnTokens({ send, sends, clock, state, set }: OwnTokensOptions) {
  let stopCreateTimer: Cancel = () => {};
  /** The name of the last token asked for, and the ids that were listed before it. */
  let wanted: { readonly name: string; readonly besides: TokenIds } | null = null;
  /** The number of the last change. It is never reset, so that a late confirmation can't match a newer change. */
  let lastSeq = 0;
  /** A page is open that can show a new secret. */
  let watched = false;
  let followers = 0;
  /** Unconfirmed changes of an earlier connection: the next list tells whether they arrived. */
  let doubtfulEdits: EditsByToken = new Map();
  /** Changes that the server has just taken: another device may still write over them. */
  let freshEdits: readonly { readonly tokenId: string; readonly edit: TokenEdit; readonly until: number }[] =
    [];
  let mendsLeft = MAX_MENDS;
  /** Revocations written on an earlier connection: if the next list still has the token, they are sent again. */
  const doubtfulRevocations = new Set<string>();

  const askForList = () => void send({ type: 'ai-token-list-req', watch: true });
  const tokenOf = (id: string) => state().aiTokens?.find((token) => token.id === id);
  const settingsBase = (token: AiToken): AiTokenSettings =>
    state().aiTokenEdits.get(token.id)?.at(-1)?.to ?? aiTokenSettingsOf(tokenOf(token.id) ?? token);

  function endCreation(fields: Partial<TokenState>): void {
    stopCreateTimer();
    set({ aiTokenCreating: false, ...fields });
  }

  /** Whether the server has created the token, although its answer never came. */
  const isMade = () =>
    wanted !== null &&
    (state().aiTokens ?? []).some(({ id, name }) => name === wanted?.name && !wanted.besides.has(id));

  /** What a missing answer means by now. Each new list may change it, even after the person was told. */
  const silence = () => (isMade() ? 'secret-lost' : 'timeout');

  /** Hides the new secret on screen if its token was revoked, here or elsewhere. */
  function hideSecretOf(isRevoked: (tokenId: string) => boolean): void {
    const { aiTokenReveal } = state();
    if (aiTokenReveal && isRevoked(aiTokenReveal.token.id)) set({ aiTokenReveal: null });
  }

  function revoke(tokenId: string): void {
    hideSecretOf((id) => id === tokenId);
    if (state().aiRevoking.has(tokenId)) return;
    set({ aiRevoking: withMember(state().aiRevoking, tokenId, true) });
    send({ type: REVOKE, tokenId });
  }

  function sendEdit(id: string, edit: Omit<TokenEdit, 'seq'>): boolean {
    const seq = ++lastSeq;
    const { caps, askFirst, recipients, places } = edit.to;
    // The whole record each time: the server reads missing recipients as everyone.
    if (!send({ type: 'ai-token-update', tokenId: id, caps, askFirst, recipients, places, seq }))
      return false;
    const edits = state().aiTokenEdits;
    set({ aiTokenEdits: withKey(edits, id, [...(edits.get(id) ?? []), { ...edit, seq }]) });
    return true;
  }

  /** Unconfirmed changes may be lost: the next list tells, and no new change starts before it. */
  function doubtEdits(): void {
    doubtfulEdits = new Map([...doubtfulEdits, ...state().aiTokenEdits]);
    freshEdits = [];
    set({ aiTokenEdits: NO_TOKENS.aiTokenEdits, aiTokensFresh: false });
  }

  /** Marks the changes of the last connection that the list doesn't show as lost. */
  function judgeDoubtful(): void {
    for (const [id, edits] of doubtfulEdits) {
      const token = tokenOf(id);
      if (!token) continue;
      const listed = aiTokenSettingsOf(token);
      const wanted = withEdits(listed, edits);
      if (!sameSettings(listed, wanted)) set({ aiEditsLost: withKey(state().aiEditsLost, id, wanted) });
    }
    doubtfulEdits = new Map();
  }

  /** Two devices that change a token at once overwrite one another: repairs it, so that all changes hold. */
  function mendEdits(before: readonly AiToken[]): void {
    const now = clock.monotonic();
    freshEdits = freshEdits.filter(({ until }) => until > now);
    for (const token of state().aiTokens ?? []) {
      const listed = aiTokenSettingsOf(token);
      const underWay = state().aiTokenEdits.get(token.id) ?? [];
      // The list shows what this device has written: that is no news, and later changes may be on their way.
      if (underWay.some(({ to }) => sameSettings(to, listed))) continue;
      const fresh = freshEdits.filter(({ tokenId }) => tokenId === token.id).map(({ edit }) => edit);
      const decided = [...fresh, ...underWay].filter(({ mends }) => !mends);
      const from = underWay.at(-1)?.to ?? listed;
      const to = withEdits(listed, decided);
      if (decided.length === 0 || sameSettings(from, to) || mendsLeft === 0) continue;
      // A device that overwrites this change without knowing it also brings a change of its own. If the list lacks
      // nothing but this change, the person has taken it back there.
      const known = before.find(({ id }) => id === token.id);
      const isTakenBack =
        underWay.length === 0 && known !== undefined && sameSettings(aiTokenSettingsOf(known), to);
      if (isTakenBack) {
        freshEdits = freshEdits.filter(({ tokenId }) => tokenId !== token.id);
        continue;
      }
      mendsLeft--;
      // The other device may be repairing the token too: these changes count as fresh until both have finished.
      freshEdits = freshEdits.map((f) => (f.tokenId === token.id ? { ...f, until: now + FRESH_MS } : f));
      sendEdit(token.id, { from, to, mends: true });
    }
  }

  function followRevocations(): void {
    for (const id of state().aiRevoking) {
      if (!tokenOf(id)) {
        doubtfulRevocations.delete(id);
        sends.settle(id);
        set({ aiRevoking: withMember(state().aiRevoking, id, false) });
      } else if (doubtfulRevocations.delete(id)) sends.neverArrived(id);
    }
  }

  const actions = {
    requestAiTokens() {
      watched = true;
      askForList();
    },
    releaseAiTokens() {
      watched = false;
      endCreation({ aiTokenProblem: null, aiTokenReveal: null, aiEditsLost: NO_TOKENS.aiEditsLost });
    },
    /** Keeps the list current for a caller that shows no secrets. Returns the function that ends this. */
    followAiTokens(): () => void {
      followers++;
      askForList();
      return () => {
        followers--;
      };
    },
    createAiToken: (name: string) => actions.createAiTokenWithExpiry(name, 'never'),
    createAiTokenWithExpiry(name: string, expiry: AiTokenExpiry, caps?: number) {
      set({ aiTokenProblem: null, aiTokenReveal: null, aiTokenCreating: true });
      const listed = state().aiTokens;
      wanted = listed && { name: name.trim(), besides: new Set(listed.map(({ id }) => id)) };
      stopCreateTimer();
      stopCreateTimer = clock.setTimer(AI_CREATE_TIMEOUT_MS, () =>
        endCreation({ aiTokenProblem: silence() }),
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
      revoke(tokenId);
    },
    updateAiToken(tokenId: string, settings: AiTokenSettings) {
      const token = tokenOf(tokenId);
      mendsLeft = MAX_MENDS;
      const isSent =
        token && state().aiTokensFresh && sendEdit(tokenId, { from: settingsBase(token), to: settings });
      const lost = state().aiEditsLost;
      set({ aiEditsLost: isSent ? withoutKey(lost, tokenId) : withKey(lost, tokenId, settings) });
    },
    /** What a change of the token's settings starts from; the list shown may lag behind. */
    aiSettingsBase: settingsBase,
  };

  return {
    actions,
    onAuthOk() {
      doubtEdits();
      if (watched || followers > 0) askForList();
    },
    onList(tokens: readonly AiToken[]) {
      const listed = new Set(tokens.map(({ id }) => id));
      const before = state().aiTokens ?? [];
      // A list from before the token was created lacks it too, so the token must have been listed once.
      hideSecretOf((id) => !listed.has(id) && before.some((token) => token.id === id));
      set({
        aiTokens: tokens,
        aiTokensFresh: true,
        aiTokenEdits: pruneWhere(state().aiTokenEdits, (_, id) => !listed.has(id)),
      });
      if (state().aiTokenProblem === 'timeout') set({ aiTokenProblem: silence() });
      judgeDoubtful();
      mendEdits(before);
      followRevocations();
    },
    onUpdated(tokenId: string, seq: number) {
      const edits = state().aiTokenEdits;
      const underWay = edits.get(tokenId);
      if (!underWay) return;
      const until = clock.monotonic() + FRESH_MS;
      const taken = underWay.filter((edit) => edit.seq <= seq && !edit.mends);
      freshEdits = [...freshEdits, ...taken.map((edit) => ({ tokenId, edit, until }))];
      const left = underWay.filter((edit) => edit.seq > seq);
      set({ aiTokenEdits: left.length > 0 ? withKey(edits, tokenId, left) : withoutKey(edits, tokenId) });
    },
    onCreated(token: AiToken, secret: string) {
      const unread = state().aiTokenReveal;
      endCreation(watched ? { aiTokenProblem: null, aiTokenReveal: { token, secret } } : {});
      // Nobody can see that secret any more, so its token is revoked.
      if (!watched) revoke(token.id);
      else if (unread && unread.token.id !== token.id) revoke(unread.token.id);
    },
    onError(error: string) {
      endCreation({ aiTokenProblem: error });
      if (OF_CREATION.has(error)) return;
      doubtEdits();
      askForList();
    },
    /** Called at each sign-in with all unconfirmed entries of the outbox, the revocations among them. */
    restoreOutbox(entries: readonly OutboxEntry[]) {
      const revocations = entries.filter(({ msg }) => msg.type === REVOKE);
      for (const { msg, writtenAt } of revocations) {
        const id = String((msg as Frame).tokenId);
        set({ aiRevoking: withMember(state().aiRevoking, id, true) });
        if (writtenAt !== undefined) doubtfulRevocations.add(id);
      }
      if (revocations.length > 0) askForList();
    },
    reset() {
      stopCreateTimer();
      watched = false;
      doubtfulEdits = new Map();
      freshEdits = [];
      doubtfulRevocations.clear();
    },
  };
}
