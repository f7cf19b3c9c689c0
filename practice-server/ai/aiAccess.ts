import type { PlaceTarget } from '../../src/gateway/ai/records';
import { aiPermissionVersion } from '../../src/gateway/ai/views';
import { AI_CAP_ALL, AI_CAP_DEFAULT, AI_TOKEN_EXPIRY_MS } from '../../src/vocabulary/aiTexts';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { MAX_AI_SCOPE_TARGETS, MAX_AI_TOKEN_NAME_LEN } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { number, text, texts } from '../fields';
import type { Client, Hub } from '../hub';
import { newId, newToken } from '../ids';
import {
  type AiToken,
  activityList,
  aiOf,
  draftList,
  liveTokens,
  newRequest,
  type Permission,
  permissionList,
  reachList,
  setPermission,
  shownToken,
  tell,
  tokenList,
} from './aiRecords';
import { deliver } from './aiWriting';

const MAX_TOKENS = 10;

/** Changes a friend's standing permission in place. */
function patchPermission(from: Client, frame: Frame, patch: Partial<Permission>, hub: Hub): void {
  const known = aiOf(from.account).permissions.get(text(frame, 'fromUserId'));
  if (known) setPermission(from.account, { ...known, ...patch }, hub);
}

function decide(from: Client, frame: Frame, hub: Hub): void {
  const me = from.account;
  const friendId = text(frame, 'fromUserId');
  const known = aiOf(me).permissions.get(friendId);
  const version = known ? aiPermissionVersion(known) : -1;
  const friend = hub.world.accounts.get(friendId);
  // The person decided on what was shown; if it has changed meanwhile, they are shown the new state.
  if (!known || !friend || known.state !== frame.expect || version !== frame.expectAt) {
    from.send(permissionList(me));
    return;
  }
  const allow = frame.allow === true;
  const state = allow ? 'allowed' : known.state === 'pending' ? 'declined' : 'off';
  const seePresence = typeof frame.seePresence === 'boolean' ? frame.seePresence : known.seePresence;
  const decidedAt = Math.max(hub.world.now(), version + 1);
  setPermission(me, { ...known, state, decidedAt, seePresence, waiting: [] }, hub);
  if (!allow) return;
  for (const { tokenName, body } of known.waiting) {
    deliver(friend, tokenName, { kind: 'dm', userId: me.id }, body, hub);
  }
}

function readPlaces(value: unknown): PlaceTarget[] {
  if (!Array.isArray(value)) return [];
  return value.filter(
    (t): t is PlaceTarget =>
      (t?.kind === 'group' && typeof t.groupId === 'string') ||
      (t?.kind === 'channel' && typeof t.communityId === 'string' && typeof t.channelId === 'string'),
  );
}

export const aiAccess: Concern = {
  frames: {
    'ai-token-list-req'(from, _frame, hub) {
      // The page with the tokens also shows their activity and whom they reach, and doesn't request those.
      for (const list of [tokenList, activityList, reachList]) from.send(list(from.account, hub));
    },
    'ai-token-create'(from, frame, hub) {
      const state = aiOf(from.account);
      const name = text(frame, 'name').trim();
      const fail = (error: string) => from.send({ type: 'ai-token-error', error });
      if (!name || name.length > MAX_AI_TOKEN_NAME_LEN) return fail('invalid-name');
      state.tokens = liveTokens(from.account, hub.world);
      if (state.tokens.length >= MAX_TOKENS) return fail('token-limit');
      const createdAt = hub.world.now();
      const lifetime = new Map(Object.entries(AI_TOKEN_EXPIRY_MS)).get(text(frame, 'expiry'));
      const secret = newToken();
      const token: AiToken = {
        id: newId(),
        secret,
        name,
        createdAt,
        ...(lifetime ? { expiresAt: createdAt + lifetime } : {}),
        caps: (number(frame, 'caps') ?? AI_CAP_DEFAULT) & AI_CAP_ALL,
        askFirst: false,
        recipients: null,
        places: [],
      };
      state.tokens.push(token);
      from.send({ type: 'ai-token-created', token: shownToken(token), secret });
      tell(from.account, tokenList, hub);
    },
    'ai-token-update'(from, frame, hub) {
      const token = aiOf(from.account).tokens.find((t) => t.id === text(frame, 'tokenId'));
      if (!token) return from.send({ type: 'ai-token-error', error: 'no-such-token' });
      token.caps = (number(frame, 'caps') ?? token.caps) & AI_CAP_ALL;
      token.askFirst = frame.askFirst === true;
      token.recipients = Array.isArray(frame.recipients)
        ? texts(frame, 'recipients').slice(0, MAX_AI_SCOPE_TARGETS)
        : null;
      token.places = readPlaces(frame.places).slice(0, MAX_AI_SCOPE_TARGETS);
      tell(from.account, tokenList, hub);
      from.send({ type: 'ai-token-updated', tokenId: token.id, seq: frame.seq });
    },
    'ai-token-revoke'(from, frame, hub) {
      const state = aiOf(from.account);
      const left = state.tokens.filter((t) => t.id !== text(frame, 'tokenId'));
      if (left.length === state.tokens.length)
        return from.send({ type: 'ai-token-error', error: 'no-such-token' });
      state.tokens = left;
      tell(from.account, tokenList, hub);
    },
    // Activity and reach are sent to everybody who watches the tokens, so there is nothing to stop.
    'ai-activity-req'() {},
    'ai-reach-req'() {},
    'ai-activity-delete'(from, frame, hub) {
      const state = aiOf(from.account);
      const [entryId, tokenId] = [text(frame, 'entryId'), text(frame, 'tokenId')];
      state.activity = state.activity.filter((e) => e.id !== entryId && e.tokenId !== tokenId);
      tell(from.account, activityList, hub);
    },
    'ai-draft-send'(from, frame, hub) {
      const state = aiOf(from.account);
      const draft = state.drafts.find((d) => d.id === text(frame, 'draftId'));
      if (!draft) return from.send(draftList(from.account));
      const result = deliver(from.account, draft.tokenName, draft.target, draft.body, hub);
      hub.push([from.account.id], { type: 'ai-draft-result', draftId: draft.id, ...result });
      if (result.outcome === 'refused') return;
      state.drafts = state.drafts.filter((d) => d !== draft);
      tell(from.account, draftList, hub);
    },
    'ai-draft-discard'(from, frame, hub) {
      const state = aiOf(from.account);
      state.drafts = state.drafts.filter((d) => d.id !== text(frame, 'draftId'));
      tell(from.account, draftList, hub);
    },
    'ai-permission-list-req': (from, _frame) => from.send(permissionList(from.account)),
    'ai-permission-set': decide,
    'ai-permission-quiet': (from, frame, hub) =>
      patchPermission(from, frame, { quiet: frame.quiet === true }, hub),
    'ai-permission-presence': (from, frame, hub) =>
      patchPermission(from, frame, { seePresence: frame.on === true }, hub),
    'ai-permission-ask'(from, frame, hub) {
      const toUserId = text(frame, 'toUserId');
      const friend = from.account.friends.has(toUserId) && hub.world.accounts.get(toUserId);
      const answer = (fields: object) => from.send({ type: 'ai-ask-result', toUserId, ...fields });
      if (!friend || aiOf(friend).permissions.has(from.account.id)) {
        return answer({ outcome: 'refused', message: 'You can’t ask them again.', final: true });
      }
      answer({ outcome: 'asked' });
      setPermission(friend, newRequest(from.account.id, hub.world.now()), hub);
    },
  },
  features: { aiDms: true, aiReach: true, aiSettings: true },
  tick(hub, since, now) {
    for (const account of hub.world.accounts.values()) {
      const ended = ({ expiresAt }: AiToken) => expiresAt && expiresAt > since && expiresAt <= now;
      if (aiOf(account).tokens.some(ended)) tell(account, tokenList, hub);
    }
  },
  signedOutElsewhere(account, hub) {
    aiOf(account).tokens = [];
    tell(account, tokenList, hub);
  },
  parted(one, other) {
    aiOf(one).permissions.delete(other.id);
    aiOf(other).permissions.delete(one.id);
  },
  welcome(client) {
    client.send(permissionList(client.account));
    client.send(draftList(client.account));
  },
};
