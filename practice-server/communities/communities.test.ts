import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { ALL_PERMS, hasPerm, PERM } from '../../src/vocabulary/community/permissions';
import { threadOf } from '../chats/chatRecords';
import { remove } from '../chats/threads';
import { type Practice, startPractice } from '../practiceDevice';
import { type CommunityRecord, communitiesIn } from './communityRecords';

let practice: Practice;
let club: CommunityRecord;
beforeEach(async () => {
  practice = await startPractice();
  club = [...communitiesIn(practice.world).values()].find((c) => c.name === 'Lakeside Club')!;
});
afterEach(() => practice.end());

const idOf = (name: string) => club.channels.find((c) => c.name === name)!.id;
const inClub = (fields: object = {}) => ({ communityId: club.id, ...fields });
const inChannel = (name: string, fields: object = {}) => inClub({ channelId: idOf(name), ...fields });
const ofType = (frames: readonly Frame[], type: string) => frames.filter((f) => f.type === type);

test('each member gets their own rights, and only the channels they see', async () => {
  const [ada, ben, emil] = [
    await practice.join('ada'),
    await practice.join('ben'),
    await practice.join('emil'),
  ];
  ada.send('channel-create', inClub({ kind: 'text', name: 'boats' }));
  const [asAda, asBen, asEmil] = await Promise.all(
    [ada, ben, emil].map(async (device) => (await device.next('community-upsert')).community),
  );
  expect(asAda.myPerms.community).toBe(ALL_PERMS);
  expect(hasPerm(asBen.myPerms.community, PERM.KICK)).toBe(true);
  expect(hasPerm(asEmil.myPerms.community, PERM.KICK)).toBe(false);
  expect(asBen.myPerms.channels[idOf('planning')]).toBeGreaterThan(0);
  expect(Object.keys(asEmil.myPerms.channels)).not.toContain(idOf('planning'));
  expect(asEmil.channels.map((c: { name: string }) => c.name)).toEqual([
    'general',
    'counting',
    'Lounge',
    'boats',
  ]);
});

test('actions without the right to them are refused and change nothing', async () => {
  const emil = await practice.join('emil');
  const tries: [string, object][] = [
    ['channel-create', { kind: 'text', name: 'mine' }],
    ['community-remove-member', { userId: practice.userId('ada') }],
    ['community-role-create', { name: 'King', permissions: ALL_PERMS }],
    ['community-delete', {}],
    ['channel-set-override', { channelId: idOf('planning'), roleId: club.roles[0]!.id, allow: PERM.VIEW }],
    ['community-event-create', { title: 'Party', startsAt: 1, endsAt: 2 }],
  ];
  for (const [type, fields] of tries) {
    emil.send(type, inClub(fields));
    expect((await emil.next('community-error')).for).toBe(type);
  }
  // Reading and writing in a channel that is hidden from the member gives nothing away either.
  emil.send('channel-history-req', inChannel('planning'));
  emil.send('message-full-req', { ref: `chan:${idOf('planning')}`, messageId: 'x' });
  emil.send('channel-send', inChannel('planning', { body: 'Hi', clientNonce: 'n' }));
  const heard = await emil.settle();
  expect(heard.map((f) => f.type)).toEqual(['message-full-unavailable', 'channel-rejected', 'pong']);
});

test('nobody hands out more than they hold, nor acts on their seniors', async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  ada.send('community-role-create', inClub({ name: 'Clerk', rank: 1, permissions: PERM.MANAGE_ROLES }));
  const clerk = (await ada.next('community-role-upsert')).role;
  ada.send('community-member-roles', inClub({ userId: ben.id, add: [clerk.id], remove: [] }));
  await ben.next('community-upsert');
  const refusals = async (type: string, fields: object) => {
    ben.send(type, inClub(fields));
    return ofType(await ben.settle(), 'community-error').length;
  };
  expect(await refusals('community-role-create', { name: 'A', rank: 1, permissions: PERM.BAN })).toBe(1);
  expect(await refusals('community-role-create', { name: 'B', rank: 5, permissions: 0 })).toBe(1);
  expect(await refusals('community-remove-member', { userId: ada.id })).toBe(1);
  expect(await refusals('community-role-create', { name: 'C', rank: 1, permissions: PERM.KICK })).toBe(0);
});

test('a channel counts its unread messages for a member who is let in', async () => {
  const [ada, emil] = [await practice.join('ada'), await practice.join('emil')];
  const organiser = club.roles.find((role) => role.name === 'Organiser')!;
  const planning = async () => {
    const { communities } = await emil.next('community-list');
    return communities[0].channels.find((c: { name: string }) => c.name === 'planning');
  };
  expect(await planning()).toBeUndefined();
  for (const change of [{ add: [organiser.id] }, { remove: [organiser.id] }, { add: [organiser.id] }]) {
    ada.send('community-member-roles', inClub({ userId: emil.id, ...change }));
    if (change.add) expect(await planning()).toMatchObject({ unread: 1 });
    else await emil.next('community-upsert');
  }
});

test('an invite works until something rules it out, and then names the reason', async () => {
  const company = [...communitiesIn(practice.world).values()].find((c) => c.kind === 'company')!;
  const [cleo, noor] = [await practice.join('cleo'), await practice.join('noor')];
  const peek = async () => {
    noor.send('community-invite-peek', { code: 'HARBOUR' });
    const { valid, reason = null } = await noor.next('community-invite-info');
    return valid ? 'valid' : reason;
  };
  const communityId = company.id;
  expect(await peek()).toBe('valid');
  cleo.send('community-update', { communityId, invitesPaused: true });
  await cleo.settle();
  expect(await peek()).toBe('paused');
  cleo.send('community-update', { communityId, invitesPaused: false });
  await cleo.settle();
  company.maxMembers = company.members.size;
  expect(await peek()).toBe('full');
  company.maxMembers = 50;
  noor.send('community-invite-accept', { code: 'harbour' });
  expect((await noor.next('community-upsert')).community.id).toBe(communityId);
  expect((await cleo.next('community-member-delta')).added[0].userId).toBe(noor.id);
  expect(await peek()).toBe('already-member');

  cleo.send('community-remove-member', { communityId, userId: noor.id, lockoutMs: 3_600_000 });
  await noor.next('community-removed');
  noor.send('community-invite-accept', { code: 'HARBOUR' });
  expect((await noor.next('community-error')).error).toContain('You can rejoin in 1 hour');
  practice.pass(3_600_001);
  expect(await peek()).toBe('valid');
  cleo.send('community-ban', { communityId, userId: noor.id });
  await cleo.next('community-bans');
  expect(await peek()).toBe('banned');
  cleo.send('community-unban', { communityId, userId: noor.id });
  await cleo.next('community-bans');

  cleo.send('community-invite-create', { communityId, maxUses: 1, expiresIn: 1000 });
  const { invites } = await cleo.next('community-invites');
  const { code } = invites.at(-1);
  noor.send('community-invite-peek', { code });
  expect(await noor.next('community-invite-info')).toMatchObject({ code, valid: true, memberCount: 3 });
  practice.pass(1001);
  noor.send('community-invite-peek', { code });
  expect((await noor.next('community-invite-info')).reason).toBe('expired');
  cleo.send('community-invite-revoke', { communityId, code: 'HARBOUR' });
  await cleo.next('community-invites');
  expect(await peek()).toBe('revoked');
});

test('channel messages count as unread, come in pages and go when the community keeps them no longer', async () => {
  const [ada, emil] = [await practice.join('ada'), await practice.join('emil')];
  const { communities } = await emil.next('community-list');
  const counting = communities[0].channels.find((c: { name: string }) => c.name === 'counting');
  expect(counting.unread).toBe(4);
  emil.send('channel-history-req', inChannel('counting'));
  const newest = await emil.next('channel-history');
  expect([newest.messages[0].body, newest.messages.length, newest.hasMore]).toEqual(['71', 50, true]);
  const { id: beforeId, ts: before } = newest.messages[0];
  const thread = threadOf(practice.world, `chan:${idOf('counting')}`);
  remove(thread, beforeId);
  emil.send('channel-history-req', inChannel('counting', { before, beforeId }));
  const older = await emil.next('channel-history');
  expect([older.before, older.messages.at(-1).body, older.hasMore]).toEqual([before, '70', true]);
  emil.send('channel-read', inChannel('counting', { upToTs: newest.messages.at(-1).ts }));
  expect(await ada.next('channel-receipt')).toMatchObject({ userId: emil.id });
  ada.send('community-update', inClub({ channelRetentionDays: 2 }));
  const pruned = await emil.next('channel-pruned', (f) => f.channelId === idOf('counting'));
  expect(thread.messages.every((m) => m.ts >= pruned.before)).toBe(true);
});

test('events and messages are found only by who may see them', async () => {
  const [ben, noor] = [await practice.join('ben'), await practice.join('noor')];
  const seen = async (device: typeof ben) => {
    device.send('community-events-req', inClub());
    const titles = (await device.next('community-events')).events.map((e: { title: string }) => e.title);
    device.send('message-search-req', { query: 'Boat House' });
    return {
      surprise: titles.includes('Surprise for Noor'),
      hits: (await device.next('message-search-result')).hits,
    };
  };
  expect(await seen(ben)).toMatchObject({ surprise: true, hits: [{ conv: `chan:${idOf('planning')}` }] });
  expect(await seen(noor)).toEqual({ surprise: false, hits: [] });
  const secret = [...club.events.values()].find((r) => r.event.visibility === 'invitees')!;
  const eventId = secret.event.id;
  noor.send('community-event-rsvp', inClub({ eventId, rsvp: 'yes' }));
  expect((await noor.next('community-error')).for).toBe('community-event-rsvp');
  ben.send('community-event-rsvp', inClub({ eventId, rsvp: 'yes' }));
  expect((await ben.next('community-event-upsert')).event.attendees).toEqual([
    { userId: ben.id, rsvp: 'yes' },
  ]);
  expect(ofType(await noor.settle(), 'community-event-upsert')).toEqual([]);
});

test("an event's call is live while somebody is in it, and starts in a new room each time, also while people stay in the last one", async () => {
  const [ben, noor] = [await practice.join('ben'), await practice.join('noor')];
  const { event } = [...club.events.values()].find((r) => r.event.title === 'Open evening')!;
  const eventId = event.id;
  const ask = async (device: typeof ben): Promise<string> => {
    device.send('community-event-join', inClub({ eventId }));
    return (await device.next('community-event-room')).roomId;
  };
  const enter = async (room: string, { sessionId }: { sessionId?: string } = ben) => {
    const line = await practice.connect();
    line.send('join', { room, clientId: room, sessionId });
    return line;
  };
  const room = await ask(ben);
  expect(ofType(await noor.settle(), 'community-event-upsert')).toEqual([]);
  const line = await enter(room);
  expect((await noor.next('community-event-upsert')).event.live).toBe(true);
  expect(await ask(noor)).toBe(room);
  await (await enter(room, {})).next('rejected');
  practice.pass(60_000);
  line.close();
  await ben.next('community-event-upsert', (f) => !f.event.live);
  expect(await ask(ben)).not.toBe(room);
  practice.pass(10 * 60_000);
  expect(await ben.next('community-event-reminder', (f) => f.kind === 'start')).toMatchObject({
    event: { id: eventId },
  });
  const before = await ask(ben);
  await enter(before);
  await ben.next('community-event-upsert', (f) => f.event.live);
  practice.pass(4 * 3_600_000);
  await ben.next('community-event-upsert', (f) => !f.event.live);
  ben.send('community-event-join', inClub({ eventId }));
  expect((await ben.next('community-error')).for).toBe('community-event-join');
  ben.send('community-event-update', inClub({ eventId, endsAt: event.endsAt + 4 * 3_600_000 }));
  expect(await ask(ben)).not.toBe(before);
});

test('a series lies on the calendar week by week, and one occurrence can move on its own', async () => {
  const ben = await practice.join('ben');
  const rowing = [...club.events.values()].filter((r) => r.event.title === 'Rowing').map((r) => r.event);
  expect(rowing).toHaveLength(8);
  const { id: eventId, startsAt, endsAt } = rowing[1]!;
  ben.send('community-event-update', inClub({ eventId, startsAt: startsAt + 1, endsAt }));
  expect((await ben.next('community-event-upsert')).event).toMatchObject({ detached: true });
  ben.send('community-event-update', inClub({ eventId, reattach: true }));
  const { event } = await ben.next('community-event-upsert');
  expect([event.startsAt, event.detached]).toEqual([startsAt, undefined]);
  ben.send('community-event-delete', inClub({ eventId, scope: 'series' }));
  expect(ofType(await ben.settle(), 'community-event-removed')).toHaveLength(8);
});

test('a bot answers in the channel, or only the person who asked, or says what was wrong', async () => {
  const [ada, emil] = [await practice.join('ada'), await practice.join('emil')];
  const invoke = (botId: string, command: string, options: object[] = []) =>
    ada.send('command-invoke', inChannel('general', { nonce: command, botId, command, options }));
  const order = [
    { name: 'cups', value: 2 },
    { name: 'drink', value: 'espresso' },
  ];
  invoke('bot-barista', 'order', order);
  expect(await ada.next('command-invoke-result')).toHaveProperty('interactionId');
  expect((await emil.next('channel-message')).message).toMatchObject({
    fromKind: 'bot',
    body: '2 × **Espresso** for Ada',
    interaction: { userId: ada.id, command: 'order', options: [order[1], order[0]] },
  });
  invoke('bot-croupier', 'throw', [{ name: 'game', value: 'slot' }]);
  expect((await emil.next('channel-message')).message.dice.kind).toBe('slot');
  invoke('bot-barista', 'menu');
  expect((await ada.next('command-private-reply')).message).toMatchObject({ channelId: idOf('general') });
  expect(ofType(await emil.settle(), 'command-private-reply')).toEqual([]);
  invoke('bot-barista', 'order', [{ name: 'cups', value: 99 }]);
  expect(await ada.next('command-invoke-result')).toMatchObject({ error: 'invalid-options' });
  invoke('bot-barista', 'nap');
  await emil.next('community-bot-status', (f) => !f.online);
  expect(await ada.next('command-timeout')).toMatchObject({ command: 'nap' });
  invoke('bot-barista', 'menu');
  expect(await ada.next('command-invoke-result')).toMatchObject({ error: 'bot-offline' });
  practice.pass(60_000);
  await emil.next('community-bot-status', (f) => f.online);
});
