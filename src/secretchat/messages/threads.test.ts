import { beforeEach, expect, test, vi } from 'vitest';
import { pageSizesIn } from '../../../practice-server/secret/secretRecords';
import { MAX_RESYNC_CUTS } from '../../vocabulary/chat/history';
import type { Frame } from '../../vocabulary/chat/outbox';
import { createPeople, type People, type Phone } from '../doubles/people';
import { certifiedView } from '../sync/syncState';

let people: People;
beforeEach(() => {
  people = createPeople();
});

/** Scrolls up through the whole thread. */
async function readBack(phone: Phone, peerId: string): Promise<void> {
  const thread = () => phone.chats.state.byPeer.get(peerId)!;
  phone.chats.threads.open(peerId);
  await people.until('the newest are there', () => !thread().loading);
  while (thread().hasMore) {
    phone.chats.threads.loadOlder(peerId);
    await people.until('older ones are there', () => !thread().loading);
  }
  await people.until('all are open', () => !phone.reads(peerId).includes('[opening]'));
}

test('a message from a friend’s new device is opened and announced', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'from the phone');
  await people.until('Ben hears', () => ben.news.length === 1);
  const tablet = await people.letIn(ada);
  void tablet.chats.sending.send(ben.id, 'from the tablet');
  await people.until('Ben hears again', () => ben.news.length === 2);
  expect(ben.news).toEqual(['from the phone', 'from the tablet']);
});

test('a message stays unread until somebody reads or deletes it, and a phone that can’t open it does neither', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const tablet = people.phone(ben.account);
  await people.until('it is signed in', () => tablet.identity.state.ownSettled);
  for (const text of ['one', 'two']) await people.outcome(ada.chats.sending.send(ben.id, text));
  const unread = ({ chats }: typeof ben) => chats.state.threads.map((thread) => thread.unread);
  await people.until('both count', () => [ben, tablet].every((phone) => unread(phone).join() === '2'));
  tablet.chats.threads.markRead(ada.id, people.clock.now());
  expect(unread(tablet)).toEqual([2]);
  ada.chats.remove(ada.chats.state.byPeer.get(ben.id)!.messages[1]!.id);
  await people.until('it is gone', () => ben.reads(ada.id).join() === 'one');
  expect([unread(ben), unread(tablet)]).toEqual([[1], [1]]);
  ben.chats.threads.open(ada.id);
  await people.clock.advance(1000);
  ben.chats.threads.markRead(ada.id, people.clock.now());
  expect(unread(ben)).toEqual([0]);
});

test('older messages can be read also if more than a page of new ones came before the thread was opened', async () => {
  pageSizesIn(people.world).messages = 2;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'read before');
  await people.until('Ben hears', () => ben.news.length === 1);
  ben.end();
  const again = people.phone(ben.account, ben.kept);
  await people.until('he is back', () => people.isReady(again));
  const texts = ['one', 'two', 'three'];
  for (const text of texts) void ada.chats.sending.send(ben.id, text);
  await people.until('he hears all', () => again.news.length === texts.length);
  await readBack(again, ada.id);
  expect(again.reads(ada.id)).toEqual(['read before', ...texts]);
});

test('a phone that is let in reads all that it had loaded before', async () => {
  pageSizesIn(people.world).messages = 2;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const texts = ['one', 'two', 'three', 'four', 'five'];
  for (const text of texts) void ada.chats.sending.send(ben.id, text);
  await people.until('Ben hears', () => ben.news.length === texts.length);
  const tablet = people.phone(ben.account);
  await people.until('it is signed in', () => tablet.identity.state.ownSettled);
  await readBack(tablet, ada.id);
  expect(new Set(tablet.reads(ada.id))).toEqual(new Set(['[no-key]']));
  await people.letIn(ben, tablet);
  await people.until('it reads them', () => tablet.reads(ada.id).join() === texts.join());
});

test('a page that the server read before a deletion and an edit undoes neither', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  for (const text of ['gone', 'old']) await people.outcome(ada.chats.sending.send(ben.id, text));
  await people.until('Ben reads them', () => ben.reads(ada.id).join() === 'gone,old');
  const page = vi.spyOn(ben.chats.threads, 'page');
  await readBack(ben, ada.id);
  const [gone, old] = ben.chats.state.byPeer.get(ada.id)!.messages;
  ada.chats.remove(gone!.id);
  await ada.chats.editing.edit(ben.id, old!.id, 'new');
  await people.until('Ben sees it', () => ben.reads(ada.id).join() === 'new');
  ben.chats.threads.page(page.mock.lastCall![0]);
  await people.clock.advance(1000);
  expect(ben.reads(ada.id)).toEqual(['new']);
});

test('what was deleted or edited while a phone was offline is so there, too, also further up', async () => {
  pageSizesIn(people.world).messages = 2;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const texts = Array.from({ length: 7 }, (_, at) => `message ${at}`);
  for (const text of texts) void ada.chats.sending.send(ben.id, text);
  await people.until('Ben reads them', () => ben.reads(ada.id).join() === texts.join());
  ben.chats.threads.open(ada.id);
  await people.clock.advance(1000);
  ben.cut();
  const [first, second] = ada.chats.state.byPeer.get(ben.id)!.messages;
  ada.chats.remove(first!.id);
  await ada.chats.editing.edit(ben.id, second!.id, 'edited');
  await people.until('it is stored', () => ada.reads(ben.id)[0] === 'edited');
  ben.connect();
  await people.until('Ben sees it', () => ben.reads(ada.id).join() === ['edited', ...texts.slice(2)].join());
});

test('a closed thread learns what was written and deleted offline, and what of it is unread', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const write = async (text: string) => {
    void ada.chats.sending.send(ben.id, text);
    await people.until('it is sent', () => ada.reads(ben.id).at(-1) === text);
  };
  await write('read offline');
  await people.until('Ben hears', () => ben.news.length === 1);
  ben.cut();
  ben.chats.threads.markRead(ada.id, people.clock.now());
  await write('missed');
  ben.connect();
  await people.clock.advance(30);
  // He looks into the chat, and leaves before the message is there.
  ben.chats.threads.markRead(ada.id, people.clock.now());
  await people.until('he has it', () => ben.reads(ada.id).join() === 'read offline,missed');
  expect(ben.chats.state.threads).toMatchObject([{ unread: 1 }]);
  ben.cut();
  ada.chats.remove(ada.chats.state.byPeer.get(ben.id)!.messages[1]!.id);
  await people.until('it is deleted', () => ada.reads(ben.id).length === 1);
  ben.connect();
  await people.until('it is gone', () => ben.reads(ada.id).join() === 'read offline');
});

test('a badge counts what is there to read, not what was deleted or a change of the consent to forwarding', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const unread = ({ chats }: Phone) => chats.state.threads[0]?.unread;
  const remove = async (text: string) => {
    ada.chats.remove(ada.chats.state.byPeer.get(ben.id)!.messages.find(({ body }) => body === text)!.id);
    await people.until('it is gone', () => !ada.reads(ben.id).includes(text));
  };
  void ada.chats.sending.send(ben.id, 'read');
  await people.until('Ben hears', () => ben.news.length === 1);
  ben.chats.threads.markRead(ada.id, people.clock.now());
  await people.clock.advance(1000);
  ben.cut();
  void ada.chats.sending.send(ben.id, 'missed');
  await people.until('it is sent', () => ada.reads(ben.id).length === 2);
  people.lies.holdBack('dm-history');
  ben.connect();
  await people.clock.advance(1000);
  await remove('read');
  await people.clock.advance(1000);
  people.lies.behave();
  people.lies.release();
  await people.until('he has it', () => ben.reads(ada.id).join() === 'missed');
  expect(unread(ben)).toBe(1);

  ben.end();
  const again = people.phone(ben.account, ben.kept);
  await people.until('he is back', () => people.isReady(again) && unread(again) === 1);
  await remove('missed');
  await readBack(again, ada.id);
  expect(unread(again)).toBe(0);

  again.chats.threads.close(ada.id);
  await people.outcome(ada.chats.sending.setAllowForwardOut(ben.id, true));
  await people.clock.advance(1000);
  again.cut();
  again.connect();
  await people.clock.advance(5000);
  expect(unread(again)).toBe(0);
});

test.each([
  ['late', false],
  ['only on the next connection', true],
])('a closed thread loads what it missed though others come first, and the list %s', async (_, breaks) => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const write = async (text: string) => {
    void ada.chats.sending.send(ben.id, text);
    await people.until('it is sent', () => ada.reads(ben.id).at(-1) === text);
  };
  await write('one');
  await people.until('Ben hears', () => ben.news.length === 1);
  ben.cut();
  await write('two');
  const { threads } = ben.chats;
  const listed = vi.spyOn(threads, 'listed').mockImplementation(() => {});
  ben.connect();
  await people.clock.advance(1000);
  await write('three');
  listed.mockRestore();
  if (breaks) {
    await people.until('Ben hears again', () => ben.news.length === 2);
    ben.cut();
    ben.connect();
  } else {
    const { ts } = ada.chats.state.byPeer.get(ben.id)!.messages.at(-1)!;
    threads.listed([{ id: ada.id, lastActivityTs: ts, unread: 3 }]);
  }
  await people.until('he has all', () => ben.reads(ada.id).join() === 'one,two,three');
});

test('after a break the thread on the screen comes first, and the others follow one by one', async () => {
  const ben = await people.settled('Ben');
  const friends = [await people.settled('Ada'), await people.settled('Cat'), await people.settled('Dan')];
  const write = async (text: string) => {
    for (const { chats } of friends) await people.outcome(chats.sending.send(ben.id, text));
  };
  await write('one');
  await people.until('Ben hears', () => ben.news.length === 3);
  ben.chats.threads.open(friends[0]!.id);
  ben.cut();
  await write('two');
  const { length } = ben.wire;
  people.lies.holdBack('dm-history');
  ben.connect();
  await people.clock.advance(5000);
  const asked = ben.wire.slice(length).filter(({ type }) => type === 'dm-history-req');
  expect(asked.map(({ withUserId }) => withUserId)).toEqual([friends[0]!.id, friends[2]!.id]);
  // What comes live meanwhile doesn't hide the gap before it.
  await write('three');
  await people.clock.advance(1000);
  // Nobody has seen "two" yet, so nothing counts as read.
  ben.chats.threads.markRead(friends[0]!.id, people.clock.now());
  expect(ben.wire.filter(({ type }) => type === 'dm-read')).toEqual([]);
  people.lies.behave();
  people.lies.release();
  await people.until('all are there', () =>
    friends.every(({ id }) => ben.reads(id).join() === 'one,two,three'),
  );
});

test('a reader stays in old messages when the phone reconnects', async () => {
  pageSizesIn(people.world).messages = 4;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const texts: string[] = [];
  const write = async (count: number) => {
    const more = Array.from({ length: count }, (_, at) => `message ${texts.length + at}`);
    for (const text of more) void ada.chats.sending.send(ben.id, text);
    texts.push(...more);
    await people.until('all is read', () => ben.reads(ada.id).join() === texts.join());
  };
  await readBack(ben, ada.id);
  await write(6);
  // The second time, more has come since than fits on a page.
  for (const count of [0, 5]) {
    await write(count);
    ben.cut();
    ben.connect();
    const seen = new Set<boolean>();
    const stop = ben.chats.subscribe(() => seen.add(ben.reads(ada.id).join() === texts.join()));
    await people.until('it is back', () => people.isReady(ben));
    await people.clock.advance(5000);
    stop();
    expect([...seen]).toEqual([true]);
  }
});

test('a message missed offline is read later, however often the phone reconnects before the thread is opened', async () => {
  const size = MAX_RESYNC_CUTS + 2;
  pageSizesIn(people.world).messages = size;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const texts = ['first', 'missed', ...Array.from({ length: size + 2 }, (_, at) => `later ${at}`)];
  for (const text of texts) {
    if (text !== 'missed') ben.connect();
    await people.until('Ben is there', () => text === 'missed' || people.isReady(ben));
    void ada.chats.sending.send(ben.id, text);
    await people.until('it is sent', () => ada.reads(ben.id).at(-1) === text);
    await people.until('Ben hears', () => text === 'missed' || ben.news.at(-1) === text);
    ben.cut();
  }
  ben.connect();
  await people.until('Ben is back', () => people.isReady(ben));
  await readBack(ben, ada.id);
  expect(ben.reads(ada.id)).toEqual(texts);
});

test('the first message of a thread is read later, though it was missed offline', async () => {
  pageSizesIn(people.world).messages = 1;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  await readBack(ben, ada.id);
  ben.chats.threads.close(ada.id);
  ben.cut();
  const texts = ['missed', 'heard', 'heard, too'];
  for (const text of texts) {
    void ada.chats.sending.send(ben.id, text);
    await people.until('it is sent', () => ada.reads(ben.id).at(-1) === text);
    if (text === 'missed') ben.connect();
    await people.until('Ben is there', () => people.isReady(ben));
  }
  await readBack(ben, ada.id);
  expect(ben.reads(ada.id)).toEqual(texts);
});

test('older messages that come late leave no hole', async () => {
  pageSizesIn(people.world).messages = 2;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const texts = Array.from({ length: 9 }, (_, at) => `message ${at}`);
  for (const text of texts.slice(0, 4)) void ada.chats.sending.send(ben.id, text);
  await people.until('Ben hears', () => ben.news.length === 4);
  const reader = people.phone(ben.account, ben.kept);
  ben.end();
  await people.until('it is back', () => people.isReady(reader));
  reader.chats.threads.open(ada.id);
  await people.until('it reads the newest', () => reader.reads(ada.id).length === 2);
  reader.cut();
  for (const text of texts.slice(4)) void ada.chats.sending.send(ben.id, text);
  await people.until('all is sent', () => ada.reads(ben.id).length === texts.length);
  let late: Frame | undefined;
  people.lies.lie('dm-history', (frame) => {
    late ??= frame;
    return frame === late ? [] : [frame, late];
  });
  reader.connect();
  reader.chats.threads.loadOlder(ada.id);
  await people.until('it is back', () => people.isReady(reader));
  await readBack(reader, ada.id);
  expect(reader.reads(ada.id)).toEqual(texts);
});

test('messages of the same time stand in the order of their ids, in whatever order a page lists them', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const texts = ['one', 'two', 'three'];
  const renamed = (message: object, at: number) => ({ ...message, id: `m${at}`, ts: 1 });
  people.lies.lie('dm-history', ({ messages, ...page }) => [
    { ...page, messages: (messages as object[]).map(renamed).reverse() },
  ]);
  for (const text of texts) await people.outcome(ada.chats.sending.send(ben.id, text));
  await people.until('Ben hears', () => ben.news.length === 3);
  ben.end();
  const again = people.phone(ben.account, ben.kept);
  await people.until('he is back', () => people.isReady(again));
  await readBack(again, ada.id);
  expect(again.reads(ada.id)).toEqual(texts);
});

test('a long text that the server keeps to itself holds up no other message', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  await people.until('both lists are of version 2', () =>
    [ada, ben].every(({ identity }) => certifiedView(identity.state.vault)?.v2),
  );
  people.lies.holdBack('secret-ct');
  void ada.chats.sending.send(ben.id, 'so long '.repeat(2000));
  void ada.chats.sending.send(ben.id, 'short');
  await people.until('the short one is read', () => ben.reads(ada.id).includes('short'));
  expect(ben.reads(ada.id)[0]).toBe('[opening]');
  ben.cutAt('secret-dm-send');
  void ben.chats.sending.send(ada.id, 'lost');
  await people.until('it is lost', () => ben.chats.state.pending[0]?.sent);
  ben.connect();
  await people.clock.advance(1000);
  expect(ada.news).toEqual(['lost']);
});

test('a pending message is settled only by the very message that was sent', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'one');
  await people.until('it is there', () => ada.reads(ben.id).length === 1);
  const old = ada.heard.find(({ type }) => type === 'dm')!.message as object;
  people.lies.lie('dm', ({ message, ...frame }) => {
    const { clientNonce } = message as { clientNonce?: string };
    return clientNonce ? [{ ...frame, message: { ...old, clientNonce } }] : [];
  });
  void ada.chats.sending.send(ben.id, 'two');
  await people.clock.advance(5000);
  expect(ada.chats.state.pending).toMatchObject([{ text: 'two' }]);
});

test('a message whose echo was lost is found again, also if it was edited or its friend got another device meanwhile', async () => {
  pageSizesIn(people.world).messages = 1;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const tablet = await people.letIn(ada);
  tablet.chats.threads.open(ben.id);
  people.lies.lie('dm', (frame, to) => (to.session === ada.kept.session ? [] : [frame]));
  for (const text of ['one', 'two']) void ada.chats.sending.send(ben.id, text);
  await people.until('all others hear', () => tablet.reads(ben.id).length + ben.news.length === 4);
  people.lies.behave();
  ada.cut();
  void ada.chats.sending.send(ben.id, 'three');
  const { id } = tablet.chats.state.byPeer.get(ben.id)!.messages[0]!;
  void tablet.chats.editing.edit(ben.id, id, 'first');
  await people.until('it is edited', () => ben.reads(ada.id)[0] === 'first');
  await people.letIn(ben);
  people.lies.holdBack('dm-history');
  ada.connect();
  await people.clock.advance(30_000);
  people.lies.behave();
  people.lies.release();
  await people.until('all is sent', () => ben.news.length === 3 && ada.chats.state.pending.length === 0);
  await people.clock.advance(1000);
  expect([ada.reads(ben.id), ben.reads(ada.id)]).toEqual(Array(2).fill(['first', 'two', 'three']));
  expect(ben.heard.filter(({ type }) => type === 'dm')).toHaveLength(3);
});

test.each<readonly [string, (ada: Phone, peerId: string, messageId: string) => void]>([
  ['its writer scrolls up', (ada, peerId) => ada.chats.threads.loadOlder(peerId)],
  ['it is deleted on another device', (ada, _, messageId) => ada.hear({ type: 'dm-deleted', messageId })],
])('a message whose echo was lost goes out once, also if %s as the phone reconnects', async (_, act) => {
  pageSizesIn(people.world).messages = 2;
  const [before, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  for (const text of ['one', 'two', 'three']) await people.outcome(before.chats.sending.send(ben.id, text));
  before.end();
  const ada = people.phone(before.account, before.kept);
  await people.until('she is back', () => people.isReady(ada));
  ada.chats.threads.open(ben.id);
  await people.until('the newest are there', () => ada.reads(ben.id).length === 2);
  people.lies.lie('dm', (frame, to) => (to.session === ada.kept.session ? [] : [frame]));
  void ada.chats.sending.send(ben.id, 'four');
  await people.until('Ben hears', () => ben.news.includes('four'));
  ada.cut();
  people.lies.holdBack('dm-history');
  ada.connect();
  await people.clock.advance(30);
  act(ada, ben.id, ben.chats.state.byPeer.get(ada.id)!.messages.at(-1)!.id);
  await people.clock.advance(1000);
  people.lies.behave();
  people.lies.release();
  await people.until('it is found', () => ada.chats.state.pending.length === 0);
  expect(ada.wire.filter(({ type }) => type === 'secret-dm-send')).toHaveLength(1);
});

test('a server that promises older messages, and has none, is not asked on and on for a lost one', async () => {
  pageSizesIn(people.world).messages = 1;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  ada.cutAt('secret-dm-send');
  void ada.chats.sending.send(ben.id, 'one');
  await people.until('it is lost', () => ada.chats.state.pending[0]?.sent);
  for (const text of ['two', 'three']) void ben.chats.sending.send(ada.id, text);
  await people.until('later ones are stored', () => ben.reads(ada.id).length === 2);
  people.lies.lie('dm-history', (frame) => [
    frame.before === undefined ? frame : { ...frame, messages: [], hasMore: true },
  ]);
  ada.connect();
  await people.until('it is sent after all', () => ben.news.length === 1);
  expect(ada.wire.filter(({ type }) => type === 'dm-history-req').length).toBeLessThan(5);
});

test('what the server refuses as outdated is sealed again, and left to the person after a few tries', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const { sending, threads } = ada.chats;
  const refuse = (times: number): void =>
    people.hub.mischief.answer('secret-dm-send', ({ toUserId, clientNonce }) => {
      if (times > 1) refuse(times - 1);
      return { type: 'dm-rejected', toUserId, clientNonce, reason: 'secret-stale' };
    });
  const told: string[] = [];
  ada.hosts.onSendFailed = (reason) => void told.push(reason);
  threads.open(ben.id);
  await people.until('Ben’s devices are known', () => ada.chats.sendBlock(ben.id) === null);
  refuse(1);
  ada.cutAt('secret-roster-req');
  await people.outcome(sending.send(ben.id, 'one'));
  await people.clock.advance(1000);
  ada.connect();
  await people.until('it goes out after all', () => ben.news.includes('one'));

  refuse(8);
  for (const text of ['two', 'three']) void sending.send(ben.id, text);
  const failed = () => ada.chats.state.pending.filter(({ reason }) => reason === 'secret-stale');
  await people.until('neither waits for ever', () => failed().length === 2);
  expect(told).toEqual([]);
  for (const { clientNonce } of failed()) sending.retry(clientNonce);
  await people.until('they can be sent again', () => ben.news.length === 3);

  refuse(4);
  await people.outcome(sending.setAllowForwardOut(ben.id, true));
  await people.until('the switch goes back', () => ada.chats.consent.own(ben.id) === false);
  expect(ada.chats.state.pending).toEqual([]);
});

test('a message that is refused as outdated waits while the friend’s newest devices can’t be looked up', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'one');
  await people.until('Ben hears', () => ben.news.length === 1);
  const tablet = await people.letIn(ben);
  const refused = { type: 'secret-roster-refused', userId: ben.id, reason: 'rate-limited' };
  people.lies.lie('secret-roster', (frame) => [frame.userId === ben.id ? refused : frame]);
  void ada.chats.sending.send(ben.id, 'two');
  await people.clock.advance(300_000);
  people.lies.behave();
  await people.until('both devices hear', () => [ben, tablet].every(({ news }) => news.includes('two')));
});

test('a rate limit does not count against a friend who is known', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'one');
  await people.until('Ben hears', () => ben.news.length === 1);
  people.lies.lie('secret-roster', ({ userId }) => [
    { type: 'secret-roster-refused', userId, reason: 'rate-limited' },
  ]);
  expect(await people.outcome(ada.identity.contacts.fetch(ben.id))).toBe(false);
  expect(ada.identity.state.contacts.get(ben.id)).toMatchObject({ state: 'refused' });
  expect(await people.outcome(ada.chats.sending.send(ben.id, 'two'))).toBeNull();
  await people.until('Ben hears again', () => ben.news.length === 2);
});

test('the phone learns what was written while it was offline, and that it was deleted', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const told: string[] = [];
  ben.hosts.onMissed = () => void told.push('missed');
  ben.hosts.onReadElsewhere = () => void told.push('nothing unread');
  const isSent = (text: string) => () =>
    ada.chats.state.pending.length === 0 && ada.reads(ben.id).includes(text);
  void ada.chats.sending.send(ben.id, 'one');
  await people.until('Ben hears', () => ben.news.length === 1);
  ben.cut();
  void ada.chats.sending.send(ben.id, 'two');
  await people.until('it is sent', isSent('two'));
  expect(told).toEqual([]);
  ben.connect();
  await people.until('Ben is told', () => told.length > 0);
  ben.chats.threads.open(ada.id);
  await people.until('Ben reads it', () => ben.reads(ada.id).includes('two'));
  for (const { id } of ada.chats.state.byPeer.get(ben.id)!.messages) ada.chats.remove(id);
  await people.until('both are gone', () => told.length > 1);
  expect(told).toEqual(['missed', 'nothing unread']);
});

test('a first message that is written offline goes out with the next connection', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  ada.cut();
  void ada.chats.sending.send(ben.id, 'hello');
  await people.clock.advance(30_000);
  expect(ada.chats.state.pending).toMatchObject([{ state: 'waiting' }]);
  ada.connect();
  await people.until('Ben hears', () => ben.news.length === 1);
});

test('a message goes out though the server refuses for a moment to take the phone for one of the account’s', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  ada.cut();
  people.hub.mischief.answer('secret-device-claim', () => ({
    type: 'secret-claimed',
    refused: 'rate-limited',
  }));
  ada.connect();
  void ada.chats.sending.send(ben.id, 'hello');
  await people.until('Ben hears', () => ben.news.length === 1);
});

test('whoever opens a secret chat before the phone is let in can go on in it right afterwards', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ben.chats.sending.send(ada.id, 'one');
  await people.until('Ada hears', () => ada.news.length === 1);
  const tablet = people.phone(ada.account);
  tablet.chats.threads.open(ben.id);
  await people.until('it is signed in', () => tablet.identity.state.ownSettled);
  tablet.chats.threads.open(ben.id);
  await people.clock.advance(5000);
  expect(tablet.identity.state.vaultError).toBeNull();
  await people.outcome(tablet.identity.joining.join());
  tablet.cut();
  tablet.connect();
  await people.until('it is back', () => tablet.identity.state.ownSettled);
  tablet.chats.threads.open(ben.id);
  await people.clock.advance(5000);
  expect(tablet.reads(ben.id)).toEqual(['[no-key]']);
  const asked = tablet.wire.length;
  await people.clock.advance(300_000);
  expect(tablet.wire).toHaveLength(asked);

  tablet.chats.threads.open(ben.id);
  await people.outcome(tablet.identity.joining.join());
  const { run } = tablet.identity.state;
  const code = (run?.role === 'newcomer' && run.code) || '';
  void ada.identity.approving.approve({ kind: 'code', code });
  await people.until('it is let in', () => people.isReady(tablet));
  await people.clock.advance(5000);
  expect(tablet.reads(ben.id)).toEqual(['one']);
  expect(tablet.chats.sendBlock(ben.id)).toBeNull();
});

test('"Seen" goes once the friend no longer tells how far they have read', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'hello');
  await people.until('Ben hears', () => ben.news.length === 1);
  ben.chats.threads.markRead(ada.id, people.clock.now());
  const readUpTo = () => ada.chats.state.byPeer.get(ben.id)!.readUpTo;
  await people.until('Ada sees it', readUpTo);
  ben.account.profile = { readReceipts: false };
  await readBack(ada, ben.id);
  expect(readUpTo()).toBeNull();
});
