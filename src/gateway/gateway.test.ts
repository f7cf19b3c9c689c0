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
import type { Chat } from './chats/chat';
import type { Frame } from './contracts';
import type { Device } from './doubles/device';
import { createDevices, type Devices } from './doubles/devices';

let practice: Practice;
/** The practice server that runs now; a test may stop it and start another in its place. */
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

const talk = (device: Device, name: string) => device.chat({ kind: 'dm', id: idOf(name) });
const inClub = (device: Device, channel: string) =>
  device.chat({ kind: 'channel', id: channelOf(channel), communityId: club().id });

/** Waits until the phone has handled every frame sent up to now: the answer to a search comes after them. */
async function settle({ syncs }: Device) {
  const query = `settled ${Math.random()}`;
  void syncs.search.search(query);
  await until(() => syncs.search.query === query && syncs.search.status === 'done');
}

/** Removes a random field of the frame, however deep, or puts something else in its place. */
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

const places: Record<string, (device: Device, other: string) => Chat> = {
  'a direct conversation': talk,
  'a group': (device) => device.chat({ kind: 'group', id: [...groupsIn(practice.world).keys()][0]! }),
  'a channel': (device) => inClub(device, 'general'),
};

const bodies = ({ history }: Chat) => history.messages.map((m) => m.body);

describe('two people', () => {
  test('befriend one another, see each other come and go, and write', async () => {
    const [ben, emil] = [await join('ben'), await join('emil')];
    const seen = () => ben.syncs.people.friends.find((f) => f.userId === idOf('emil'))?.status;
    ben.syncs.people.addFriend('Nobody#0000');
    await until(() => ben.syncs.people.friendError === 'not-found');
    ben.syncs.people.addFriend(handleOf(accountOf('emil')));
    await until(() => emil.syncs.people.incoming[0]?.userId === idOf('ben'));
    emil.syncs.people.respondFriend(idOf('ben'), true);
    await until(() => seen() === 'online');
    expect(ben.syncs.people.friendError).toBeNull();
    talk(ben, 'emil').send('Hello!');
    await until(() => emil.syncs.dms.unread.get(idOf('ben')) === 1);
    emil.end();
    await until(() => seen() === 'offline');
  });

  test.each(Object.entries(places))('share everything that happens in %s', async (_, chatOf) => {
    const [ada, ben, tablet] = [await join('ada'), await join('ben'), await join('ada')];
    const [me, them] = [idOf('ada'), idOf('ben')];
    const [mine, theirs, other] = [chatOf(ada, 'ben'), chatOf(ben, 'ada'), chatOf(tablet, 'ben')];
    const { unread, mentionUnread } = mine;
    const unreadThere = theirs.unread;
    const newest = ({ history }: Chat) => history.messages.at(-1);

    mine.sendTyping(true);
    await until(() => theirs.typing?.get(me));
    theirs.send('Hello @Ada', { mentions: [{ userId: me, name: 'Ada' }] });
    await until(() => newest(mine)?.body === 'Hello @Ada' && theirs.history.messages.length === 1);
    expect([mine.unread, mine.mentionUnread]).toEqual([unread + 1, mentionUnread + 1]);
    expect([theirs.unsent.sends, theirs.unread]).toEqual([[], unreadThere]);
    const { id, ts } = newest(theirs)!;

    mine.react(id, '👋', true);
    theirs.edit(id, 'Hello Ada', []);
    theirs.pin(id, true);
    const shown = { body: 'Hello Ada', pinnedBy: them, reactions: [{ emoji: '👋', userId: me }] };
    await until(() => newest(mine)?.pinnedAt && newest(theirs)?.reactions);
    expect([newest(mine), newest(theirs)]).toMatchObject([shown, shown]);
    mine.pins.request();
    await until(() => mine.pins.records?.[0]?.id === id);

    mine.markRead(ts);
    await until(() => theirs.reads?.get(me) === ts && !other.unread);
    expect([mine.unread, other.mentionUnread]).toEqual([0, 0]);

    other.history.request();
    await until(() => other.history.messages.length > 1);
    expect(newest(other)).toMatchObject(shown);
    theirs.remove(id);
    await until(() => !mine.pins.records?.length);
    await Promise.all([ada, ben, tablet].map(settle));
    for (const chat of [mine, theirs, other]) expect(bodies(chat)).not.toContain('Hello Ada');
  });
});

test('a long history is read page by page, and around a message found by searching', async () => {
  const noor = await join('noor');
  const { history } = inClub(noor, 'counting');
  history.request();
  while (!history.isLoaded || history.hasMore) {
    const { length } = history.messages;
    if (length > 0) history.loadOlder();
    await until(() => history.messages.length !== length);
  }
  expect(bodies(inClub(noor, 'counting'))).toEqual(Array.from({ length: 120 }, (_, n) => String(n + 1)));

  const general = inClub(noor, 'general').history;
  void noor.syncs.search.search('frozen');
  await until(() => noor.syncs.search.results?.length);
  const [hit] = noor.syncs.search.results!;
  general.jumpTo?.(hit!.messageId);
  await until(() => general.messages.some((m) => m.id === hit?.messageId));
});

test('a text over the length limit arrives cut, and its full text can be fetched', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const text = 'A very long story. '.repeat(200);
  talk(ada, 'ben').send(text);
  const { history } = talk(ben, 'ada');
  await until(() => history.messages.length);
  const { id, body, fullLen } = history.messages[0]!;
  expect([body.length, fullLen]).toEqual([MAX_TEXT_LEN, text.length]);
  expect(await ben.syncs.longText.fetchFull(`dm:${idOf('ada')}`, id)).toBe(text);
});

test('joining an event, running a bot command and creating an AI token each get their answer', async () => {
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
  /** Starts another server with the same accounts and messages, on the same port. */
  const restart = async () => {
    const { port, world } = server;
    server = await startPracticeServer({ port, world });
  };
  const received = (device: Device) => bodies(talk(device, 'ada'));

  test('messages written meanwhile arrive once and in order, even after the app was restarted', async () => {
    const kept = devices.signIn('ada');
    const ada = await join('ada', kept);
    await server.close();
    await until(() => !ada.isAuthed);
    talk(ada, 'ben').send('one');
    talk(ada, 'ben').send('two');
    ada.end();
    await restart();
    const ben = await join('ben');

    const again = devices.start(kept);
    talk(again, 'ben').send('three');
    await until(() => again.isAuthed && received(ben).length === 3);
    server.dropSockets();
    await until(() => !again.isAuthed);
    talk(again, 'ben').send('four');
    const { unsent } = talk(again, 'ben');
    expect(unsent.sends).toMatchObject([{ body: 'four' }]);
    await again.clock.advance(1000);
    await ben.clock.advance(1000);
    await until(() => again.isAuthed && ben.isAuthed && unsent.sends.length === 0);
    talk(ben, 'ada').history.request();
    await until(() => received(ben).at(-1) === 'four');
    expect(received(ben).slice(-4)).toEqual(['one', 'two', 'three', 'four']);
    expect(kept.outbox).toEqual([]);
  });

  test.each(Object.entries(places))('what was read in %s is read after a restart, too', async (_, chatOf) => {
    const kept = devices.signIn('ada');
    const ada = await join('ada', kept);
    const { history } = chatOf(ada, 'ben');
    history.request();
    await until(() => history.isLoaded);
    expect(chatOf(ada, 'ben').unread).toBeGreaterThan(0);
    await server.close();
    await until(() => !ada.isAuthed);
    history.setActive(true);
    history.see(history.messages.at(-1)!.id);
    ada.end();
    await restart();
    const again = await join('ada', kept);
    await settle(again);
    await until(() => chatOf(again, 'ben').unread === 0);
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

  test('edits, deletions and reactions made as the connection dies reach the server after the reconnect', async () => {
    const ada = await join('ada');
    const chat = talk(ada, 'ben');
    const { history, unsent } = chat;
    for (const body of ['Helo', 'Wrong window', 'Lunch?']) chat.send(body);
    await until(() => history.messages.length === 3 && unsent.sends.length === 0);
    const [typo, slip, question] = history.messages.map(({ id }) => id);
    server.mischief.silent = true;
    chat.edit(typo!, 'Hello', []);
    chat.remove(slip!);
    chat.react(question!, '👍', true);
    server.dropSockets();
    await until(() => !ada.isAuthed);
    server.mischief.silent = false;
    await ada.clock.advance(1000);
    await until(() => bodies(chat).join() === 'Hello,Lunch?' && history.messages.at(-1)?.reactions);
    expect(history.messages.at(-1)?.reactions).toEqual([{ emoji: '👍', userId: idOf('ada') }]);
  });

  test.each([
    ['never heard', false],
    ['heard without an answer', true],
  ])(
    'what is asked of people and communities as the connection dies takes effect, but no friend request goes out twice: %s',
    async (_, isHeard) => {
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
      syncs.people.blockUser(idOf('cleo'));
      syncs.people.unblockUser(idOf('cleo'));
      syncs.people.respondFriend(idOf('ada'), true);
      syncs.people.removeFriend(idOf('noor'));
      syncs.communities.acceptCommunityInvite(code);
      syncs.events.rsvpCommunityEvent(club().id, evening()!.id, 'yes');
      syncs.people.addFriend(handleOf(accountOf('ben')));
      if (isHeard) await until(() => emil.asked.has(idOf('ben')));
      server.dropSockets();
      await until(() => !device.isAuthed);
      // Ben declines the friend request before the connection is back.
      emil.asked.delete(idOf('ben'));
      mischief.silent = false;
      for (const type of answers) mischief.swallow(type, 0);
      await device.clock.advance(1000);
      await until(() => device.isAuthed);
      await settle(device);

      const { friends, outgoing, blocked, friendError } = syncs.people;
      const people = [friends, outgoing, blocked].map((list) => list.map(({ userId }) => userId));
      expect(people).toEqual([[idOf('ada')], [], []]);
      expect(evening()?.attendees).toContainEqual(expect.objectContaining({ userId: emil.id, rsvp: 'yes' }));
      // The server refuses some of the repeated frames; the person must not be told of that.
      expect([friendError, device.notices]).toEqual([null, [`in ${company.name}`]]);
    },
  );

  test('a lost echo neither doubles a message nor shows a stored one as failed', async () => {
    const ada = await join('ada');
    const chat = talk(ada, 'ben');
    server.mischief.swallow('dm');
    chat.send('Did you get this?');
    await settle(ada);
    expect(chat.unsent.sends).toHaveLength(1);
    // The person has gone on to another conversation.
    talk(ada, 'cleo').history.setActive(true);
    server.dropSockets();
    await until(() => !ada.isAuthed);
    await ada.clock.advance(1000);
    await until(() => chat.history.messages.length);
    await ada.clock.advance(60_000);
    expect(chat.unsent.sends).toEqual([]);
    expect(bodies(chat).filter((body) => body === 'Did you get this?')).toHaveLength(1);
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
  const { people, groups, communities, conversations } = ada.syncs;
  expect([people.friends.length, groups.all.size, communities.all.size]).toEqual([0, 0, 0]);
  expect([conversations.list, ada.channel.selfId]).toEqual([null, null]);
  // The phone stays connected without an account, and sends nothing.
  await ada.clock.advance(5000);
  talk(ada, 'ben').send('Still here?');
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
  talk(ada, 'ben').history.request();
  await until(() => talk(ada, 'ben').history.isLoaded);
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
    const { people, groups, communities, conversations } = ada.syncs;
    return [people.friends, groups.all, communities.all, conversations.list];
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
  expect(warnings).toContain('[gateway] a friend-list frame lacks what it needs: friends');
});
