import { beforeEach, describe, expect, test, vi } from 'vitest';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import type { Frame } from '../../vocabulary/chat/outbox';
import type { Friend } from '../../vocabulary/people/people';
import { createOpenLine } from '../doubles/openLine';
import type { AiDraft, AiToken } from './records';
import { AI_ASK_TIMEOUT_TEXT, type AiSync, createAiSync } from './sync';

let clock: FakeClock;
let sent: readonly Frame[];
let sync: AiSync;
const onAiRequest = vi.fn();

beforeEach(() => {
  clock = createFakeClock();
  const line = createOpenLine(clock);
  sent = line.sent;
  onAiRequest.mockClear();
  sync = createAiSync({
    ...line,
    clock,
    onAiRequest,
    friends: () => [{ userId: 'ann', displayName: 'Ann' } as Friend],
  });
});

const token: AiToken = { id: 't', name: 'Claude', createdAt: 1 };

describe('a new token', () => {
  test('reveals its secret to the open screen only', () => {
    const created = () => sync.handle({ type: 'ai-token-created', token, secret: 's' });
    sync.api.requestAiTokens();
    sync.api.createAiToken('Claude');
    expect(sent.at(-1)).toEqual({ type: 'ai-token-create', name: 'Claude' });
    expect(sync.api.aiTokenCreating).toBe(true);
    created();
    expect(sync.api).toMatchObject({ aiTokenCreating: false, aiTokenReveal: { token, secret: 's' } });
    sync.api.createAiTokenWithExpiry('Claude', 'week', 3);
    expect(sent.at(-1)).toMatchObject({ expiry: 'week', caps: 3 });
    sync.api.releaseAiTokens();
    created();
    expect(sent.at(-1)).toEqual({ type: 'ai-token-revoke', tokenId: 't' });
    expect([sync.api.aiTokenReveal, clock.pending]).toEqual([null, 0]);
  });

  test('revokes the one whose secret it replaces on screen', () => {
    const created = (id: string) =>
      sync.handle({ type: 'ai-token-created', token: { ...token, id }, secret: id });
    const revoked = () => sent.flatMap(({ type, tokenId }) => (type === 'ai-token-revoke' ? [tokenId] : []));
    sync.api.requestAiTokens();
    created('read');
    sync.api.clearAiTokenReveal();
    created('late');
    expect(revoked()).toEqual([]);
    created('chosen');
    expect([revoked(), sync.api.aiTokenReveal?.secret]).toEqual([['late'], 'chosen']);
  });

  test('shows its secret no longer once it is revoked', () => {
    const list = (...tokens: AiToken[]) => sync.handle({ type: 'ai-token-list', tokens });
    sync.api.requestAiTokens();
    list();
    sync.handle({ type: 'ai-token-created', token, secret: 's' });
    list();
    list(token);
    expect(sync.api.aiTokenReveal?.secret).toBe('s');
    list();
    expect(sync.api.aiTokenReveal).toBeNull();
    // Without a connection it takes long until a list comes, so the secret goes at once.
    sync.handle({ type: 'ai-token-created', token, secret: 's' });
    sync.api.revokeAiToken(token.id);
    expect(sync.api.aiTokenReveal).toBeNull();
  });

  test('that the server is silent about has failed after eight seconds', async () => {
    sync.api.createAiToken('Claude');
    await clock.advance(8000);
    expect(sync.api).toMatchObject({ aiTokenCreating: false, aiTokenProblem: 'timeout' });
  });

  test('whose answer got lost stands in the list, and is not to be made again', async () => {
    const list = (...ids: string[]) =>
      sync.handle({ type: 'ai-token-list', tokens: ids.map((id) => ({ ...token, id, name: 'Claude' })) });
    list('old');
    for (const listedAt of [4000, 9000]) {
      list('old');
      sync.api.createAiToken('Claude');
      await clock.advance(listedAt);
      list('old');
      expect(sync.api.aiTokenProblem).toBe(listedAt < 8000 ? null : 'timeout');
      list('old', 'new');
      await clock.advance(8000);
      expect(sync.api.aiTokenProblem).toBe('secret-lost');
    }
  });
});

test('a change of limits waits for the first list of each connection', () => {
  const limits = { caps: 1, askFirst: true, recipients: null, places: [] };
  const changes = () => sent.filter(({ type }) => type === 'ai-token-update').length;
  const list = (listed: object) => sync.handle({ type: 'ai-token-list', tokens: [{ ...token, ...listed }] });
  sync.handle({ type: 'auth-ok' });
  list({});
  sync.api.updateAiToken('t', limits);
  expect([changes(), sync.api.aiEditsLost.size]).toEqual([1, 0]);
  // Nobody knows whether the change arrived, until the list says that it did not.
  sync.handle({ type: 'auth-ok' });
  expect([sync.api.aiTokensFresh, sync.api.aiEditsLost.size]).toEqual([false, 0]);
  list({ recipients: ['ann'] });
  expect([...sync.api.aiEditsLost]).toMatchObject([['t', { askFirst: true, recipients: ['ann'] }]]);
  sync.handle({ type: 'auth-ok' });
  sync.api.updateAiToken('t', limits);
  expect([changes(), sync.api.aiEditsLost.get('t')]).toEqual([1, limits]);
});

test('each request of a friend’s AI is announced once, and quiet AIs are known', () => {
  const ask = { fromUserId: 'ann', state: 'pending', requestedAt: 5, quiet: false, held: 2 };
  const list = (...permissions: object[]) => sync.handle({ type: 'ai-permissions', permissions });
  sync.handle({ type: 'auth-ok' });
  list(ask);
  list(ask, { ...ask, fromUserId: 'bob' });
  expect(onAiRequest.mock.calls).toEqual([
    ['ann', 'Ann', 5, true, 2],
    ['bob', 'Friend', 5, false, 2],
  ]);
  list({ ...ask, state: 'allowed', quiet: true }, { ...ask, fromUserId: 'bob', state: 'off', quiet: true });
  expect(['ann', 'bob'].filter(sync.isQuiet)).toEqual(['ann']);
  sync.reset();
  expect(sync.isQuiet('ann')).toBe(false);
});

test('a draft that went out is reported where it went, a refused one keeps its reason', () => {
  const target = { kind: 'dm', userId: 'ann' } as const;
  const drafts = Array.from(
    { length: 60 },
    (_, i): AiDraft => ({
      id: `d${i}`,
      target,
      tokenName: 'Claude',
      body: 'Hi',
    }),
  );
  const result = (draftId: string, outcome: string, message?: string) =>
    sync.handle({ type: 'ai-draft-result', draftId, outcome, message });
  sync.handle({ type: 'ai-drafts', drafts: drafts.slice(0, 10) });
  sync.handle({ type: 'ai-drafts', drafts: drafts.slice(1) });
  result('d1', 'refused', 'Too long');
  expect(sync.api.aiDraftResults.get('d1')).toMatchObject({ message: 'Too long' });
  result('unknown', 'sent');
  expect(sync.api.aiDraftNotice).toBeNull();
  result('d0', 'sent');
  expect(sync.api.aiDraftNotice).toEqual({ draftId: 'd0', outcome: 'sent', target, at: clock.now() });
  sync.handle({ type: 'ai-drafts', drafts: drafts.slice(2) });
  expect(sync.api.aiDraftResults.size).toBe(0);
});

test('a friend is asked once, and that they were asked shows also when the list is opened again', async () => {
  const reach = (status: string) => sync.handle({ type: 'ai-reach', friends: [{ userId: 'ann', status }] });
  const answer = (outcome: string) =>
    sync.handle({ type: 'ai-ask-result', toUserId: 'ann', outcome, message: 'm', final: true });
  sync.api.requestAiReach();
  reach('ask');
  sync.api.askAiFriend('ann');
  expect([...sync.api.aiAsking]).toEqual(['ann']);
  await clock.advance(8000);
  expect([...sync.api.aiAsking]).toEqual([]);
  expect(sync.api.aiAskResults.get('ann')).toEqual({ outcome: 'refused', message: AI_ASK_TIMEOUT_TEXT });
  answer('asked');
  expect(sync.api.aiAskResults.get('ann')).toEqual({ outcome: 'asked', message: 'm', final: true });
  expect(sync.api.aiReach).toEqual([{ userId: 'ann', status: 'asked' }]);
  reach('asked');
  expect(sync.api.aiAskResults.size).toBe(0);
  reach('ask');
  sync.api.askAiFriend('ann');
  sync.api.releaseAiReach();
  answer('asked');
  // The server may not send the list again when the page is next opened.
  expect(sync.api.aiReach).toEqual([{ userId: 'ann', status: 'asked' }]);
  expect(sent.at(-1)).toEqual({ type: 'ai-reach-req', stop: true });
  expect([sync.api.aiAskResults.size, sync.api.aiAsking.size, clock.pending]).toEqual([0, 0, 0]);
});
