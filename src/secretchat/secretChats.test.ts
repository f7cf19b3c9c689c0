import { beforeEach, expect, test } from 'vitest';
import { secretThreadsIn } from '../../practice-server/secret/secretRecords';
import { DAY_MS } from '../vocabulary/dates/calendar';
import { createPeople, type People, type Phone } from './doubles/people';
import { certifiedView } from './sync/syncState';

let people: People;
beforeEach(() => {
  people = createPeople();
});

/** Everybody reads the same, and nothing is left to send. */
const allRead = (texts: readonly string[], ...readers: readonly (readonly [Phone, string])[]) =>
  people.until(`they read ${texts.join(', ')}`, () =>
    readers.every(
      ([phone, peerId]) =>
        phone.reads(peerId).join('|') === texts.join('|') && phone.chats.state.pending.length === 0,
    ),
  );

test('two people write, correct, react, reply and take back, and the server can read none of it', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const both = [
    [ada, ben.id],
    [ben, ada.id],
  ] as const;
  void ada.chats.send(ben.id, 'the code is 4711');
  await allRead(['the code is 4711'], ...both);
  expect(ben.news).toEqual(['the code is 4711']);
  expect(ben.chats.state.threads).toMatchObject([{ id: ada.id, unread: 1 }]);

  const [row] = ben.chats.state.byPeer.get(ada.id)!.messages;
  const { uuid } = row!.secretRow;
  void ben.chats.send(ada.id, 'which door?', { replyTo: { fromUserId: ada.id, uuid: uuid! } });
  await allRead(['the code is 4711', 'which door?'], ...both);
  expect(ada.chats.state.byPeer.get(ben.id)!.messages[1]!.secretRow).toMatchObject({ replyTo: { uuid } });

  expect(await ada.chats.edit(ben.id, row!.id, 'the code is 4712')).toBeNull();
  ben.chats.react(row!.id, '👍', true);
  ben.chats.markRead(ada.id, row!.ts);
  await allRead(['the code is 4712', 'which door?'], ...both);
  await people.until('Ada sees it', () => ada.chats.state.byPeer.get(ben.id)!.readUpTo === row!.ts);
  expect(ada.chats.state.byPeer.get(ben.id)!.messages[0]!.reactions).toEqual([
    { emoji: '👍', userId: ben.id },
  ]);
  ada.chats.remove(row!.id);
  await allRead(['which door?'], ...both);

  const heldByServer = JSON.stringify([[...secretThreadsIn(people.world).values()], ada.wire, ben.wire]);
  for (const text of ['4711', '4712', 'door']) expect(heldByServer).not.toContain(text);
});

test('what is written without a line, or as the app ends, arrives once', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.send(ben.id, 'one');
  await allRead(['one'], [ada, ben.id], [ben, ada.id]);
  ada.cut();
  void ada.chats.send(ben.id, 'two');
  await people.clock.advance(20 * 60_000);
  ada.connect();
  await allRead(['one', 'two'], [ben, ada.id]);

  // Written, but the echo never comes.
  people.lies.holdBack('dm');
  void ada.chats.send(ben.id, 'three');
  await people.until('it is on its way', () => ada.chats.state.pending[0]?.sent);
  await people.clock.advance(1000);
  people.lies.behave();
  ada.cut();
  void ada.chats.send(ben.id, 'four');
  await people.clock.advance(1000);
  ada.end();
  const again = people.phone(ada.account, ada.kept);
  await people.until(
    'it is all sent',
    () => again.identity.state.ownSettled && !again.chats.state.pending.length,
  );
  ben.chats.open(ada.id);
  again.chats.open(ben.id);
  await allRead(['one', 'two', 'three', 'four'], [ben, ada.id], [again, ben.id]);
});

/** Another phone of the same person, let in by the code that it shows. */
async function letIn(first: Phone): Promise<Phone> {
  const second = people.phone(first.account);
  await people.until('it is signed in', () => second.identity.state.ownSettled);
  await people.outcome(second.identity.join());
  const { run } = second.identity.state;
  await people.outcome(
    first.identity.approve({ kind: 'code', code: run?.role === 'newcomer' ? run.code! : '' }),
  );
  await people.until(
    'it is let in',
    () => people.isReady(second) && first.identity.state.run?.phase === 'done',
  );
  return second;
}

test('a second phone reads what it may, and nothing any more once it is removed', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.send(ben.id, 'before');
  await allRead(['before'], [ben, ada.id]);
  const tablet = await letIn(ada);
  tablet.chats.open(ben.id);
  await allRead(['before'], [tablet, ben.id]);
  void ben.chats.send(ada.id, 'with both');
  await allRead(['before', 'with both'], [tablet, ben.id], [ada, ben.id], [ben, ada.id]);

  const { vault } = tablet.identity.state;
  const sdId = vault?.kind === 'certified' ? vault.sdId : '';
  expect(await people.outcome(ada.identity.removeDevice(sdId))).toBe('ok');
  void ben.chats.send(ada.id, 'after');
  await allRead(['before', 'with both', 'after'], [ada, ben.id], [ben, ada.id]);
  tablet.chats.open(ben.id);
  await people.clock.advance(5000);
  expect(tablet.reads(ben.id)).not.toContain('after');
});

test('a recovery key brings everything back on an empty phone', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.send(ben.id, 'keep this');
  void ben.chats.send(ada.id, 'I will');
  await people.until('both wrote', () => ada.reads(ben.id).length === 2);
  const key = await people.outcome(ada.identity.recoveryShow());
  expect(await people.outcome(ada.identity.recoverySave())).toBe('saved');
  ada.end();

  const empty = people.phone(ada.account);
  await people.until('it is signed in', () => empty.identity.state.ownSettled);
  const restored = await people.outcome(empty.identity.restore({ code: key!.code }));
  expect(restored).toEqual({ kind: 'ok', stale: false });
  empty.chats.open(ben.id);
  await people.until(
    'it reads',
    () => empty.reads(ben.id).includes('keep this') && empty.reads(ben.id).includes('I will'),
  );
  void ben.chats.send(ada.id, 'welcome back');
  await people.until('it goes on', () => empty.news.includes('welcome back'));
});

test('a thief’s request to start fresh is told of and stopped', async () => {
  const ada = await people.settled('Ada');
  const aikPub = () => certifiedView(ada.identity.state.vault)?.aikPub;
  const before = aikPub();
  const thief = people.phone(ada.account);
  await people.until('it is signed in', () => thief.identity.state.ownSettled);
  const asked = await people.outcome(thief.identity.startFresh());
  expect(asked).toMatchObject({ ok: true, landsAt: expect.any(Number) });
  const told = () =>
    ada.identity.state.notices.map(({ notice }) => notice).find(({ kind }) => kind === 'reset-requested') as
      | { resetId: string; landsAt: number }
      | undefined;
  await people.until('Ada is told', told);
  const { resetId, landsAt } = told()!;
  expect(await people.outcome(ada.identity.veto(resetId, landsAt))).toBe(true);
  await people.clock.advance(4 * DAY_MS);
  expect(aikPub()).toBe(before);
});
