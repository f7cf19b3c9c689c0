import { beforeEach, expect, test, vi } from 'vitest';
import { openSession } from '../../practice-server/people/sessions';
import { landDueResets } from '../../practice-server/secret/resets';
import { pageSizesIn, secretsOf, secretThreadsIn } from '../../practice-server/secret/secretRecords';
import { b64u, fromB64 } from '../e2e/bytes';
import { aikPubOf, generateAik } from '../e2e/keys';
import { newMessageUuid } from '../e2e/message/header';
import { signMessage } from '../e2e/message/messageKeys';
import { sealMessage } from '../e2e/message/sealMessage';
import { rostersKnown } from '../e2e/roster/pin';
import type { Frame } from '../vocabulary/chat/outbox';
import { dmFailureRetryable } from '../vocabulary/chat/sendFailures';
import { DAY_MS } from '../vocabulary/dates/calendar';
import { changeStored, createPeople, type People, type Phone } from './doubles/people';
import type { SecretDmRow, SecretPendingSend } from './messages/messageState';
import { type ApproverRun, certifiedView, type NewcomerRun } from './sync/syncState';
import { accountKey } from './vault/storeKeys';

let people: People;
beforeEach(() => {
  people = createPeople();
});

/** Waits until all readers see these texts and nothing is left to send. */
const allRead = (texts: readonly string[], ...readers: readonly (readonly [Phone, string])[]) =>
  people.until(`they read ${texts.join(', ')}`, () =>
    readers.every(
      ([phone, peerId]) =>
        phone.reads(peerId).join('|') === texts.join('|') && phone.chats.state.pending.length === 0,
    ),
  );

/** The person has lost their only device and starts fresh on an empty phone, which takes effect days later. */
async function startOver(lost: Phone): Promise<Phone> {
  lost.end();
  const fresh = people.phone(lost.account);
  await people.until('it is signed in', () => fresh.identity.state.ownSettled);
  await people.outcome(fresh.identity.ownDevices.startFresh());
  await people.clock.advance(4 * DAY_MS);
  landDueResets(people.hub, people.clock.now());
  fresh.cut();
  fresh.connect();
  await people.until('it has started fresh', () => people.isReady(fresh));
  return fresh;
}

/** The person saves a recovery key, loses their only device and restores their chats on an empty phone. */
async function startFromKey(lost: Phone): Promise<Phone> {
  const key = await people.outcome(lost.identity.recovery.show());
  expect(await people.outcome(lost.identity.recovery.save())).toBe('saved');
  lost.end();
  const empty = people.phone(lost.account);
  await people.until('it is signed in', () => empty.identity.state.ownSettled);
  const restored = await people.outcome(empty.identity.restore({ code: key!.code }));
  expect(restored).toEqual({ kind: 'ok', stale: false });
  return empty;
}

/** The person lets another phone in and reports it as stolen, which changes their keys. */
async function loseAnother(owner: Phone): Promise<void> {
  const { sdId } = certifiedView((await people.letIn(owner)).identity.state.vault)!;
  expect(await people.outcome(owner.identity.ownDevices.lostOrStolen([sdId]))).toBe('ok');
}

test('two people write, correct, react, reply and take back, and the server can read none of it', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const both = [
    [ada, ben.id],
    [ben, ada.id],
  ] as const;
  void ada.chats.sending.send(ben.id, 'the code is 4711');
  await allRead(['the code is 4711'], ...both);
  expect(ben.news).toEqual(['the code is 4711']);
  expect(ben.chats.state.threads).toMatchObject([{ id: ada.id, unread: 1 }]);

  const [row] = ben.chats.state.byPeer.get(ada.id)!.messages;
  const { uuid } = row!.secretRow;
  void ben.chats.sending.send(ada.id, 'which door?', { replyTo: { fromUserId: ada.id, uuid: uuid! } });
  await allRead(['the code is 4711', 'which door?'], ...both);
  expect(ada.chats.state.byPeer.get(ben.id)!.messages[1]!.secretRow).toMatchObject({ replyTo: { uuid } });

  expect(await ada.chats.editing.edit(ben.id, row!.id, 'the code is 4712')).toBeNull();
  ben.chats.react(row!.id, '👍', true);
  ben.chats.threads.markRead(ada.id, row!.ts);
  await allRead(['the code is 4712', 'which door?'], ...both);
  await people.until('Ada sees it', () => ada.chats.state.byPeer.get(ben.id)!.readUpTo === row!.ts);
  expect(ada.chats.state.byPeer.get(ben.id)!.messages[0]!.reactions).toEqual([
    { emoji: '👍', userId: ben.id },
  ]);
  ada.chats.remove(row!.id);
  await allRead(['which door?'], ...both);

  const heldByServer = JSON.stringify([[...secretThreadsIn(people.world).values()], ada.wire, ben.wire]);
  // Everything that a server could store or log. It is searched decoded as well, since an encoding alone hides nothing.
  const decoded = heldByServer.match(/[\w-]{8,}/g)!.map((text) => Buffer.from(text, 'base64url').toString());
  for (const text of ['the code is', 'which door']) {
    expect(heldByServer).not.toContain(text);
    expect(decoded.filter((held) => held.includes(text))).toEqual([]);
  }
});

test('messages written offline, or as the app ends, arrive once', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'one');
  await allRead(['one'], [ada, ben.id], [ben, ada.id]);
  ada.cut();
  void ada.chats.sending.send(ben.id, 'two');
  await people.clock.advance(20 * 60_000);
  ada.connect();
  await allRead(['one', 'two'], [ben, ada.id]);

  // The message is sent, but the server's echo never comes.
  people.lies.holdBack('dm');
  void ada.chats.sending.send(ben.id, 'three');
  await people.until('it is on its way', () => ada.chats.state.pending[0]?.sent);
  await people.clock.advance(1000);
  people.lies.behave();
  ada.cut();
  void ada.chats.sending.send(ben.id, 'four');
  await people.clock.advance(1000);
  ada.end();
  const again = people.phone(ada.account, ada.kept);
  await people.until(
    'it is all sent',
    () => again.identity.state.ownSettled && !again.chats.state.pending.length,
  );
  ben.chats.threads.open(ada.id);
  again.chats.threads.open(ben.id);
  await allRead(['one', 'two', 'three', 'four'], [ben, ada.id], [again, ben.id]);
});

test.each([
  ['', false],
  [', also if another phone has answered', true],
])('what was read without a connection stays read, and the friend hears of it%s', async (_, isAnswered) => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const tablet = await people.letIn(ben);
  void ada.chats.sending.send(ben.id, 'hello');
  await allRead(['hello'], [ada, ben.id], [ben, ada.id]);
  const { ts } = ben.chats.state.byPeer.get(ada.id)!.messages[0]!;
  if (isAnswered) {
    void tablet.chats.sending.send(ada.id, 'hi');
    await allRead(['hello', 'hi'], [ben, ada.id]);
  }
  ben.cut();
  ben.chats.threads.markRead(ada.id, people.clock.now());
  ben.connect();
  await people.clock.advance(1000);
  expect(ben.chats.state.threads).toMatchObject([{ unread: 0 }]);
  expect(ada.chats.state.byPeer.get(ben.id)!.readUpTo).toBe(ts);
});

test('a message that breaks the connection each time is left to the person', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const told: string[] = [];
  ada.hosts.onSendFailed = (reason) => void told.push(reason);
  ada.cut();
  void ada.chats.sending.send(ben.id, 'hello');
  for (let time = 0; time < 8; time++) {
    ada.cutAt('secret-dm-send');
    ada.connect();
    await people.clock.advance(61_000);
  }
  expect(ada.wire.filter(({ type }) => type === 'secret-dm-send')).toHaveLength(5);
  expect(ada.chats.state.pending).toMatchObject([{ state: 'failed', reason: 'timeout' }]);
  expect(told).toEqual(['timeout']);
  ada.cutAt('');
  ada.chats.sending.retry(ada.chats.state.pending[0]!.clientNonce);
  await allRead(['hello'], [ben, ada.id]);
});

test('what is written while the friend’s devices are still being looked up arrives', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  people.lies.holdBack('secret-roster');
  ada.chats.threads.open(ben.id);
  await people.until('she asks', () => ada.wire.some(({ userId }) => userId === ben.id));
  void ada.chats.sending.send(ben.id, 'hello');
  await people.clock.advance(1000);
  people.lies.behave();
  people.lies.release();
  await allRead(['hello'], [ben, ada.id], [ada, ben.id]);
});

test('friends can write although the server sends null for parts of a roster page that are empty', async () => {
  const none = { links: null, current: null, chainAikPub: null, link: null, inbound: null };
  people.lies.lie('secret-roster', (frame) => [{ ...none, ...frame }]);
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'hello');
  await allRead(['hello'], [ben, ada.id]);
});

test('a message is sealed again when its friend’s devices change meanwhile', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'one');
  await allRead(['one'], [ben, ada.id]);
  const sign = ada.vault.signMessage;
  vi.spyOn(ada.vault, 'signMessage').mockImplementationOnce(async (...message) => {
    await people.letIn(ben);
    await people.outcome(ada.identity.contacts.fetch(ben.id, { anew: true }));
    return sign(...message);
  });
  await people.outcome(ada.chats.sending.send(ben.id, 'two'));
  await allRead(['one', 'two'], [ben, ada.id]);
});

test('a second phone reads what it may, and nothing any more once it is removed', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'before');
  await allRead(['before'], [ben, ada.id]);
  const tablet = await people.letIn(ada);
  tablet.chats.threads.open(ben.id);
  await allRead(['before'], [tablet, ben.id]);
  void ben.chats.sending.send(ada.id, 'with both');
  await allRead(['before', 'with both'], [tablet, ben.id], [ada, ben.id], [ben, ada.id]);

  const { vault } = tablet.identity.state;
  const sdId = vault?.kind === 'certified' ? vault.sdId : '';
  expect(await people.outcome(ada.identity.ownDevices.remove(sdId))).toBe('ok');
  void ben.chats.sending.send(ada.id, 'after');
  await allRead(['before', 'with both', 'after'], [ada, ben.id], [ben, ada.id]);
  tablet.chats.threads.open(ben.id);
  await people.clock.advance(5000);
  expect(tablet.reads(ben.id)).not.toContain('after');
});

test.each(['remove', 'lostOrStolen'] as const)(
  'a friend’s messages get a warning as soon as the phone that sent them is removed: %s',
  async (way) => {
    const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
    const tablet = await people.letIn(ben);
    void tablet.chats.sending.send(ada.id, 'from the tablet');
    await allRead(['from the tablet'], [ada, ben.id]);
    void ben.chats.sending.send(ada.id, 'from the phone');
    await allRead(['from the tablet', 'from the phone'], [ada, ben.id]);
    const { sdId } = certifiedView(tablet.identity.state.vault)!;
    const { ownDevices } = ben.identity;
    const gone = way === 'remove' ? ownDevices.remove(sdId) : ownDevices.lostOrStolen([sdId]);
    expect(await people.outcome(gone)).toBe('ok');
    void ada.identity.contacts.fetch(ben.id);
    const warnings = () =>
      ada.chats.state.byPeer.get(ben.id)!.messages.map(({ secretRow }) => secretRow.warnings.join());
    await people.until('it bears the note', () => warnings().join('|') === 'removed-device|');
  },
);

test('a message written while this phone was being removed can be sent once it is let in again', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const tablet = await people.letIn(ada);
  tablet.chats.threads.open(ben.id);
  await people.until('it may write', () => tablet.chats.sendBlock(ben.id) === null);
  const { vault } = tablet.identity.state;
  for (const type of ['secret-roster-changed', 'secret-notice']) people.lies.holdBack(type);
  expect(await people.outcome(ada.identity.ownDevices.remove(certifiedView(vault)!.sdId))).toBe('ok');
  void tablet.chats.sending.send(ben.id, 'too late');
  await people.until('it is refused', () => tablet.chats.state.pending[0]?.state === 'failed');
  people.lies.behave();
  people.lies.release();
  await people.until('it knows', () => tablet.identity.state.vault?.kind === 'device');

  await people.letIn(ada, tablet);
  const [{ clientNonce, reason }] = tablet.chats.state.pending as [SecretPendingSend];
  expect(dmFailureRetryable(reason!)).toBe(true);
  tablet.chats.sending.retry(clientNonce);
  await allRead(['too late'], [ben, ada.id], [tablet, ben.id]);
});

test('what a phone has opened goes with the secret chats, at once', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ben.chats.sending.send(ada.id, 'for this phone only');
  await allRead(['for this phone only'], [ada, ben.id]);
  expect(await people.outcome(ada.identity.ownDevices.leave())).toBe('ok');
  await allRead(['[no-key]'], [ada, ben.id]);
});

test('a recovery key brings everything back on an empty phone', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'keep this');
  void ben.chats.sending.send(ada.id, 'I will');
  await people.until('both wrote', () => ada.reads(ben.id).length === 2);
  const empty = await startFromKey(ada);
  const restoredAt = people.clock.now();
  void empty.chats.sending.send(ben.id, 'I am back');
  await people.until('Ben hears of it', () => ben.news.includes('I am back'));
  expect(people.clock.now() - restoredAt).toBeLessThan(5000);
  empty.chats.threads.open(ben.id);
  await people.until(
    'it reads',
    () => empty.reads(ben.id).includes('keep this') && empty.reads(ben.id).includes('I will'),
  );
  void ben.chats.sending.send(ada.id, 'welcome back');
  await people.until('it goes on', () => empty.news.includes('welcome back'));
});

test.each([
  ['lost a phone', 10],
  ['lost a phone and told of it', 150],
  ['lost a phone and then started fresh', 10],
  ['lost a phone and then started fresh', 150],
])(
  'a restored phone reads what was written before a friend %s, without a warning, %i ms from the server',
  async (what, latencyMs) => {
    people = createPeople(latencyMs);
    const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
    const stolen = await people.letIn(ben);
    void ada.chats.sending.send(ben.id, 'keep this');
    await people.until('it is there', () => ben.reads(ada.id).length === 1);
    void ben.chats.sending.send(ada.id, 'I will');
    await people.until('both wrote', () => ada.reads(ben.id).length === 2);
    const { sdId } = certifiedView(stolen.identity.state.vault)!;
    expect(await people.outcome(ben.identity.ownDevices.lostOrStolen([sdId]))).toBe('ok');
    const [writer, reader] = what.includes('told') ? [ben, ada] : [ada, ben];
    void writer.chats.sending.send(reader.id, 'it is gone');
    await allRead(['keep this', 'I will', 'it is gone'], [ben, ada.id], [ada, ben.id]);
    if (what.includes('fresh')) await startOver(ben);

    const empty = await startFromKey(ada);
    empty.chats.threads.open(ben.id);
    await allRead(['keep this', 'I will', 'it is gone'], [empty, ben.id]);
    // Nothing vouches for a fresh start.
    const known = () => empty.identity.state.contacts.get(ben.id)?.state ?? 'loading';
    await people.until('Ben is known', () => known() !== 'loading');
    expect(known()).toBe(what.includes('fresh') ? 'changed' : 'ok');
    const rows = empty.chats.state.byPeer.get(ben.id)!.messages;
    expect(rows.flatMap(({ secretRow }) => secretRow.warnings)).not.toContain('audience');
  },
);

test('a restored phone warns of a friend who started fresh, even if its line stalls at once', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const cleo = await people.settled('Cleo');
  void ada.chats.sending.send(cleo.id, 'hello');
  await allRead(['hello'], [cleo, ada.id]);
  void ada.chats.sending.send(ben.id, 'keep this');
  await allRead(['keep this'], [ben, ada.id], [ada, ben.id]);
  await startOver(ben);
  const empty = await startFromKey(ada);
  people.lies.holdBack('dm-history');
  await people.clock.advance(20_000);
  people.lies.behave();
  people.lies.release();
  empty.chats.threads.open(ben.id);
  await people.until('it knows Ben', () => empty.identity.state.contacts.get(ben.id)?.pin);
  expect(empty.chats.sendBlock(ben.id)).toBe('peer-changed');
});

test('a restored phone shows no warning at own messages to an identity that a friend had before', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'to the old phone');
  await allRead(['to the old phone'], [ben, ada.id], [ada, ben.id]);
  await startOver(ben);
  ada.chats.threads.open(ben.id);
  await people.until('Ada is told', () => ada.chats.sendBlock(ben.id) === 'peer-changed');
  await people.outcome(ada.identity.contacts.acceptChange(ben.id));
  await people.outcome(ada.chats.sending.send(ben.id, 'to the new phone'));
  await allRead(['to the old phone', 'to the new phone'], [ada, ben.id]);

  const empty = await startFromKey(ada);
  empty.chats.threads.open(ben.id);
  await people.until('Ben is known', () => empty.identity.state.contacts.get(ben.id)?.state === 'ok');
  empty.end();
  const again = people.phone(ada.account, empty.kept);
  await people.until('it is back', () => people.isReady(again));
  again.chats.threads.open(ben.id);
  await allRead(['to the old phone', 'to the new phone'], [again, ben.id]);
  const rows = again.chats.state.byPeer.get(ben.id)!.messages;
  expect(rows.flatMap(({ secretRow }) => secretRow.warnings)).not.toContain('audience');
});

test('a restore takes only those devices for lost that nobody has used since the key was saved', async () => {
  const ada = await people.settled('Ada');
  const old = await people.letIn(ada);
  const key = await people.outcome(ada.identity.recovery.show());
  expect(await people.outcome(ada.identity.recovery.save())).toBe('saved');
  old.end();
  const empty = people.phone(ada.account);
  await people.until('it is signed in', () => empty.identity.state.ownSettled);
  await people.outcome(empty.identity.restore({ code: key!.code }));
  const [question] = empty.asked.filter((request) => request.kind === 'restore');
  expect(question).toMatchObject({ others: [{}, {}], oldClaims: ['Ada’s phone'] });
});

test.each([
  '',
  ' because of a thief',
  ' because of a thief whose keys were never disowned',
  ' because of a server that was set back to a backup',
])(
  'after a fresh start%s, an approved phone and those that it lets in still read the old messages',
  async (why) => {
    const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
    const stolen = await people.letIn(ada);
    void ada.chats.sending.send(ben.id, 'from Ada');
    await allRead(['from Ada'], [ben, ada.id], [ada, ben.id]);
    void ben.chats.sending.send(ada.id, 'from Ben');
    const texts = ['from Ada', 'from Ben'];
    await allRead(texts, [ada, ben.id], [ben, ada.id]);
    if (why.includes('backup')) {
      secretsOf(ada.account).identities.at(-1)!.chain.pop();
      void ada.identity.own.sync();
      await people.until('it doubts the server', () => ada.identity.state.vault?.kind === 'device');
    }
    if (why.includes('thief')) {
      const { sdId } = certifiedView((await people.letIn(ada)).identity.state.vault)!;
      expect(await people.outcome(stolen.identity.ownDevices.lostOrStolen([sdId]))).toBe('ok');
      await people.until('Ada is asked', () => ada.identity.state.alerts.length > 0 && people.isReady(ada));
      void ada.chats.sending.send(ben.id, 'from Ada again');
      texts.push('from Ada again');
      await allRead(texts, [ben, ada.id]);
      if (!why.includes('never')) await people.outcome(ada.identity.alerts.answerKeysChanged(false));
      void stolen.chats.sending.send(ben.id, 'from the thief');
      await people.until('it is there', () => ben.reads(ada.id).includes('from the thief'));
    }
    expect(await people.outcome(ada.identity.ownDevices.startFresh())).toEqual({ ok: true });
    ada.end();
    const again = people.phone(ada.account, ada.kept);
    await people.until('it is back', () => people.isReady(again));
    await people.clock.advance(1000);
    const tablet = await people.letIn(again);
    for (const phone of [again, tablet]) phone.chats.threads.open(ben.id);
    if (why.includes('thief')) texts.push('[forgotten]');
    await allRead(texts, [again, ben.id], [tablet, ben.id]);
  },
);

test.each([
  'once it is let in',
  'though a first attempt to let it in came to nothing',
  'though the server was set back to a backup before',
])(
  'a phone that was away while another one started fresh reads its older messages again %s',
  async (when) => {
    const isStuck = when.includes('nothing');
    const isSetBack = when.includes('backup');
    const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
    void ada.chats.sending.send(ben.id, 'hers');
    await allRead(['hers'], [ben, ada.id]);
    void ben.chats.sending.send(ada.id, 'his');
    await allRead(['hers', 'his'], [ada, ben.id]);
    // The loaner never hears of the identities under which these were written.
    for (const { identity } of isSetBack ? [] : isStuck ? [ada] : [ada, ben]) {
      expect(await people.outcome(identity.ownDevices.startFresh())).toEqual({ ok: true });
    }
    await people.outcome(ada.identity.contacts.fetch(ben.id, { anew: true }));
    await people.until('she is ready again', () => people.isReady(ada));
    if (isSetBack) {
      ada.cut();
      secretsOf(ada.account).identities.at(-1)!.chain.pop();
      ada.connect();
      await people.until('she distrusts it', () => ada.identity.state.vault?.kind === 'device');
    }
    ada.end();
    let loaner = people.phone(ada.account);
    await people.until('it is signed in', () => loaner.identity.state.ownSettled);
    expect(await people.outcome(loaner.identity.ownDevices.startFresh())).toHaveProperty('landsAt');
    await people.clock.advance(4 * DAY_MS);
    landDueResets(people.hub, people.clock.now());
    await people.until('it has started fresh', () => people.isReady(loaner));
    // It may be a thief's, and claim the old hidden keys in order to be given them.
    loaner.end();
    await changeStored(ada, ({ ownPin: { heldRosters } }) =>
      changeStored(loaner, ({ ownPin }) => Object.assign(ownPin, { heldRosters })),
    );
    loaner = people.phone(loaner.account, loaner.kept);
    await people.until('it is ready again', () => people.isReady(loaner));
    const back = people.phone(ada.account, ada.kept);
    if (isStuck) {
      // It gets the keys, but is never listed.
      loaner.cutAt('secret-roster-publish');
      await people.approve(loaner, back);
      await people.until('it waits for that', () => back.identity.state.run?.phase === 'listing');
      await people.clock.advance(11 * 60_000);
      for (const phone of [back, loaner]) {
        phone.cut();
        phone.connect();
      }
      await people.clock.advance(5000);
    }
    await people.letIn(loaner, back);
    back.chats.threads.open(ben.id);
    await allRead(['hers', 'his'], [back, ben.id]);
    const { messages } = back.chats.state.byPeer.get(ben.id)!;
    expect(messages.flatMap(({ secretRow }) => secretRow.warnings)).not.toContain('audience');
    await people.clock.advance(60_000);
    expect([...secretsOf(ada.account).bundles.keys()]).toEqual([]);
    expect(back.wire.map(({ type }) => type)).not.toContain('secret-hk-backfill');
  },
);

test.each(['has put its keys aside', 'has stopped trusting the server'])(
  'a thief who starts fresh and lets in a phone that %s reads nothing from before, and names no friend',
  async (why) => {
    const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
    const stranger = await people.settled('Cid');
    void ada.chats.sending.send(ben.id, 'before');
    await allRead(['before'], [ben, ada.id], [ada, ben.id]);
    await people.outcome(ada.identity.contacts.setVerified(ben.id, true));
    const thieves = [people.phone(ada.account), people.phone(ben.account)] as const;
    for (const { identity } of thieves) {
      await people.until('the thief is signed in', () => identity.state.ownSettled);
      expect(await people.outcome(identity.ownDevices.startFresh())).toHaveProperty('landsAt');
    }
    people.clock.setNow(people.clock.now() + 2.9 * DAY_MS);
    ada.cut();
    void ada.chats.sending.send(ben.id, 'waits');
    const [{ id }] = ada.chats.state.byPeer.get(ben.id)!.messages as [SecretDmRow];
    await people.outcome(ada.chats.editing.edit(ben.id, id, 'corrected'));
    if (why.includes('server')) {
      secretsOf(ada.account).identities.at(-1)!.chain.pop();
      ada.connect();
      await people.until('it doubts the server', () => ada.identity.state.vault?.kind === 'device');
      ada.cut();
    }
    people.clock.setNow(people.clock.now() + DAY_MS / 4);
    landDueResets(people.hub, people.clock.now());
    await people.until('both have started fresh', () => thieves.every(people.isReady));
    thieves[0].end();
    // The thief claims the old hidden keys, in order to be given them.
    await changeStored(ada, (before) => {
      const heldRosters = rostersKnown(before.ownPin);
      return changeStored(thieves[0], ({ ownPin }) => Object.assign(ownPin, { heldRosters }));
    });
    const thief = people.phone(ada.account, thieves[0].kept);
    await people.until('the thief is back', () => people.isReady(thief));
    thief.chats.threads.open(ben.id);
    await people.until('the thief knows the other one', () => thief.chats.sendBlock(ben.id) === null);
    await people.outcome(thief.identity.contacts.fetch(stranger.id));
    for (const { id } of [ben, stranger]) await people.outcome(thief.identity.contacts.setVerified(id, true));

    ada.connect();
    await people.clock.advance(5000);
    await people.letIn(thief, ada);
    ada.chats.threads.open(ben.id);
    await people.until('Ada is told', () => ada.chats.sendBlock(ben.id) === 'peer-changed');
    await people.outcome(ada.identity.contacts.acceptChange(ben.id));
    await people.outcome(ada.identity.contacts.fetch(stranger.id));
    expect(ada.identity.state.contacts.get(stranger.id)?.pin?.verified).toBe(false);
    await people.clock.advance(3 * 60_000);
    expect(thief.reads(ben.id).filter((text) => !text.startsWith('['))).toEqual([]);
    expect(ada.identity.state.alerts).toMatchObject([{ kind: 'keys-changed' }]);
  },
);

test('a thief’s request to start fresh is told of and stopped', async () => {
  const ada = await people.settled('Ada');
  const tablet = await people.letIn(ada);
  const aikPub = () => certifiedView(ada.identity.state.vault)?.aikPub;
  const before = aikPub();
  const thief = people.phone(ada.account);
  await people.until('it is signed in', () => thief.identity.state.ownSettled);
  const asked = await people.outcome(thief.identity.ownDevices.startFresh());
  expect(asked).toMatchObject({ ok: true, landsAt: expect.any(Number) });
  const told = () =>
    ada.identity.state.notices.map(({ notice }) => notice).find(({ kind }) => kind === 'reset-requested') as
      | { resetId: string; landsAt: number }
      | undefined;
  await people.until('Ada is told', told);
  const isOwn = ({ identity }: Phone) => identity.state.notices.map(({ mine }) => mine);
  await people.until('the thief knows who it was', () => isOwn(thief).includes(true));
  expect(isOwn(ada)).not.toContain(true);
  const { resetId, landsAt } = told()!;
  // Both of Ada's phones ask her. The slower answer finds nothing left to stop.
  const answers = [ada, tablet].map(({ identity }) => identity.veto(resetId, landsAt));
  expect(await people.outcome(Promise.all(answers))).toEqual([true, true]);
  await people.clock.advance(4 * DAY_MS);
  expect(aikPub()).toBe(before);
});

test.each(['came too late', 'got lost'])(
  'a thief’s request to start fresh doesn’t pass for the person’s own, which %s',
  async (fate) => {
    const lost = await people.settled('Ada');
    lost.end();
    const [thief, fresh] = [people.phone(lost.account), people.phone(lost.account)] as const;
    for (const { identity } of [thief, fresh]) {
      await people.until('it is signed in', () => identity.state.ownSettled);
    }
    const asks = async ({ identity }: Phone) => people.outcome(identity.ownDevices.startFresh());
    if (fate.includes('lost')) {
      fresh.cutAt('secret-identity-reset');
      const asked = asks(fresh);
      await people.clock.advance(1000);
      fresh.connect();
      expect(await asked).toMatchObject({ ok: false, refused: 'unanswered' });
      await people.clock.advance(1000);
    }
    expect(await asks(thief)).toHaveProperty('landsAt');
    if (fate.includes('late')) expect(await asks(fresh)).toMatchObject({ refused: 'pending' });
    fresh.identity.identity.requestStatus();
    await people.clock.advance(1000);
    expect(fresh.identity.state.status).toMatchObject({ pendingReset: { mine: false } });
  },
);

test.each([
  'an old phone was found and has let the new one in',
  'an old phone was found and has let the new one in, though its app ended before it heard what still waits',
  'an old phone was found and has let the new one in, which had signed out and in again',
  'an old phone was found and has let the new one in, which goes offline at once',
  'the recovery key was found',
  'the recovery key was found, on a phone that goes offline at once',
])('a fresh start that waits is stopped once %s', async (how) => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'keep this');
  await allRead(['keep this'], [ben, ada.id]);
  const key = await people.outcome(ada.identity.recovery.show());
  expect(await people.outcome(ada.identity.recovery.save())).toBe('saved');
  let fresh = people.phone(ada.account);
  await people.until('it is signed in', () => fresh.identity.state.ownSettled);
  expect(await people.outcome(fresh.identity.ownDevices.startFresh())).toHaveProperty('landsAt');
  if (how.includes('signed out')) {
    fresh.end();
    fresh = people.phone(ada.account, { ...fresh.kept, session: openSession(people.world, ada.id) });
  }
  if (how.includes('ended') || how.includes('offline')) people.lies.holdBack('secret-status');
  if (how.includes('key')) await people.outcome(fresh.identity.restore({ code: key!.code }));
  else await people.letIn(ada, fresh);
  if (how.includes('offline')) {
    fresh.cut();
    people.lies.behave();
  }
  if (how.includes('ended')) {
    fresh.end();
    people.lies.behave();
    fresh = people.phone(ada.account, fresh.kept);
  }
  await people.clock.advance(4 * DAY_MS);
  landDueResets(people.hub, people.clock.now());
  if (how.includes('offline')) fresh.connect();
  fresh.chats.threads.open(ben.id);
  void ben.chats.sending.send(ada.id, 'still there?');
  await allRead(['keep this', 'still there?'], [fresh, ben.id]);
});

test.each([
  'the stolen phone stops it',
  'the stolen phone stops it while this one’s app is closed',
  'the stolen phone stops it while this one is signed out',
  'another phone lets this one in',
])(
  'who asked for a fresh start to shut out a stolen phone hears that it won’t happen once %s',
  async (how) => {
    const stolen = await people.settled('Ada');
    const tablet = await people.letIn(stolen);
    let fresh = people.phone(stolen.account);
    await people.until('it is signed in', () => fresh.identity.state.ownSettled);
    expect(await people.outcome(fresh.identity.ownDevices.startFresh())).toHaveProperty('landsAt');
    await people.until('it waits', () => fresh.identity.state.status?.pendingReset);
    expect(fresh.identity.state.resetStopped).toBe(false);
    const { resetId, landsAt } = fresh.identity.state.status!.pendingReset!;
    if (how.includes('while')) fresh.end();
    if (how.includes('lets')) await people.letIn(tablet, fresh);
    else expect(await people.outcome(stolen.identity.veto(resetId, landsAt))).toBe(true);
    const session = how.includes('signed out') ? openSession(people.world, stolen.id) : fresh.kept.session;
    if (how.includes('while')) fresh = people.phone(stolen.account, { ...fresh.kept, session });
    await people.until('she is told', () => fresh.identity.state.resetStopped);
    fresh.identity.freshStart.dismissStopped();
    fresh.cut();
    fresh.connect();
    await people.clock.advance(5000);
    expect(fresh.identity.state).toMatchObject({ ownSettled: true, resetStopped: false });
  },
);

test('keys that the person disowned vouch for a fresh start, which would otherwise wait for days, in which a thief could stop it', async () => {
  const before = await people.settled('Ada');
  const thief = await people.letIn(before);
  const { aikPub } = certifiedView(before.identity.state.vault)!;
  await people.outcome(before.identity.alerts.answerKeysChanged(false));
  before.end();
  const refuseClaim = (): Frame => {
    people.hub.mischief.answer('secret-device-claim', refuseClaim);
    return { type: 'secret-claimed', refused: 'unknown' };
  };
  refuseClaim();
  const { identity } = people.phone(before.account, before.kept);
  await people.until('it is signed in', () => identity.state.ownSettled);
  expect(await people.outcome(identity.ownDevices.startFresh())).toEqual({ ok: true });
  const now = () => certifiedView(identity.state.vault)?.aikPub;
  await people.until('it has started fresh', () => now() && now() !== aikPub);
  await people.until('the thief is out', () => !certifiedView(thief.identity.state.vault));
  expect(identity.state.resetStopped).toBe(false);
});

test('a fresh start that the version before asked for under disowned keys goes on after the update', async () => {
  const before = await people.settled('Ada');
  const thief = await people.letIn(before);
  await people.outcome(before.identity.alerts.answerKeysChanged(false));
  // In that version, such keys didn't vouch.
  const { resetIdentity } = before.vault;
  Object.assign(before.vault, {
    resetIdentity: async (...args: Parameters<typeof resetIdentity>) => ({
      ...(await resetIdentity(...args)),
      link: undefined,
    }),
  });
  expect(await people.outcome(before.identity.ownDevices.startFresh())).toHaveProperty('landsAt');
  before.end();
  await changeStored(before, (record) => delete record.pendingRequest.link);
  const { identity } = people.phone(before.account, before.kept);
  await people.until('it is signed in', () => identity.state.ownSettled);
  await people.clock.advance(5000);
  const { resetId, landsAt } = secretsOf(before.account).pendingReset!;
  expect(await people.outcome(thief.identity.veto(resetId, landsAt))).toBe(true);
  expect(await people.outcome(identity.ownDevices.startFresh())).toEqual({ ok: true });
  await people.until('the thief is out', () => !certifiedView(thief.identity.state.vault));
});

test('right after signing up, secret chats are there without a question', async () => {
  const account = people.person('Ada');
  const ada = people.phone(account);
  ada.vault.noteSignUp(account.id);
  await people.until('it is set up', () => people.isReady(ada));
  expect(ada.asked).toEqual([]);
});

const pairOf = (phone: Phone): string => {
  const { run } = phone.identity.state;
  return (run?.role === 'approver' && run.pairQr) || '';
};

test('a list of devices that changes during a restore is no sign of a dishonest server', async () => {
  const ada = await people.settled('Ada');
  const { code } = (await people.outcome(ada.identity.recovery.show()))!;
  expect(await people.outcome(ada.identity.recovery.save())).toBe('saved');
  const tablet = certifiedView((await people.letIn(ada)).identity.state.vault)!;
  const { identity } = people.phone(ada.account);
  await people.until('it is signed in', () => identity.state.ownSettled);
  const restored = identity.restore({ code });
  await people.clock.advance(5);
  expect(await people.outcome(ada.identity.ownDevices.remove(tablet.sdId))).toBe('ok');
  expect(await people.outcome(restored)).toMatchObject({ kind: 'ok' });
  expect(JSON.stringify(identity.state.notices)).not.toContain('tampered');
});

test('a phone is let in by scanning a code or by a link, and a second one that took the code is found out', async () => {
  const ada = await people.settled('Ada');
  await people.until('its list is of version 2', () => certifiedView(ada.identity.state.vault)?.v2);
  const tablet = people.phone(ada.account);
  await people.until('it is signed in', () => tablet.identity.state.ownSettled);
  expect(await people.outcome(ada.identity.approving.approvePair())).toBe('ok');
  const withdrawn = pairOf(ada);
  ada.identity.cancelRun();
  await people.outcome(tablet.identity.joining.joinFromPair(withdrawn));
  await people.until('it hears of it', () => tablet.identity.state.run?.reason === 'aborted');
  expect(await people.outcome(ada.identity.approving.approvePair())).toBe('ok');
  expect(await people.outcome(tablet.identity.joining.joinFromPair(pairOf(ada)))).toBe('ok');
  await people.until(
    'it is let in',
    () => people.isReady(tablet) && ada.identity.state.run?.phase === 'done',
  );

  const third = people.phone(ada.account);
  await people.until('it is signed in', () => third.identity.state.ownSettled);
  const link = await people.outcome(ada.identity.approving.approveLink());
  await people.outcome(third.identity.joining.joinFromLink(link!));
  await people.outcome(ada.identity.approving.linkRedeemed(third.kept.session.id));
  await people.until('it is let in too', () => people.isReady(third));
  await people.until('the tablet asks about it', () => tablet.identity.state.added.length === 1);
  await people.outcome(tablet.identity.others.answerAdded(tablet.identity.state.added[0]!.sdId));
  expect(tablet.identity.state.added).toEqual([]);

  expect(await people.outcome(ada.identity.approving.approvePair())).toBe('ok');
  const [fourth, thief] = [people.phone(ada.account), people.phone(ada.account)];
  await people.until('both are signed in', () =>
    [fourth, thief].every(({ identity }) => identity.state.ownSettled),
  );
  ada.person.answer = () => new Promise(() => {});
  const code = pairOf(ada);
  await people.outcome(thief.identity.joining.joinFromPair(code));
  expect(await people.outcome(fourth.identity.joining.joinFromPair(code))).toBe('used');
  await people.until('it is given up', () => ada.identity.state.run?.phase === 'compromised');
});

test('a mistyped approval code is reported at once, and the run may still be answered', async () => {
  const ada = await people.settled('Ada');
  const tablet = people.phone(ada.account);
  await people.until('it is signed in', () => tablet.identity.state.ownSettled);
  await people.outcome(tablet.identity.joining.join());
  const { code = '' } = tablet.identity.state.run as NewcomerRun;
  const mistyped = `${code[0] === 'A' ? 'B' : 'A'}${code.slice(1)}`;
  await people.outcome(ada.identity.approving.approve({ kind: 'code', code: mistyped }));
  const from = people.clock.now();
  await people.until('it says so', () => (ada.identity.state.run as ApproverRun).unanswered);
  expect(people.clock.now() - from).toBeLessThan(6000);
  await people.until('it ends', () => ada.identity.state.run?.phase === 'failed');
  expect(ada.identity.state.run).toMatchObject({ reason: 'timed-out', unanswered: true });
});

test('a new phone hears at once that the person has said no on the other one', async () => {
  const ada = await people.settled('Ada');
  const tablet = people.phone(ada.account);
  ada.person.answer = async () => false;
  await people.approve(ada, tablet);
  await people.until('the phone says so', () => ada.identity.state.run?.phase === 'declined');
  await people.until('the tablet says so', () => tablet.identity.state.run?.reason === 'aborted');
});

test('a phone that is never listed after its approval gives the key back and says so', async () => {
  const ada = await people.settled('Ada');
  const tablet = people.phone(ada.account);
  await people.until('it is signed in', () => tablet.identity.state.ownSettled);
  await people.outcome(tablet.identity.joining.join());
  const run = () => tablet.identity.state.run;
  const shown = run() as NewcomerRun;
  ada.cutAt('secret-roster-publish');
  await people.outcome(ada.identity.approving.approve({ kind: 'code', code: shown.code! }));
  await people.until('it has the key', () => run()?.phase === 'listing');
  ada.end();
  await people.clock.advance(11 * 60_000);
  expect(run()).toMatchObject({ phase: 'failed', reason: 'not-listed' });
});

test.each([
  ['is let in once it is back', 5000, { phase: 'approved' }],
  ['hears that it is over when it comes back late', 90_000, { phase: 'failed', reason: 'aborted' }],
] as const)('a new phone whose connection breaks as it takes the keys %s', async (_, awayMs, outcome) => {
  const ada = await people.settled('Ada');
  const tablet = people.phone(ada.account);
  await people.until('it is signed in', () => tablet.identity.state.ownSettled);
  await people.outcome(tablet.identity.joining.join());
  const run = () => tablet.identity.state.run;
  tablet.person.answer = async () => {
    tablet.cutAt('secret-provision');
    return true;
  };
  const { code } = run() as NewcomerRun;
  await people.outcome(ada.identity.approving.approve({ kind: 'code', code: code! }));
  await people.until('it has the key', () => run()?.phase === 'listing');
  await people.clock.advance(awayMs);
  tablet.connect();
  await people.until('it goes on', () => run()?.phase !== 'listing');
  expect(run()).toMatchObject(outcome);
  tablet.person.answer = async () => true;
  if (outcome.phase === 'failed') await people.letIn(ada, tablet);
});

test('a new phone is let in even if the approving phone’s connection breaks as it publishes the roster', async () => {
  const ada = await people.settled('Ada');
  const tablet = people.phone(ada.account);
  await people.until('it is signed in', () => tablet.identity.state.ownSettled);
  await people.outcome(tablet.identity.joining.join());
  const phases = new Set<string | undefined>();
  tablet.identity.subscribe(() => phases.add(tablet.identity.state.run?.phase));
  const { code } = tablet.identity.state.run as NewcomerRun;
  ada.cutAt('secret-roster-publish');
  await people.outcome(ada.identity.approving.approve({ kind: 'code', code: code! }));
  await people.until('it has the key', () => phases.has('listing'));
  await people.clock.advance(5000);
  ada.connect();
  await people.until('it is let in', () => phases.has('approved') && people.isReady(tablet));
  expect(phases).not.toContain('failed');
});

test('a scanned code that is somebody else’s, or old, lets nobody in and says why', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  for (const { identity } of [ada, ben]) {
    await people.until('the list is of version 2', () => certifiedView(identity.state.vault)?.v2);
  }
  const [tablet, stranger] = [people.phone(ada.account), people.phone(ben.account)];
  await people.until('both are signed in', () =>
    [tablet, stranger].every(({ identity }) => identity.state.ownSettled),
  );
  await people.outcome(stranger.identity.joining.join());
  const { run } = stranger.identity.state;
  const theirs = (run?.role === 'newcomer' && run.qr) || '';
  await expect(people.outcome(ada.identity.approving.approve({ kind: 'qr', raw: theirs }))).rejects.toThrow(
    "not this account's approval QR",
  );
  await people.outcome(ada.identity.approving.approvePair());
  const pair = pairOf(ada);
  expect(await people.outcome(stranger.identity.joining.joinFromPair(pair))).toBe('not-this-account');
  await people.clock.advance(70_000);
  expect(await people.outcome(tablet.identity.joining.joinFromPair(pair))).toBe('expired');

  const keyOf = async ({ identity }: Phone) => {
    const { qr } = (await people.outcome(identity.recovery.show()))!;
    expect(await people.outcome(identity.recovery.save())).toBe('saved');
    return qr;
  };
  const restore = async (qr: string) => people.outcome(tablet.identity.restore({ qr }));
  const [foreign, old] = [await keyOf(ben), await keyOf(ada)];
  const now = await keyOf(ada);
  expect(await restore(foreign)).toMatchObject({ kind: 'code', reason: 'chars' });
  expect(await restore(old)).toMatchObject({ kind: 'blob' });
  expect(certifiedView(tablet.identity.state.vault)).toBeNull();
  expect(await restore(now)).toMatchObject({ kind: 'ok' });
});

test.each(['is lost', 'has left'])(
  'two phones restored at once get everything when the old one %s',
  async (fate) => {
    const ada = await people.settled('Ada');
    const { code } = (await people.outcome(ada.identity.recovery.show()))!;
    expect(await people.outcome(ada.identity.recovery.save())).toBe('saved');
    if (fate === 'has left') await people.outcome(ada.identity.signOut(false));
    const phones = [people.phone(ada.account), people.phone(ada.account)];
    await people.until('they are signed in', () => phones.every((phone) => phone.identity.state.ownSettled));
    const answers: Frame[] = [];
    people.lies.lie('secret-recovery', (frame) => {
      answers.push(frame);
      // The second phone hears what the server held before the first one was restored.
      return [answers.length === 2 ? answers[0]! : frame];
    });
    for (const { identity } of phones) {
      expect(await people.outcome(identity.restore({ code }))).toEqual({ kind: 'ok', stale: false });
    }
  },
);

test('a recovery key works however many changes the account has seen', async () => {
  pageSizesIn(people.world).rosters = 1;
  const ada = await people.settled('Ada');
  let code = '';
  for (let changes = 0; changes < 70; changes++) {
    ({ code } = (await people.outcome(ada.identity.recovery.show()))!);
    expect(await people.outcome(ada.identity.recovery.save())).toBe('saved');
  }
  const empty = people.phone(ada.account);
  await people.until('it is signed in', () => empty.identity.state.ownSettled);
  expect(await people.outcome(empty.identity.restore({ code }))).toMatchObject({ kind: 'ok' });
});

test('after a phone was stolen the others go on under new keys, and friends hear of it', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'before');
  await allRead(['before'], [ben, ada.id]);
  const stolen = await people.letIn(ada);
  const tablet = await people.letIn(ada);
  const sdId = certifiedView(stolen.identity.state.vault)!.sdId;
  const aikPub = certifiedView(ada.identity.state.vault)!.aikPub;
  expect(await people.outcome(ada.identity.ownDevices.lostOrStolen([sdId]))).toBe('ok');
  expect(certifiedView(ada.identity.state.vault)!.aikPub).not.toBe(aikPub);
  await people.until('the tablet is asked', () => tablet.identity.state.alerts.length > 0);
  await people.until('it holds the keys', () => people.isReady(tablet));
  await people.outcome(tablet.identity.alerts.answerKeysChanged(false));
  expect(tablet.chats.sendBlock(ben.id)).toBe('disowned');
  await people.outcome(tablet.identity.alerts.answerKeysChanged(true));
  expect(tablet.chats.sendBlock(ben.id)).not.toBe('disowned');
  // Ben writes to Ada's old identity, which vouched for her new one.
  void ben.chats.sending.send(ada.id, 'after');
  tablet.chats.threads.open(ben.id);
  await allRead(['before', 'after'], [ada, ben.id], [tablet, ben.id], [ben, ada.id]);
  expect(ben.identity.state.contacts.get(ada.id)).toMatchObject({ state: 'ok', pin: { vouched: {} } });
  expect(stolen.reads(ben.id)).not.toContain('after');
});

test('a stolen phone is shut out though the server lies about it, and nobody is told so before', async () => {
  const ada = await people.settled('Ada');
  const [stolen, other] = [await people.letIn(ada), await people.letIn(ada)];
  const [sdId, otherId] = [stolen, other].map(({ identity }) => certifiedView(identity.state.vault)!.sdId);
  const { mischief } = people.hub;
  mischief.answer('secret-identity-reset', () => ({ type: 'secret-result', op: 'reset', ok: true }));
  expect(await people.outcome(ada.identity.ownDevices.startFresh())).toMatchObject({ refused: 'unanswered' });

  // While the server holds back its answer, the thief changes the keys, and gives them to Ada’s phone, too.
  mischief.answer('secret-identity-reset', () => ({ type: 'secret-claimed', refused: 'already' }));
  const reported = ada.identity.ownDevices.lostOrStolen([sdId!]);
  await people.until('she has reported it', () => ada.wire.at(-1)!.type === 'secret-identity-reset');
  expect(await people.outcome(stolen.identity.ownDevices.lostOrStolen([otherId!]))).toBe('ok');
  await people.until('she has the keys', () => certifiedView(ada.identity.state.vault)?.inQuestion);
  ada.hear({ type: 'secret-result', op: 'reset', ok: true });
  expect(await people.outcome(reported)).toBe('later');
  await people.until('it is shut out', () => ada.identity.own.lists(sdId!) === false);
});

test('whatever changes the keys, the devices say that the recovery key no longer works', async () => {
  const ada = await people.settled('Ada');
  const [stolen, tablet] = [await people.letIn(ada), await people.letIn(ada)];
  const { recovery, ownDevices } = ada.identity;
  const saveKey = async () => {
    await people.outcome(recovery.show());
    expect(await people.outcome(recovery.save())).toBe('saved');
    await people.until('it is known', () => ada.identity.state.nudge === null);
  };
  const isTold = ({ identity }: Phone) => identity.state.nudge === 'dropped';
  await saveKey();
  const { sdId } = certifiedView(stolen.identity.state.vault)!;
  expect(await people.outcome(ownDevices.lostOrStolen([sdId]))).toBe('ok');
  await people.until('both say so', () => isTold(ada) && isTold(tablet));
  await saveKey();
  await people.until('the tablet has heard of the new one', () => !isTold(tablet));

  // The tablet gets its keys only after she has saved another one.
  people.lies.holdBack('secret-key-seals');
  await loseAnother(ada);
  await saveKey();
  people.lies.behave();
  people.lies.release();
  await people.until('the tablet has its keys', () => people.isReady(tablet));
  await people.clock.advance(1000);
  expect(isTold(tablet)).toBe(false);

  expect(await people.outcome(ownDevices.startFresh())).toEqual({ ok: true });
  await people.until('she is told', () => isTold(ada));
});

test('a phone that missed two changes of the keys can write as soon as it is let in again', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const away = await people.letIn(ada);
  away.cut();
  for (let change = 0; change < 2; change++) await loseAnother(ada);
  away.connect();
  await people.until('it has put its keys aside', () => away.identity.state.vault?.kind === 'device');
  await people.letIn(ada, away);
  void away.chats.sending.send(ben.id, 'back again');
  await allRead(['back again'], [ben, ada.id]);
});

test.each(['the server shows it old ones', 'another phone starts fresh'])(
  'a phone that waits for new keys while %s can be let in again, and let in others',
  async (what) => {
    const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
    const tablet = await people.letIn(ada);
    void ben.chats.sending.send(ada.id, 'before');
    await allRead(['before'], [ada, ben.id]);
    const waits = () => 'awaitingKey' in tablet.identity.state.vault!;
    people.lies.holdBack('secret-key-seals');
    await loseAnother(ada);
    await people.until('it waits for the new keys', waits);
    tablet.cut();
    const { identities } = secretsOf(ada.account);
    const newest = what.includes('server') ? identities.splice(-1) : [];
    if (what.includes('fresh')) await people.outcome(ada.identity.ownDevices.startFresh());
    tablet.connect();
    await people.until('it waits in vain', () => !waits());
    identities.push(...newest);
    people.lies.behave();
    await people.letIn(ada, tablet);
    const another = await people.letIn(tablet);
    another.chats.threads.open(ben.id);
    await allRead(['before'], [another, ben.id]);
  },
);

test('a server that lies while a phone is let in can’t take its old keys', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const tablet = await people.letIn(ada);
  void ben.chats.sending.send(ada.id, 'old');
  await allRead(['old'], [ada, ben.id]);
  const waits = () => 'awaitingKey' in tablet.identity.state.vault!;
  people.lies.holdBack('secret-key-seals');
  await loseAnother(ada);
  await people.until('it waits for the new keys', waits);
  const { identities } = secretsOf(ada.account);
  const earlier = [...identities];
  const loaner = await startOver(ada);
  await people.until('it waits in vain', () => !waits());
  await people.outcome(tablet.identity.joining.join());
  const { code } = tablet.identity.state.run as NewcomerRun;
  const present = identities.splice(0, identities.length, ...earlier);
  await people.outcome(tablet.identity.own.sync());
  identities.splice(0, identities.length, ...present);
  await people.outcome(loaner.identity.approving.approve({ kind: 'code', code: code! }));
  await people.clock.advance(11 * 60_000);

  people.lies.behave();
  await people.letIn(loaner, tablet);
  tablet.end();
  const again = people.phone(tablet.account, tablet.kept);
  await people.until('it is ready again', () => people.isReady(again));
  again.chats.threads.open(ben.id);
  await allRead(['old'], [again, ben.id]);
});

test('a phone that missed three changes of the keys, and still asks about the one before, reads everything once it is let in again', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const tablet = await people.letIn(ada);
  await loseAnother(ada);
  await people.until('the tablet has the new keys', () => people.isReady(tablet));
  tablet.cut();
  void ada.chats.sending.send(ben.id, 'hello');
  await allRead(['hello'], [ben, ada.id]);
  for (let change = 0; change < 3; change++) await loseAnother(ada);
  tablet.connect();
  await people.until('it has put its keys aside', () => tablet.identity.state.vault?.kind === 'device');
  await people.letIn(ada, tablet);
  tablet.chats.threads.open(ben.id);
  await allRead(['hello'], [tablet, ben.id]);
});

test('a phone learns its owner’s earlier keys also if no connection lasts long enough for all of them', async () => {
  const ada = await people.settled('Ada');
  for (let lost = 0; lost < 5; lost++) await loseAnother(ada);
  ada.end();
  // An earlier version of the app didn’t learn them.
  await changeStored(ada, ({ ownPin }) => delete ownPin.pastLearned);
  const again = people.phone(ada.account, ada.kept);
  for (let breaks = 0; breaks < 4; breaks++) {
    await people.clock.advance(100);
    again.cut();
    again.connect();
  }
  await people.clock.advance(100);
  expect(again.identity.state.claimed).toBe(true);
});

test('a friend, and a phone that is let in, read everything, also after five others were lost', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const { aikPub } = certifiedView(ada.identity.state.vault)!;
  const texts: string[] = [];
  for (let lost = 0; lost <= 5; lost++) {
    if (lost > 0) {
      await loseAnother(ada);
    }
    for (const [from, to] of [
      [ada, ben],
      [ben, ada],
    ] as const) {
      texts.push(`${lost} lost, ${from.account.displayName} writes`);
      void from.chats.sending.send(to.id, texts.at(-1)!);
      await allRead(texts, [ada, ben.id], [ben, ada.id]);
    }
  }
  // Each phone has gone back to the first keys only once.
  const isWalkBack = (frame: Frame) => frame.aikPub === aikPub && !frame.sinceEpoch;
  expect([ada, ben].map(({ wire }) => wire.filter(isWalkBack).length)).toEqual([1, 1]);
  ben.end();
  const [tablet, again] = [await people.letIn(ada), people.phone(ben.account, ben.kept)];
  await people.until('Ben is back', () => people.isReady(again));
  tablet.chats.threads.open(ben.id);
  again.chats.threads.open(ada.id);
  await allRead(texts, [tablet, ben.id], [again, ada.id]);
});

test.each([true, false])(
  'messages that waited while another device changed the keys wait for the person’s answer about that: %s',
  async (wasMe) => {
    const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
    const stolen = await people.letIn(ada);
    const tablet = await people.letIn(ada);
    void tablet.chats.sending.send(ben.id, 'before');
    await allRead(['before'], [ben, ada.id], [tablet, ben.id]);
    tablet.cut();
    for (const text of ['one', 'two']) void tablet.chats.sending.send(ben.id, text);
    const [{ id }] = tablet.chats.state.byPeer.get(ben.id)!.messages as [SecretDmRow];
    await people.outcome(tablet.chats.editing.edit(ben.id, id, 'corrected'));
    const { sdId } = certifiedView(stolen.identity.state.vault)!;
    expect(await people.outcome(ada.identity.ownDevices.lostOrStolen([sdId]))).toBe('ok');
    tablet.connect();
    await people.until(
      'it holds the keys',
      () => people.isReady(tablet) && tablet.identity.state.alerts.length > 0,
    );
    await people.clock.advance(70_000);
    expect(tablet.chats.state.pending).toMatchObject([{ state: 'waiting' }, { state: 'waiting' }]);
    expect(ben.reads(ada.id)).toEqual(['before']);

    await people.outcome(tablet.identity.alerts.answerKeysChanged(wasMe));
    if (wasMe) await allRead(['corrected', 'one', 'two'], [ben, ada.id], [tablet, ben.id]);
    else
      await people.until('they say so', () =>
        tablet.chats.state.pending.every(({ state }) => state === 'failed'),
      );
    expect(tablet.chats.sendBlock(ben.id)).toBe(wasMe ? null : 'disowned');
  },
);

test('nothing is sent to a friend who has removed their only device, as nobody could ever read it', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'hello');
  await allRead(['hello'], [ben, ada.id]);
  expect(await people.outcome(ben.identity.ownDevices.leave())).toBe('ok');
  void ada.chats.sending.send(ben.id, 'are you there?');
  await people.until('it stays here', () => ada.chats.state.pending[0]?.state === 'failed');
  expect(ada.chats.sendBlock(ben.id)).toBe('no-peer-identity');
  expect(ada.reads(ben.id)).toEqual(['hello']);
});

test('two people verify one another, and a new identity waits to be accepted', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'hello');
  await allRead(['hello'], [ben, ada.id]);
  const shown = await people.outcome(ben.identity.contacts.safetyQr(ada.id));
  expect(await people.outcome(ada.identity.contacts.verifyByScan(ben.id, shown!))).toBe('verified');
  expect(await people.outcome(ada.identity.contacts.verifyByScan(ben.id, `${shown}A`))).toBe('mismatch');
  const isVerified = () => ada.identity.state.contacts.get(ben.id)?.pin?.verified;
  await people.outcome(ada.identity.contacts.setVerified(ben.id, false));
  // The connection breaks while Ada compares the numbers.
  ada.person.answer = async () => {
    ada.cut();
    ada.connect();
    await people.until('it is back', () => !ada.identity.state.ownSettled);
    return true;
  };
  expect(isVerified()).toBe(false);
  await people.outcome(ada.identity.contacts.setVerified(ben.id, true));
  expect(isVerified()).toBe(true);

  const fresh = await startOver(ben);
  ada.chats.threads.open(ben.id);
  await people.until('Ada is told', () => ada.chats.sendBlock(ben.id) === 'peer-changed');
  expect(await ada.chats.sending.send(ben.id, 'is it you?')).toBe('peer-changed');
  await people.outcome(ada.identity.contacts.acceptChange(ben.id));
  expect(await people.outcome(ada.chats.sending.send(ben.id, 'is it you?'))).toBeNull();
  await people.until('it arrives', () => fresh.news.includes('is it you?'));
});

test('after both had to start fresh, nobody reads that their old messages were tampered with', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'from Ada');
  await allRead(['from Ada'], [ben, ada.id]);
  void ben.chats.sending.send(ada.id, 'from Ben');
  await allRead(['from Ada', 'from Ben'], [ada, ben.id]);
  await startOver(ada);
  const fresh = await startOver(ben);
  fresh.chats.threads.open(ada.id);
  await allRead(['[not-for-device]', '[earlier]'], [fresh, ada.id]);
});

test('somebody who starts fresh in a friend’s name is never read as the friend, whatever keys come after', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ben.chats.sending.send(ada.id, 'it is me');
  await allRead(['it is me'], [ada, ben.id]);
  ada.chats.threads.open(ben.id);
  const thief = await startOver(ben);
  void thief.chats.sending.send(ada.id, 'send money');
  await allRead(['it is me', '[pending]'], [ada, ben.id]);
  expect(ada.news).toEqual(['it is me', '']);
  expect(await people.outcome(thief.identity.ownDevices.startFresh())).toEqual({ ok: true });
  void thief.chats.sending.send(ada.id, 'now');
  await allRead(['it is me', '[earlier]', '[pending]'], [ada, ben.id]);

  const again = await startOver(thief);
  void again.chats.sending.send(ada.id, 'back again');
  await allRead(['it is me', '[earlier]', '[earlier]', '[pending]'], [ada, ben.id]);
  await people.outcome(ada.identity.contacts.acceptChange(ben.id));
  await allRead(['it is me', '[earlier]', '[earlier]', 'back again'], [ada, ben.id]);
});

test('what a new phone can’t open stays unread until it was looked at, and its writer reads no "Seen"', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'hello');
  await allRead(['hello'], [ben, ada.id]);
  ada.end();
  for (const text of ['one', 'two']) await people.outcome(ben.chats.sending.send(ada.id, text));
  await people.until('both are sent', () => ben.chats.state.pending.length === 0);
  const fresh = await startOver(ada);
  const unread = ({ chats }: Phone) => chats.state.threads.map((thread) => thread.unread).join();
  expect(unread(fresh)).toBe('2');
  fresh.chats.threads.open(ben.id);
  const isShut = (text: string) => text === '[not-for-device]';
  await people.until('they are shut', () => fresh.reads(ben.id).filter(isShut).length === 2);
  fresh.chats.threads.markRead(ben.id, people.clock.now());
  expect(unread(fresh)).toBe('0');
  fresh.end();

  const again = people.phone(fresh.account, fresh.kept);
  await people.until('it is back', () => people.isReady(again));
  expect(unread(again)).toBe('0');
  expect(ben.chats.state.byPeer.get(ada.id)!.readUpTo).toBeNull();
  ben.chats.threads.open(ada.id);
  await people.until('Ben is told', () => ben.chats.sendBlock(ada.id) === 'peer-changed');
  await people.outcome(ben.identity.contacts.acceptChange(ada.id));
  void ben.chats.sending.send(ada.id, 'three');
  await people.until('she hears of more', () => again.news.length === 1);
  expect(unread(again)).toBe('1');
});

test('what a friend wrote under new keys can be read once later ones are accepted', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  await loseAnother(ben);
  void ada.chats.sending.send(ben.id, 'hello');
  await allRead(['hello'], [ben, ada.id]);
  expect(await people.outcome(ben.identity.ownDevices.startFresh())).toEqual({ ok: true });
  void ben.chats.sending.send(ada.id, 'it is me');
  await allRead(['hello', '[pending]'], [ada, ben.id]);
  void ben.chats.sending.send(ada.id, 'really');
  await allRead(['hello', '[pending]', '[pending]'], [ada, ben.id]);
  for (let lost = 0; lost < 2; lost++) await loseAnother(ben);
  await people.outcome(ada.identity.contacts.fetch(ben.id));
  await allRead(['hello', '[earlier]', '[earlier]'], [ada, ben.id]);
  await people.outcome(ada.identity.contacts.acceptChange(ben.id));
  await allRead(['hello', 'it is me', 'really'], [ada, ben.id]);
});

test('a friend’s new keys are accepted by scanning the code on their phone', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  await people.outcome(ada.identity.contacts.fetch(ben.id));
  const old = await people.outcome(ben.identity.contacts.safetyQr(ada.id));
  expect(await people.outcome(ben.identity.ownDevices.startFresh())).toMatchObject({ ok: true });
  await people.outcome(ben.identity.contacts.fetch(ada.id));
  await people.outcome(ada.identity.contacts.fetch(ben.id));
  expect(ada.chats.sendBlock(ben.id)).toBe('peer-changed');
  const { contacts } = ada.identity;
  expect(await people.outcome(contacts.verifyByScan(ben.id, old ?? ''))).toBe('mismatch');
  const shown = await people.outcome(ben.identity.contacts.safetyQr(ada.id));
  expect(await people.outcome(contacts.verifyByScan(ben.id, shown!))).toBe('verified');
  expect(ada.chats.sendBlock(ben.id)).toBeNull();
});

test('what another phone wrote to a friend’s new identity bears no warning once that is accepted here, too', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  ada.chats.threads.open(ben.id);
  const tablet = await people.letIn(ada);
  tablet.chats.threads.open(ben.id);
  await people.until('it may write', () => tablet.chats.sendBlock(ben.id) === null);
  const accepts = async (phone: Phone) => {
    await people.outcome(phone.identity.contacts.fetch(ben.id));
    await people.until('it is asked', () => phone.chats.sendBlock(ben.id) === 'peer-changed');
    await people.outcome(phone.identity.contacts.acceptChange(ben.id));
  };
  expect(await people.outcome(ben.identity.ownDevices.startFresh())).toMatchObject({ ok: true });
  await accepts(ada);
  void ada.chats.sending.send(ben.id, 'is it you?');
  const warnings = () => tablet.chats.state.byPeer.get(ben.id)?.messages[0]?.secretRow.warnings;
  await people.until('it is warned', () => warnings()?.length === 1);
  await accepts(tablet);
  await people.until('all is well', () => warnings()?.length === 0);
});

test('a long text and the consent to forwarding find their way', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  await people.until('both lists are of version 2', () =>
    [ada, ben].every(({ identity }) => certifiedView(identity.state.vault)?.v2),
  );
  ada.chats.threads.open(ben.id);
  ben.chats.threads.open(ada.id);
  await people.until('they know one another', () => ada.chats.sendBlock(ben.id) === null);
  expect(await people.outcome(ada.chats.textCap(ben.id))).toBe(50_000);
  const long = 'Four score and seven years ago. '.repeat(900).trim();
  void ada.chats.sending.send(ben.id, long);
  void ada.chats.sending.send(ben.id, 'short');
  await allRead([long, 'short'], [ben, ada.id], [ada, ben.id]);

  void ada.chats.sending.setAllowForwardOut(ben.id, true);
  void ben.chats.sending.setAllowForwardOut(ada.id, true);
  await people.until(
    'both allow it',
    () => ada.chats.consent.isAllowed(ben.id) && ben.chats.consent.isAllowed(ada.id),
  );
  ada.cut();
  void ada.chats.sending.setAllowForwardOut(ben.id, false);
  await people.clock.advance(20 * 60_000);
  ada.connect();
  await people.until('Ada no longer does', () => !ben.chats.consent.isAllowed(ada.id));
  expect(ben.news.toSorted()).toEqual([long, 'short'].toSorted());
});

test('a consent that was taken back offline is still taken back after a new start', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  for (const [phone, peer] of [
    [ada, ben],
    [ben, ada],
  ] as const) {
    phone.chats.threads.open(peer.id);
    await people.until('they know one another', () => phone.chats.sendBlock(peer.id) === null);
    void phone.chats.sending.setAllowForwardOut(peer.id, true);
  }
  await people.until('both allow it', () => ben.chats.consent.isAllowed(ada.id));
  ada.cut();
  await people.outcome(ada.chats.sending.setAllowForwardOut(ben.id, false));
  ada.end();
  await people.clock.advance(2 * DAY_MS);
  const again = people.phone(ada.account, ada.kept);
  again.chats.threads.open(ben.id);
  await people.until('Ben hears of it', () => !ben.chats.consent.isAllowed(ada.id));

  // A message written before the thread has loaded must carry the same consent.
  void again.chats.sending.setAllowForwardOut(ben.id, true);
  await people.until('it is allowed again', () => ben.chats.consent.isAllowed(ada.id));
  again.end();
  const third = people.phone(ada.account, ada.kept);
  await people.until('it may write', () => people.isReady(third));
  third.chats.threads.open(ben.id);
  void third.chats.sending.send(ben.id, 'hello');
  await people.until('it arrives', () => ben.news.includes('hello'));
  expect(ben.chats.consent.isAllowed(ada.id)).toBe(true);
});

test('a friend’s many messages don’t make the person’s own consent to forwarding forgotten, even after a restart', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  for (const [phone, peer] of [
    [ada, ben],
    [ben, ada],
  ] as const) {
    phone.chats.threads.open(peer.id);
    await people.until('they know one another', () => phone.chats.sendBlock(peer.id) === null);
    void phone.chats.sending.setAllowForwardOut(peer.id, true);
  }
  await people.until('both allow it', () => ben.chats.consent.isAllowed(ada.id));
  for (let count = 0; count < 60; count++) void ben.chats.sending.send(ada.id, `${count}`);
  await people.until('all are read', () => ada.news.length === 60);
  ada.end();

  const again = people.phone(ada.account, ada.kept);
  await people.until('it may write', () => people.isReady(again));
  again.chats.threads.open(ben.id);
  await people.until('the newest are read', () => again.reads(ben.id).at(-1) === '59');
  expect(again.chats.consent.isAllowed(ben.id)).toBe(true);
  void again.chats.sending.send(ben.id, 'hello');
  await people.until('it arrives', () => ben.news.includes('hello'));
  expect(ben.chats.consent.isAllowed(ada.id)).toBe(true);
});

test('a long text that could not be fetched comes with the next connection, a few at a time', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const both = [ada, ben].map(({ identity }) => identity);
  await people.until('lists of version 2', () => both.every(({ state }) => certifiedView(state.vault)?.v2));
  const long = (at: number) => `${at} ${'Four score and seven years ago. '.repeat(900).trim()}`;
  const texts = Array.from({ length: 6 }, (_, at) => long(at));
  for (const text of texts) await people.outcome(ben.chats.sending.send(ada.id, text));
  await people.until('all are there', () => ada.news.length === texts.length);
  ada.end();
  people.lies.lie('secret-ct', () => []);
  const again = people.phone(ada.account, ada.kept);
  await people.until('it is ready', () => people.isReady(again));
  again.chats.threads.open(ben.id);
  const asks = () => again.wire.filter(({ type }) => type === 'secret-ct-req').length;
  await people.until('it asks', () => asks() > 0);
  await people.clock.advance(1000);
  expect(asks()).toBe(3);
  await people.clock.advance(90_000);
  expect(again.reads(ben.id)).toEqual(texts.map(() => '[opening]'));
  people.lies.behave();
  again.cut();
  again.connect();
  await people.until('they are read', () => again.reads(ben.id).join() === texts.join());
});

test.each([
  ['a line that was gone for 20 s', 20_000, 0, 10_000],
  ['a line that was gone for 33 s', 33_000, 0, 10_000],
  ['a server that puts it off', 0, 2, 70_000],
])('an old long text opens by itself after %s', async (_, goneMs, putOff, withinMs) => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const both = [ada, ben].map(({ identity }) => identity);
  await people.until('lists of version 2', () => both.every(({ state }) => certifiedView(state.vault)?.v2));
  const long = 'Four score and seven years ago. '.repeat(900).trim();
  await people.outcome(ben.chats.sending.send(ada.id, long));
  await people.until('it is there', () => ada.news.length === 1);
  ada.end();
  const again = people.phone(ada.account, ada.kept);
  await people.until('it is ready', () => people.isReady(again));
  if (goneMs) again.cutAt('secret-ct-req');
  let left = putOff;
  people.lies.lie('secret-ct', ({ messageId, ...frame }) =>
    left-- > 0
      ? [{ type: 'secret-ct-refused', messageId, reason: 'later' }]
      : [{ messageId, ...frame } as typeof frame],
  );
  again.chats.threads.open(ben.id);
  await people.until('it is asked for', () => again.wire.some(({ type }) => type === 'secret-ct-req'));
  await people.clock.advance(goneMs);
  if (goneMs) again.connect();
  const from = people.clock.now();
  await people.until('it is read', () => again.reads(ben.id).join() === long);
  expect(people.clock.now() - from).toBeLessThan(withinMs);
});

test('a message that the server showed in another row before is read in its true one', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ben.chats.sending.send(ada.id, 'yes');
  await people.until('it is there', () => ada.news.length === 1);
  const { message } = ada.heard.findLast(({ type }) => type === 'dm') as unknown as {
    message: { id: string; ts: number };
  };
  ada.end();
  const again = people.phone(ada.account, ada.kept);
  await people.until('it is ready', () => people.isReady(again));
  again.hear({ type: 'dm', secret: true, message: { ...message, id: 'replayed', ts: message.ts + 60_000 } });
  again.chats.threads.open(ben.id);
  await people.until('the true one is read', () => again.reads(ben.id).join() === 'yes,[wrong-thread]');
});

test('a friend who was shown made-up keys of this account is noticed, also when the message can be read', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  await people.until('lists of version 2', () =>
    [ada, ben].every(({ identity }) => certifiedView(identity.state.vault)?.v2),
  );
  await people.outcome(ben.identity.contacts.fetch(ada.id));
  await people.outcome(ada.identity.contacts.fetch(ben.id));
  const { own, peer, sdId } = (await ben.vault.messageContext(ben.id, ada.id))!;
  const sealed = sealMessage({
    kind: 'send',
    uuid: newMessageUuid(),
    editSeq: 0,
    sentAt: people.clock.now(),
    from: { userId: ben.id, aikPub: own!.aikPub, epoch: own!.epoch, sdId },
    to: { userId: ada.id, aikPub: b64u(aikPubOf(generateAik())), epoch: 1 },
    heads: { from: own!.rosterHash, to: peer!.rosterHash },
    audience: [...own!.devices, ...peer!.devices],
    payload: { text: 'Hello', allowForwardOut: false },
  });
  const { edSk } = JSON.parse((await ben.kept.store.get(accountKey(ben.id)))!);
  const mine = certifiedView(ada.identity.state.vault)!.sdId;
  const envelope = {
    header: sealed.headerB64,
    ct: sealed.ct,
    sig: signMessage({
      edSk: fromB64(edSk, 32, 'edSk'),
      headerBytes: sealed.headerBytes,
      ctHash: sealed.ctHash,
    }),
    wrap: sealed.wraps.find((one) => one.sdId === mine)!.wrap,
  };
  const message = {
    id: 'm',
    fromUserId: ben.id,
    toUserId: ada.id,
    body: '',
    ts: people.clock.now(),
    envelope,
  };
  ada.hear({ type: 'dm', secret: true, message });
  await people.until('it is read', () => ada.reads(ben.id).join() === 'Hello');
  await people.until('Ada is told', () =>
    ada.identity.state.alerts.some(({ kind }) => kind === 'unknown-own-aik'),
  );
  // The alert opens the message anew, which must not raise it again and again.
  let changes = 0;
  ada.identity.subscribe(() => changes++);
  for (let step = 0; step < 200; step++) await people.clock.advance(50);
  expect(changes).toBeLessThan(10);
});

test('a restore on the same connection trusts friends by what was written to them, not on first sight', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'hello');
  await people.until('it is there', () => ben.news.length === 1);
  const key = await people.outcome(ada.identity.recovery.show());
  await people.outcome(ada.identity.recovery.save());
  expect(await people.outcome(ada.identity.ownDevices.leave())).toBe('ok');
  ada.chats.threads.open(ben.id);
  const seedEnd = vi.spyOn(ada.vault, 'seedEnd');
  const restored = await people.outcome(ada.identity.restore({ code: key!.code }));
  expect(restored).toMatchObject({ kind: 'ok' });
  await people.until('the open thread goes on', () => ada.chats.sendBlock(ben.id) === null);
  expect(ada.wire.filter(({ type, before }) => type === 'dm-history-req' && !before).length).toBeGreaterThan(
    1,
  );
  await people.until('the old messages are searched', () => seedEnd.mock.calls.length > 0);
  expect(await ada.vault.restoreSeedContext(ada.id)).toBeNull();
});

test('a friend with a long chain of rosters is trusted, however often it is requested at once', async () => {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  await people.until('the list is of version 2', () => certifiedView(ben.identity.state.vault)?.v2);
  for (let key = 0; key < 18; key++) {
    await people.outcome(ben.identity.recovery.show());
    expect(await people.outcome(ben.identity.recovery.save())).toBe('saved');
  }
  const asked = Array.from({ length: 20 }, (_, at) =>
    ada.identity.contacts.fetch(ben.id, { anew: at % 2 === 0 }),
  );
  expect(new Set(await people.outcome(Promise.all(asked)))).toEqual(new Set([true]));
  const { state, pin } = ada.identity.state.contacts.get(ben.id)!;
  expect([state, pin!.epoch > 16]).toEqual(['ok', true]);
  expect(ada.wire.filter(({ userId }) => userId === ben.id).length).toBeLessThan(6);
});

test.each<[what: string, wayOut: 'setUp' | 'startFresh', change: (ada: Phone) => Promise<unknown>]>([
  ['another device came', 'startFresh', (ada) => people.letIn(ada)],
  ['she started fresh', 'startFresh', (ada) => people.outcome(ada.identity.ownDevices.startFresh())],
  ['her keys changed, and that sends lists page by page,', 'startFresh', loseAnother],
  ['she set them up', 'setUp', async () => {}],
])('a server that is set back to a backup from before %s locks nobody out', async (what, wayOut, change) => {
  if (what.includes('page by page')) pageSizesIn(people.world).rosters = 1;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const lookUp = () => people.outcome(ben.identity.contacts.fetch(ada.id, { anew: true }));
  void ada.chats.sending.send(ben.id, 'old');
  await allRead(['old'], [ada, ben.id], [ben, ada.id]);
  const { identities } = secretsOf(ada.account);
  const backup = wayOut === 'setUp' ? [] : identities.map((one) => ({ ...one, chain: [...one.chain] }));
  await change(ada);
  await lookUp();
  await people.outcome(ben.identity.contacts.acceptChange(ada.id));
  ada.cut();
  identities.splice(0, identities.length, ...backup);
  ada.connect();
  await lookUp();
  expect(ben.identity.state.contacts.get(ada.id)?.state).toBe('tampered');
  await people.until('she distrusts it, too', () => ada.identity.state.ownSettled);
  expect(ada.identity.state.vault).toMatchObject({ kind: 'device', red: true });

  const { identity, ownDevices } = ada.identity;
  await people.outcome<unknown>(wayOut === 'setUp' ? identity.setUp() : ownDevices.startFresh());
  expect(ada.asked.at(-1)).toEqual({ kind: 'reset', certified: true });
  if (wayOut === 'startFresh' && what !== 'another device came') {
    // The server knows only keys that hers have replaced, so nothing vouches for the newest.
    await people.clock.advance(4 * DAY_MS);
    landDueResets(people.hub, people.clock.now());
  }
  await people.until('she may write again', () => people.isReady(ada));
  // He may trust her again before or after his phone has heard of her new identity.
  if (wayOut === 'startFresh') await lookUp();
  expect(await people.outcome(ben.identity.contacts.reverify(ada.id))).toBe('ok');
  void ada.chats.sending.send(ben.id, 'new');
  for (const phone of [ada, ben]) phone.chats.threads.open(phone === ada ? ben.id : ada.id);
  await allRead(['old', 'new'], [ada, ben.id], [ben, ada.id]);
});

test('a phone that is let in again after the server was set back keeps no other one busy', async () => {
  const ada = await people.settled('Ada');
  const tablet = await people.letIn(ada);
  await loseAnother(ada);
  await people.until('both have the new keys', () => [ada, tablet].every(people.isReady));
  const { identities } = secretsOf(ada.account);
  const backup = identities.map((one) => ({ ...one, chain: [...one.chain] }));
  tablet.cut();
  await people.letIn(ada);
  ada.cut();
  identities.splice(0, identities.length, ...backup);
  for (const phone of [ada, tablet]) phone.connect();
  await people.until('she distrusts it', () => ada.identity.state.vault?.kind === 'device');
  await people.approve(tablet, ada);
  await people.until('she is let in', () => ada.identity.state.vault?.kind === 'certified');
  await people.clock.advance(60_000);
  const before = tablet.wire.length;
  await people.clock.advance(600_000);
  expect(tablet.wire.length).toBe(before);
});

test('a phone whose set-up got lost can be let in by the one that was set up instead', async () => {
  const ada = await people.settled('Ada');
  const phones = [ada, await people.letIn(ada)] as const;
  for (const phone of phones) phone.cut();
  // The server is set back to a backup from before she set up her secret chats.
  secretsOf(ada.account).identities.length = 0;
  for (const phone of phones) phone.connect();
  await people.until('both distrust it', () =>
    phones.every(({ identity }) => identity.state.ownSettled && identity.state.vault?.kind === 'device'),
  );
  ada.cutAt('secret-identity-publish');
  void ada.identity.identity.setUp();
  expect(await people.outcome(phones[1].identity.identity.setUp())).toBe('ok');
  ada.connect();
  await people.clock.advance(1000);
  await people.letIn(phones[1], ada);
});
