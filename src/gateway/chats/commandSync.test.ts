import { beforeEach, describe, expect, test } from 'vitest';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import type { Frame } from '../../vocabulary/chat/outbox';
import { createBotSync } from './botSync';
import { type CommandSync, createCommandSync } from './commandSync';
import type { PrivateReply } from './privateReplies';

let clock: FakeClock;
let sent: (Frame & { nonce?: string })[];
let live: boolean;
let sync: CommandSync;

const send = (frame: Frame) => sent.push(frame) > 0;

beforeEach(() => {
  clock = createFakeClock();
  sent = [];
  live = true;
  sync = createCommandSync({ clock, awaitLive: async () => live, send });
});

const roll = { communityId: 'k', channelId: 'c', botId: 'b', botName: 'Dicey', command: 'roll', options: [] };

/** Runs a command as far as the server's answer. */
async function invoke(result?: object) {
  const accepted = sync.api.invokeCommand(roll);
  await clock.advance(0);
  const { nonce } = sent.at(-1)!;
  const answer = (more: object) => sync.handle({ type: 'command-invoke-result', nonce, ...more });
  if (result) answer(result);
  return { accepted, answer };
}
const status = () => sync.api.commandStatus.get('c');

describe('a command', () => {
  test('shows that it is being sent until the server accepts it', async () => {
    const { accepted, answer } = await invoke();
    const { botName: _, ...frame } = roll;
    expect(sent).toEqual([{ type: 'command-invoke', nonce: expect.any(String), ...frame }]);
    expect(status()).toMatchObject({ tone: 'sending', text: 'Sending /roll to Dicey (bot)…' });
    answer({ interactionId: 'i' });
    expect(await accepted).toBe(true);
    expect([status(), clock.pending]).toEqual([undefined, 0]);
  });

  test.each([
    [{ error: 'invalid-options', detail: 'sides is required' }, '/roll: sides is required'],
    [{ error: 'forbidden' }, "You can't send messages in this channel."],
    [{ error: 'bot-unavailable' }, "Dicey (bot) can't answer commands in this channel.", 'is over'],
    [{}, "The server didn't answer. /roll may not have gone through."],
    [{ error: 'from-the-future' }, "The server didn't answer. /roll may not have gone through."],
  ])('refused with %o says why for eight seconds', async (result, text, isOver = '') => {
    const { accepted } = await invoke(result);
    expect(await accepted).toBe(isOver !== '');
    expect(status()).toMatchObject({ tone: 'error', text });
    await clock.advance(7999);
    expect(status()).toBeDefined();
    await clock.advance(1);
    expect(status()).toBeUndefined();
  });

  test('fails without a connection and without an answer', async () => {
    live = false;
    expect(await sync.api.invokeCommand(roll)).toBe(false);
    expect([status()?.text, sent.length]).toEqual(["You're offline, so /roll wasn't sent.", 0]);
    live = true;
    const { accepted } = await invoke();
    await clock.advance(10_000);
    expect(await accepted).toBe(false);
    expect(status()?.tone).toBe('error');
  });

  test('whose answer alone was lost counts as accepted', async () => {
    const use = (lastUsedAt: number) =>
      sync.handle({
        type: 'command-recents',
        channelId: 'c',
        recents: [{ botId: 'b', command: 'roll', lastUsedAt }],
      });
    // The first request is lost without a connection, and repeated after the sign-in.
    sync.api.requestCommandRecents('k', 'c');
    sync.handle({ type: 'auth-ok' });
    expect(sent.splice(0)).toHaveLength(2);
    use(5);
    for (const [lastUsedAt, isTaken] of [
      [5, false],
      [6, true],
    ] as const) {
      const { accepted } = await invoke();
      await clock.advance(8000);
      expect(sent.at(-1)).toEqual({ type: 'command-recents-req', communityId: 'k', channelId: 'c' });
      use(lastUsedAt);
      await clock.advance(2000);
      expect([await accepted, status()?.tone]).toEqual([isTaken, isTaken ? undefined : 'error']);
    }
  });

  test('clears no status line but its own', async () => {
    const first = await invoke();
    const second = await invoke();
    first.answer({ interactionId: 'i' });
    expect(await first.accepted).toBe(true);
    expect(status()?.tone).toBe('sending');
    second.answer({ error: 'forbidden' });
    await clock.advance(5000);
    await invoke({ error: 'rate-limited' });
    await clock.advance(5000);
    expect(status()?.text).toContain('Slow down');
  });

  test('leaves no trace in the next account', async () => {
    const { accepted } = await invoke();
    sync.reset();
    expect(await accepted).toBe(false);
    expect([status(), clock.pending]).toEqual([undefined, 0]);
  });
});

test('a bot that never answers is named, if its command was among the last 32', async () => {
  for (let i = 0; i <= 32; i++) await (await invoke({ interactionId: `i${i}` })).accepted;
  const timeOut = (interactionId: string) =>
    sync.handle({ type: 'command-timeout', interactionId, channelId: 'c', command: 'spin' });
  timeOut('i1');
  expect(status()?.text).toBe("Dicey (bot) didn't respond to /roll in time.");
  timeOut('i0');
  expect(status()?.text).toBe("The bot (bot) didn't respond to /spin in time.");
});

test('private replies stay in order, fifty a channel, while their channel exists', () => {
  const reply = (id: string, ts: number, channelId = 'c', communityId = 'k') =>
    sync.handle({
      type: 'command-private-reply',
      message: { id, ts, channelId, communityId } as PrivateReply,
    });
  const ids = (channelId = 'c') => sync.api.privateReplies.get(channelId)?.map(({ id }) => id);
  for (let ts = 1; ts <= 50; ts++) reply(`r${ts}`, ts);
  const { api } = sync;
  reply('r50', 50);
  reply('old', 0);
  expect(ids()).toHaveLength(50);
  expect(ids()?.[0]).toBe('r1');
  reply('between', 49.5);
  expect(ids()?.slice(-3)).toEqual(['r49', 'between', 'r50']);
  expect(api.privateReplies.get('c')?.at(-2)?.id).toBe('r49');

  reply('d', 1, 'd');
  reply('e', 1, 'e', 'other');
  sync.api.dismissPrivateReply('c', 'r50');
  expect(ids()?.at(-1)).toBe('between');
  sync.handle({ type: 'community-upsert', community: { id: 'k', channels: [{ id: 'd' }] } });
  expect([...sync.api.privateReplies.keys()]).toEqual(['d', 'e']);
  sync.handle({ type: 'community-list', communities: [{ id: 'k', channels: [{ id: 'd' }] }] });
  expect([...sync.api.privateReplies.keys()]).toEqual(['d']);
  sync.handle({ type: 'community-removed', communityId: 'k' });
  expect(sync.api.privateReplies.size).toBe(0);
});

test('the list of bots follows the server, and is asked for again only while wanted', () => {
  const bots = createBotSync({ send, clock });
  const ids = () => bots.api.bots?.map(({ id }) => id) ?? null;
  bots.handle({ type: 'bot-upsert', bot: { id: 'a' } });
  expect(ids()).toBeNull();
  bots.handle({ type: 'bot-list', bots: [{ id: 'a' }, { id: 'b' }] });
  bots.handle({ type: 'bot-upsert', bot: { id: 'a', name: 'New' } });
  bots.handle({ type: 'bot-upsert', bot: { id: 'c' } });
  bots.handle({ type: 'bot-removed', botId: 'b' });
  expect(ids()).toEqual(['a', 'c']);
  expect(bots.api.bots?.[0]).toEqual({ id: 'a', name: 'New' });

  bots.api.requestBots();
  bots.handle({ type: 'auth-ok' });
  bots.api.releaseBots();
  bots.handle({ type: 'auth-ok' });
  expect(sent).toEqual([{ type: 'bot-list-req' }, { type: 'bot-list-req' }]);
});
