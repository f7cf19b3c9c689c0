import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { groupsIn } from '../../practice-server/chats/chatRecords';
import { communitiesIn } from '../../practice-server/communities/communityRecords';
import { addInvite } from '../../practice-server/communities/invites';
import { concerns } from '../../practice-server/concerns';
import { handleOf } from '../../practice-server/people/accounts';
import { type Practice, startPractice } from '../../practice-server/practiceDevice';
import { type PracticeServer, startPracticeServer } from '../../practice-server/server';
import { seededDice } from '../platform/doubles/dice';
import { MAX_TEXT_LEN } from '../vocabulary/limits';
import type { Frame } from './contracts';
import type { Device } from './doubles/device';
import { createDevices, type Devices } from './doubles/devices';
import { channelTalk, directTalk, groupTalk, type Talk } from './doubles/talks';

let practice: Practice;
/** The one that runs at the moment; a test may stop it and start another in its place. */
let server: PracticeServer;
let devices: Devices;

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  practice = await startPractice();
  server = practice.server;
  devices = createDevices(practice);
});
afterEach(async () => {
  devices.end();
  await server.close();
  vi.restoreAllMocks();
});

const until = <T>(fact: () => T) => devices.until(fact);

const idOf = (name: string) => practice.userId(name);
const accountOf = (name: string) => practice.world.accounts.get(idOf(name))!;
const club = () => [...communitiesIn(practice.world).values()].find((c) => c.name === 'Lakeside Club')!;
const channelOf = (name: string) => club().channels.find((c) => c.name === name)!.id;

async function join(name: string, kept = devices.signIn(name)): Promise<Device> {
  const device = devices.start(kept);
  await until(() => device.isAuthed && device.syncs.ai.aiPermissions);
  return device;
}

/** Everything that the server has sent up to now has been handled. */
async function settle({ syncs }: Device) {
  const query = `settled ${Math.random()}`;
  void syncs.search.search(query);
  await until(() => syncs.search.query === query && syncs.search.status === 'done');
}

/** Takes one field, however deep, away or puts something else in its place. */
function spoil(frame: object, roll: (sides: number) => number): void {
  const places: [Record<string, unknown>, string][] = [];
  const gather = (value: object) => {
    for (const [key, inner] of Object.entries(value)) {
      if (key !== 'type') places.push([value as Record<string, unknown>, key]);
      if (inner && typeof inner === 'object') gather(inner);
    }
  };
  gather(frame);
  const [holder, key] = places[roll(places.length)]!;
  const junk = [undefined, null, 7, '', [], {}, true, [null], [holder[key]], { inner: holder[key] }];
  holder[key] = junk[roll(junk.length)];
}

const bodies = (talk: Talk) => talk.messages?.all.map((m) => m.body);

describe('two people', () => {
  test('befriend one another, see each other come and go, and write', async () => {
    const [ben, emil] = [await join('ben'), await join('emil')];
    const seen = () => ben.syncs.friends.friends.find((f) => f.userId === idOf('emil'))?.status;
    ben.syncs.friends.addFriend('Nobody#0000');
    await until(() => ben.syncs.friends.friendError === 'not-found');
    ben.syncs.friends.addFriend(handleOf(accountOf('emil')));
    await until(() => emil.syncs.friends.incoming[0]?.userId === idOf('ben'));
    emil.syncs.friends.respondFriend(idOf('ben'), true);
    await until(() => seen() === 'online');
    expect(ben.syncs.friends.friendError).toBeNull();
    ben.syncs.dms.sendDm(idOf('emil'), 'Hello!');
    await until(() => emil.syncs.dms.unread.get(idOf('ben')) === 1);
    emil.end();
    await until(() => seen() === 'offline');
  });

  const places: Record<string, (device: Device, other: string) => Talk> = {
    'a direct conversation': ({ syncs }, other) => directTalk(syncs, other),
    'a group': ({ syncs }) => groupTalk(syncs, [...groupsIn(practice.world).keys()][0]!),
    'a channel': ({ syncs }) => channelTalk(syncs, club().id, channelOf('general')),
  };
  test.each(Object.entries(places))('share everything that happens in %s', async (_, placeOf) => {
    const [ada, ben, tablet] = [await join('ada'), await join('ben'), await join('ada')];
    const [me, them] = [idOf('ada'), idOf('ben')];
    const [mine, theirs, other] = [placeOf(ada, them), placeOf(ben, me), placeOf(tablet, them)];
    const [unread = 0, mentions = 0, unreadThere] = [mine.unread, mine.mentionUnread, theirs.unread];

    mine.type(true);
    await until(() => theirs.isTyping(me));
    theirs.send('Hello @Ada', [{ userId: me, name: 'Ada' }]);
    await until(() => mine.messages?.at(-1)?.body === 'Hello @Ada' && theirs.messages?.length === 1);
    expect([mine.unread, mine.mentionUnread]).toEqual([unread + 1, mentions + 1]);
    expect([theirs.pending, theirs.unread]).toEqual([undefined, unreadThere]);
    const { id, ts } = theirs.messages!.at(0)!;

    mine.react(id, '👋');
    theirs.edit(id, 'Hello Ada');
    theirs.pin(id);
    const shown = { body: 'Hello Ada', pinnedBy: them, reactions: [{ emoji: '👋', userId: me }] };
    await until(() => mine.messages?.at(-1)?.pinnedAt && theirs.messages?.at(0)?.reactions);
    expect([mine.messages?.at(-1), theirs.messages?.at(0)]).toMatchObject([shown, shown]);
    mine.askPins();
    await until(() => mine.pins?.[0]?.id === id);

    mine.read(ts);
    await until(() => theirs.readBy(me) === ts && !other.unread);
    expect([mine.unread, other.mentionUnread ?? 0]).toEqual([0, 0]);

    other.askHistory();
    await until(() => other.messages && other.messages.length > 1);
    expect(other.messages?.at(-1)).toMatchObject(shown);
    theirs.remove(id);
    await until(() => !mine.pins?.length);
    await Promise.all([ada, ben, tablet].map(settle));
    for (const talk of [mine, theirs, other]) expect(bodies(talk)).not.toContain('Hello Ada');
  });
});

test('a long history is read page by page, and around a message found by searching', async () => {
  const { syncs } = await join('noor');
  const [community, channel] = [club().id, channelOf('counting')];
  const talk = channelTalk(syncs, community, channel);
  talk.askHistory();
  while (syncs.communities.channelHasMore.get(channel) !== false) {
    const length = talk.messages?.length;
    if (length) syncs.communities.loadOlderChannelHistory(community, channel);
    await until(() => talk.messages?.length !== length);
  }
  expect(bodies(talk)).toEqual(Array.from({ length: 120 }, (_, n) => String(n + 1)));

  const general = channelTalk(syncs, community, channelOf('general'));
  void syncs.search.search('frozen');
  await until(() => syncs.search.results?.length);
  const [hit] = syncs.search.results!;
  syncs.communities.jumpToChannelMessage(community, channelOf('general'), hit!.messageId);
  await until(() => general.messages?.all.some((m) => m.id === hit?.messageId));
});

test('what is longer than a message can be is sent cut and opens in full', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const text = 'A very long story. '.repeat(200);
  ada.syncs.dms.sendDm(idOf('ben'), text);
  const talk = directTalk(ben.syncs, idOf('ada'));
  await until(() => talk.messages?.length);
  const { id, body, fullLen } = talk.messages!.at(0)!;
  expect([body.length, fullLen]).toEqual([MAX_TEXT_LEN, text.length]);
  expect(await ben.syncs.longText.fetchFull(`dm:${idOf('ada')}`, id)).toBe(text);
});

test('events, commands and AI access reach whom they concern', async () => {
  const ada = await join('ada');
  const communityId = club().id;
  const { events, commands, ai } = ada.syncs;
  events.requestCommunityEvents(communityId);
  const evening = () =>
    ada.syncs.events.communityEvents.get(communityId)?.find((e) => e.title === 'Open evening');
  await until(evening);
  expect(await events.joinCommunityEvent(communityId, evening()!.id)).toMatchObject({ ok: true });

  const menu = { channelId: channelOf('general'), botId: 'bot-barista', botName: 'Barista', command: 'menu' };
  expect(await commands.invokeCommand({ communityId, ...menu, options: [] })).toBe(true);
  await until(() => ada.syncs.commands.privateReplies.get(menu.channelId)?.length);

  ai.requestAiTokens();
  ai.createAiToken('Helper');
  await until(() => ada.syncs.ai.aiTokenReveal?.secret);
});

describe('when the line fails', () => {
  /** The same world again, at the same address. */
  const restart = async () => {
    const { port, world } = server;
    server = await startPracticeServer({ port, world });
  };
  const received = (device: Device) => bodies(directTalk(device.syncs, idOf('ada')));

  test('messages written meanwhile arrive once and in order, even after the app was restarted', async () => {
    const kept = devices.signIn('ada');
    const ada = await join('ada', kept);
    await server.close();
    await until(() => !ada.isAuthed);
    ada.syncs.dms.sendDm(idOf('ben'), 'one');
    ada.syncs.dms.sendDm(idOf('ben'), 'two');
    ada.end();
    await restart();
    const ben = await join('ben');

    const again = devices.start(kept);
    again.syncs.dms.sendDm(idOf('ben'), 'three');
    await until(() => again.isAuthed && received(ben)?.length === 3);
    server.dropSockets();
    await until(() => !again.isAuthed);
    again.syncs.dms.sendDm(idOf('ben'), 'four');
    const talk = directTalk(again.syncs, idOf('ben'));
    expect(talk.pending).toMatchObject([{ body: 'four' }]);
    await again.clock.advance(1000);
    await ben.clock.advance(1000);
    await until(() => again.isAuthed && ben.isAuthed && !talk.pending);
    directTalk(ben.syncs, idOf('ada')).askHistory();
    await until(() => received(ben)?.at(-1) === 'four');
    expect(received(ben)?.slice(-4)).toEqual(['one', 'two', 'three', 'four']);
    expect(kept.outbox).toEqual([]);
  });

  test('a line that has gone silent is replaced within 45 seconds', async () => {
    const ada = await join('ada');
    await ada.clock.advance(15_000);
    await settle(ada);
    server.mischief.silent = true;
    await ada.clock.advance(44_999);
    server.mischief.silent = false;
    expect(ada.isAuthed).toBe(true);
    await ada.clock.advance(1);
    expect(ada.isAuthed).toBe(false);
    await until(() => ada.isAuthed);
    expect(ada.account).toEqual(['in', 'in']);
  });

  test('what is changed about messages as the line dies is changed all the same', async () => {
    const ada = await join('ada');
    const talk = directTalk(ada.syncs, idOf('ben'));
    for (const body of ['Helo', 'Wrong window', 'Lunch?']) talk.send(body);
    await until(() => talk.messages?.length === 3 && !talk.pending);
    const [typo, slip, question] = talk.messages!.all.map(({ id }) => id);
    server.mischief.silent = true;
    talk.edit(typo!, 'Hello');
    talk.remove(slip!);
    talk.react(question!, '👍');
    server.dropSockets();
    await until(() => !ada.isAuthed);
    server.mischief.silent = false;
    await ada.clock.advance(1000);
    await until(() => bodies(talk)?.join() === 'Hello,Lunch?' && talk.messages?.at(-1)?.reactions);
    expect(talk.messages?.at(-1)?.reactions).toEqual([{ emoji: '👍', userId: idOf('ada') }]);
  });

  test.each([
    ['never heard', false],
    ['heard without an answer', true],
  ])('what is asked of people and communities as the line dies comes true: %s', async (_, isHeard) => {
    const { world } = practice;
    const emil = accountOf('emil');
    accountOf('ada').asked.add(emil.id);
    const company = [...communitiesIn(world).values()].find((c) => !c.members.has(emil.id))!;
    const { code } = addInvite(company, idOf('ada'), world.now());
    const device = await join('emil');
    const { syncs } = device;
    syncs.communities.peekInvite(code);
    syncs.events.requestCommunityEvents(club().id);
    const evening = () =>
      syncs.events.communityEvents.get(club().id)?.find((e) => e.title === 'Open evening');
    await until(() => evening() && syncs.communities.inviteInfoByCode.has(code));

    const { mischief } = server;
    const answers = ['friend-list', 'community-upsert', 'community-event-upsert', 'pong'];
    if (isHeard) for (const type of answers) mischief.swallow(type, 99);
    else mischief.silent = true;
    syncs.friends.blockUser(idOf('cleo'));
    syncs.friends.unblockUser(idOf('cleo'));
    syncs.friends.respondFriend(idOf('ada'), true);
    syncs.friends.removeFriend(idOf('noor'));
    syncs.communities.acceptCommunityInvite(code);
    syncs.events.rsvpCommunityEvent(club().id, evening()!.id, 'yes');
    syncs.friends.addFriend(handleOf(accountOf('ben')));
    if (isHeard) await until(() => emil.asked.has(idOf('ben')));
    server.dropSockets();
    await until(() => !device.isAuthed);
    mischief.silent = false;
    for (const type of answers) mischief.swallow(type, 0);
    await device.clock.advance(1000);
    await until(() => device.isAuthed);
    await settle(device);

    const { friends, outgoing, blocked, friendError } = syncs.friends;
    const people = [friends, outgoing, blocked].map((list) => list.map(({ userId }) => userId));
    expect(people).toEqual([[idOf('ada')], [idOf('ben')], []]);
    expect(evening()?.attendees).toContainEqual(expect.objectContaining({ userId: emil.id, rsvp: 'yes' }));
    // The second time some of it is refused, which is no news.
    expect([friendError, device.notices]).toEqual([null, [`in ${company.name}`]]);
  });

  test('a lost echo neither doubles a message nor shows a stored one as failed', async () => {
    const ada = await join('ada');
    const talk = directTalk(ada.syncs, idOf('ben'));
    server.mischief.swallow('dm');
    talk.send('Did you get this?');
    await settle(ada);
    expect(talk.pending).toHaveLength(1);
    // The person has gone on to another conversation.
    ada.syncs.dms.setActiveConversation(idOf('cleo'));
    server.dropSockets();
    await until(() => !ada.isAuthed);
    await ada.clock.advance(1000);
    await until(() => talk.messages);
    await ada.clock.advance(60_000);
    expect(talk.pending).toBeUndefined();
    expect(bodies(talk)?.filter((body) => body === 'Did you get this?')).toHaveLength(1);
  });
});

test('a session that was revoked elsewhere leaves nothing of the account behind', async () => {
  const kept = devices.signIn('ada');
  const ada = await join('ada', kept);
  const tablet = await join('ada');
  tablet.syncs.sessions.requestSessions();
  await until(() => tablet.syncs.sessions.sessions?.length === 2);
  tablet.syncs.sessions.revokeOtherSessions();
  await until(() => ada.account.at(-1) === 'revoked');
  const { friends, groups, communities, conversations } = ada.syncs;
  expect([friends.friends.length, groups.groups.size, communities.communities.size]).toEqual([0, 0, 0]);
  expect([conversations.conversationList, ada.channel.selfIdRef.current]).toEqual([null, null]);
  // It goes on as a phone without an account: connected, and silent.
  await ada.clock.advance(5000);
  ada.syncs.dms.sendDm(idOf('ben'), 'Still here?');
  await settle(tablet);
  expect([kept.outbox, ada.account]).toEqual([[], ['in', 'revoked']]);
});

test('frames that are broken, unknown or half empty change nothing and hide nothing', async () => {
  const ada = await join('ada');
  const [client] = server.hub.clientsOf(idOf('ada'));
  const areas = () => Object.entries<object>(ada.syncs);
  const before = new Map(areas());
  const texts = [undefined, null, 7, [], {}, { type: 7 }].map((text) => ({ type: '', toJSON: () => text }));
  const halves = ['friend-list', 'dm', 'group-list', 'community-list', 'presence', 'dm-history', 'sessions'];
  for (const frame of [
    ...texts,
    ...[...halves, 'from-the-future', 'constructor'].map((type) => ({ type })),
  ]) {
    client?.send(frame);
  }
  directTalk(ada.syncs, idOf('ben')).askHistory();
  await until(() => directTalk(ada.syncs, idOf('ben')).messages);
  const changed = areas().flatMap(([name, area]) => (before.get(name) === area ? [] : [name]));
  expect(changed).toEqual(['dms']);
  expect(ada.account).toEqual(['in']);
});

test('whatever a field of a frame becomes, no handler fails and the next good frame sets all right', async () => {
  const ada = await join('ada');
  const [client] = server.hub.clientsOf(idOf('ada'));
  const frames: Frame[] = [];
  const lists = () => {
    for (const { welcome } of concerns)
      welcome?.({ ...client!, send: (frame) => frames.push(frame) }, server.hub);
    return frames.splice(0);
  };
  const state = () => {
    const { friends, groups, communities, conversations } = ada.syncs;
    return [friends.friends, groups.groups, communities.communities, conversations.conversationList];
  };
  const before = structuredClone(state());
  const roll = seededDice(1);
  for (let round = 0; round < 1500; round++) {
    const welcome = lists();
    const frame = structuredClone(welcome[roll(welcome.length)]!);
    spoil(frame, roll);
    client!.send(frame);
  }
  for (const frame of lists()) client!.send(frame);
  await settle(ada);
  expect(structuredClone(state())).toEqual(before);
  const warnings = vi.mocked(console.warn).mock.calls.map(([text]) => text);
  expect(warnings.filter((text) => / failed/.test(text))).toEqual([]);
  expect(warnings).toContain('[gateway] a friend-list frame lacks what it needs');
});
