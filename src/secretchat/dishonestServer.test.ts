import { expect, test, vi } from 'vitest';
import { pageSizesIn } from '../../practice-server/secret/secretRecords';
import { b64u } from '../e2e/bytes';
import { bent } from '../e2e/doubles/damage';
import { aikPubOf, generateAik } from '../e2e/keys';
import { decodeHeaderB64, encodeHeader } from '../e2e/message/header';
import type { SecretEnvelope } from '../e2e/message/openMessage';
import type { Frame } from '../vocabulary/chat/outbox';
import { DAY_MS } from '../vocabulary/dates/calendar';
import { createPeople, type People, type Phone } from './doubles/people';

const written = ['one', 'two', 'three', 'four'];

/** Two people write while the server cheats and one connection breaks, and go on once the server is honest again. */
async function talk(people: People, cheat: (ada: Phone, ben: Phone) => void) {
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ada.chats.sending.send(ben.id, 'one');
  await people.until('they know one another', () => ben.news.length > 0);
  cheat(ada, ben);
  void ben.chats.sending.send(ada.id, 'two');
  await people.clock.advance(70_000);
  const refused = ada.chats.sending.send(ben.id, 'three');
  await people.clock.advance(5000);
  ada.cut();
  ada.connect();
  await people.clock.advance(70_000);
  people.lies.behave();
  people.lies.release();
  void ben.chats.sending.send(ada.id, 'four');
  await people.clock.advance(70_000);
  for (const phone of [ada, ben]) {
    phone.cut();
    phone.connect();
    phone.chats.threads.open(phone === ada ? ben.id : ada.id);
  }
  await people.clock.advance(70_000);
  return { ada, ben, unsent: (await refused) === null ? [] : ['three'] };
}

const types = [
  'dm',
  'dm-history',
  'secret-roster',
  'secret-result',
  'secret-claimed',
  'secret-status',
  'dm-receipt',
];

test.each(
  types.flatMap((type) => (['repeat', 'reorder', 'holdBack'] as const).map((lie) => [lie, type] as const)),
)('a server that does "%s" to %s frames only delays messages', async (lie, type) => {
  const people = createPeople();
  const { ada, ben } = await talk(people, () => people.lies[lie](type));
  for (const [phone, peer] of [
    [ada, ben],
    [ben, ada],
  ] as const) {
    expect(phone.identity.state.contacts.get(peer.id)?.state).toBe('ok');
    expect(phone.identity.state.vault?.kind).toBe('certified');
    expect(phone.chats.state.pending).toEqual([]);
    expect([...phone.reads(peer.id)].sort()).toEqual([...written].sort());
  }
});

/** The same message as if it had been written under an unknown identity and, with `toOthers`, for other devices. */
function disguised(frame: Frame, toOthers = true): Frame {
  const message = frame.message as { readonly envelope: SecretEnvelope };
  const { header } = decodeHeaderB64(message.envelope.header);
  const aikPub = b64u(aikPubOf(generateAik()));
  const sdId = toOthers ? b64u(new Uint8Array(16).fill(7)) : header.from.sdId;
  const audience = toOthers ? [sdId] : header.audience;
  const told = { ...header, from: { ...header.from, aikPub, sdId }, audience };
  const envelope = {
    ...message.envelope,
    header: b64u(encodeHeader(told)),
    ...(toOthers && { hkWraps: [] }),
  };
  return { ...frame, message: { ...message, envelope } };
}

const cheats: Readonly<Record<string, (people: People, ada: Phone, ben: Phone) => void>> = {
  'old lists of devices': ({ lies }) => lies.showOldRosters(1),
  'lists of devices without an end': ({ lies }) => lies.neverEnd('secret-roster'),
  'threads without an end': ({ lies }) => lies.neverEnd('dm-history'),
  'forged lists of devices': ({ lies }) => lies.forge('secret-roster', 'sig'),
  'forged messages': ({ lies }) => lies.forge('dm', 'sig'),
  'changed texts': ({ lies }) => lies.forge('dm', 'ct'),
  'wrong keys': ({ lies }) => {
    lies.forge('dm', 'wrap');
    lies.forge('dm-history', 'wrap');
  },
  'rows of other threads': ({ lies }, ada, ben) => {
    const [row] = ben.chats.state.byPeer.get(ada.id)!.messages;
    lies.mixIn([
      { ...row, id: 'copied', fromUserId: ben.id, toUserId: ada.id },
      { ...row, id: 'again' },
    ]);
  },
};

test.each(Object.keys(cheats))('%s fool nobody, and no message is lost', async (name) => {
  const people = createPeople();
  const { ada, ben, unsent } = await talk(people, (...phones) => cheats[name]!(people, ...phones));
  for (const [phone, peer] of [
    [ada, ben],
    [ben, ada],
  ] as const) {
    const { contacts, vault } = phone.identity.state;
    expect(vault?.kind).toBe('certified');
    expect(phone.chats.state.pending).toEqual([]);
    if (contacts.get(peer.id)?.state === 'tampered') {
      // Nothing is sent to a friend in doubt; the composer keeps the text.
      expect(await phone.chats.sending.send(peer.id, 'hello?')).toBe('peer-tampered');
      await people.outcome(phone.identity.contacts.reverify(peer.id));
      expect(phone.asked.at(-1)).toMatchObject({ kind: 'repin', contactId: peer.id });
    }
    const sent = written.filter((text) => !unsent.includes(text));
    await people.until('everything is read', () => phone.reads(peer.id).join() === sent.join());
  }
});

test('a message passed off as one from before this phone shows nothing, and gives way to the true one', async () => {
  const people = createPeople();
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ben.chats.sending.send(ada.id, 'one');
  await people.until('it is read', () => ada.reads(ben.id).join() === 'one');
  people.lies.lie('dm', (frame) => [disguised(frame)]);
  void ben.chats.sending.send(ada.id, 'two');
  await people.until('it is shut', () => ada.reads(ben.id).join() === 'one,[not-for-device]');
  const [, shut] = ada.chats.state.byPeer.get(ben.id)!.messages;
  expect(shut!.body).toBe('');
  expect(ada.news).toEqual(['one']);
  people.lies.behave();
  ada.cut();
  ada.connect();
  ada.chats.threads.open(ben.id);
  await people.until('it is read after all', () => ada.reads(ben.id).join() === 'one,two');
});

test('a message that the server names several times stands there once, and hides no older one for good', async () => {
  const people = createPeople();
  pageSizesIn(people.world).messages = 1;
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  for (const text of ['Please pay 100', 'Thanks']) {
    void ben.chats.sending.send(ada.id, text);
    await people.until('it is read', () => ada.news.includes(text));
    await people.clock.advance(5000);
  }
  const readAll = async () => {
    ada.chats.threads.open(ben.id);
    await people.clock.advance(5000);
    ada.chats.threads.loadOlder(ben.id);
    await people.clock.advance(5000);
    return ada.reads(ben.id);
  };
  people.lies.lie('dm-history', (frame) => {
    const messages = frame.messages as { readonly ts: number }[];
    const moved = (ms: number) => messages.map((message) => ({ ...message, ts: message.ts + ms }));
    return [{ ...frame, messages: [...moved(-60_000), ...messages, ...messages, ...moved(1000)] }];
  });
  expect(await readAll()).toEqual(['Thanks']);
  people.lies.behave();
  expect(await readAll()).toEqual(['Please pay 100', 'Thanks']);
});

test('what one friend wrote never shows as written by another, whatever ids the server gives', async () => {
  const people = createPeople();
  const ben = await people.settled('Ben');
  const friends = [await people.settled('Ada'), await people.settled('Cem')];
  for (const { chats, account } of friends) {
    void chats.sending.send(ben.id, `from ${account.displayName}`);
    await people.until('Ben hears', () => ben.news.includes(`from ${account.displayName}`));
  }
  const [first, second] = ben.heard.flatMap(({ type, message }) => (type === 'dm' ? [message as Frame] : []));
  const { id, envelope } = first!;
  const page = { type: 'dm-history', secret: true, withUserId: friends[1]!.id, hasMore: false };
  ben.hear({ ...page, messages: [{ ...second, id }] });
  ben.hear({ type: 'dm-edited', messageId: id, envelope, editedAt: people.clock.now() });
  await people.clock.advance(1000);
  expect(friends.map((friend) => ben.reads(friend.id))).toEqual([['from Ada'], ['[wrong-thread]']]);
});

test('a message with the id of one in another thread is shown, and so are its edits', async () => {
  const people = createPeople();
  const ben = await people.settled('Ben');
  const friends = [await people.settled('Ada'), await people.settled('Cem')];
  const reads = () => friends.map((friend) => ben.reads(friend.id));
  // A server that was set back gives ids again.
  people.lies.lie('dm', ({ message, ...frame }) => [
    { ...frame, message: { ...(message as Frame), id: 'again' } },
  ]);
  for (const { chats, account } of friends) {
    void chats.sending.send(ben.id, `from ${account.displayName}`);
    await people.until('Ben hears', () => ben.news.includes(`from ${account.displayName}`));
  }
  expect(reads()).toEqual([['from Ada'], ['from Cem']]);
  for (const { type, message } of [...ben.heard]) {
    if (type !== 'dm') continue;
    const { envelope } = message as Frame;
    ben.hear({ type: 'dm-edited', messageId: 'again', envelope, editedAt: people.clock.now() });
    await people.clock.advance(1000);
    expect(reads()).toEqual([['from Ada'], ['from Cem']]);
  }
});

test('a message that the server also names in another friend’s thread can be read in its own', async () => {
  const people = createPeople();
  const [ada, ben, cat] = [
    await people.settled('Ada'),
    await people.settled('Ben'),
    await people.settled('Cat'),
  ];
  ada.cut();
  void ben.chats.sending.send(ada.id, 'one');
  await people.until('it is sent', () => ben.reads(ada.id).join() === 'one');
  const [row] = ben.chats.state.byPeer.get(ada.id)!.messages;
  people.lies.mixIn([{ ...row, fromUserId: cat.id }]);
  ada.connect();
  ada.chats.threads.open(cat.id);
  await people.until('it stands there, too', () => ada.reads(cat.id).length === 1);
  people.lies.behave();
  ada.chats.threads.open(ben.id);
  await people.until('it is read', () => ada.reads(ben.id).join() === 'one');
  expect(ada.reads(cat.id)).not.toContain('one');
});

test.each([
  ['below a newer question', 'Yes', DAY_MS],
  ['below an older question', 'Yes', -DAY_MS],
  ['below a newer question after an edit', 'Yes!', DAY_MS],
])('an answer that the server moves %s bears a note', async (_where, text, moved) => {
  const people = createPeople();
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  void ben.chats.sending.send(ada.id, 'Yes');
  await people.until('it is sent', () => ben.reads(ada.id).join() === 'Yes');
  const { id, ts } = ben.chats.state.byPeer.get(ada.id)!.messages[0]!;
  if (text !== 'Yes') await ben.chats.editing.edit(ada.id, id, text);
  await people.until('it is read', () => ada.reads(ben.id).join() === text);
  people.lies.lie('dm-history', ({ messages, ...frame }) => [
    { ...frame, messages: [{ editedAt: ts, ...(messages as Frame[])[0], ts: ts + moved }] },
  ]);
  ada.chats.threads.open(ben.id);
  await people.clock.advance(1000);
  const [row] = ada.chats.state.byPeer.get(ben.id)!.messages;
  expect(row).toMatchObject({ body: text, ts: ts + moved, secretRow: { warnings: ['skew'] } });
});

test('a yes to forwarding that the server dates ahead gives way to a later no', async () => {
  const people = createPeople();
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const chats = [
    [ada, ben],
    [ben, ada],
  ] as const;
  for (const [phone, { id }] of chats) {
    phone.chats.threads.open(id);
    await people.until('they know one another', () => phone.chats.sendBlock(id) === null);
    void phone.chats.sending.setAllowForwardOut(id, true);
  }
  const mayForward = () => ada.chats.consent.isAllowed(ben.id);
  await people.until('both allow it', mayForward);
  people.lies.lie('dm-history', ({ messages, ...frame }) => [
    {
      ...frame,
      messages: (messages as Frame[]).map((row) => ({ ...row, editedAt: Number(row.ts) + DAY_MS })),
    },
  ]);
  ada.chats.threads.open(ben.id);
  await people.clock.advance(1000);
  void ben.chats.sending.setAllowForwardOut(ada.id, false);
  await people.until('he no longer does', () => !mayForward());
});

test('made-up keys are told apart from those that came and went before anybody saw them', async () => {
  const people = createPeople();
  const [ada, ben] = [await people.settled('Ada'), await people.settled('Ben')];
  const reads = (phone: Phone, texts: string) =>
    people.until(`she reads ${texts}`, () => phone.reads(ben.id).join() === texts);
  void ada.chats.sending.send(ben.id, 'hello');
  await people.until('it is read', () => ben.news.length === 1);
  ada.chats.threads.open(ben.id);
  ada.cut();
  for (const text of ['one', 'two']) {
    await people.clock.advance(5000);
    expect(await people.outcome(ben.identity.ownDevices.startFresh())).toEqual({ ok: true });
    void ben.chats.sending.send(ada.id, text);
    await people.until('it is sent', () => ben.chats.state.pending.length === 0);
  }
  ada.connect();
  await reads(ada, 'hello,[earlier],[pending]');
  await people.outcome(ada.identity.contacts.acceptChange(ben.id));
  await reads(ada, 'hello,[earlier],two');
  await people.clock.advance(DAY_MS);
  people.lies.lie('dm', (frame) => [disguised(frame, false)]);
  void ben.chats.sending.send(ada.id, 'three');
  await reads(ada, 'hello,[earlier],two,[unknown-device]');
  ada.end();
  people.lies.behave();
  people.lies.lie('dm-history', ({ messages, ...frame }) => {
    const [last, ...others] = (messages as Frame[]).toReversed();
    const { message } = disguised({ type: 'dm', message: last }, false);
    return [{ ...frame, messages: [...others.reverse(), message] }];
  });
  const again = people.phone(ada.account, ada.kept);
  await people.until('she is back', () => people.isReady(again));
  again.chats.threads.open(ben.id);
  await reads(again, 'hello,[earlier],two,[unknown-device]');
});

test('no frame, however odd, stops the chats', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const people = createPeople();
  const { ada, ben } = await talk(people, () => {});
  const frames = [...new Map(ada.heard.map((frame) => [frame.type, frame])).values()];
  for (const [at, frame] of frames.entries()) {
    if (frame.type === 'auth-ok') continue;
    for (const odd of bent(frame, 150, at))
      if (odd && typeof odd === 'object') ada.hear({ ...odd, type: frame.type });
    await people.clock.advance(1000);
  }
  expect(warned.mock.calls.filter(([text]) => String(text).includes('failed on'))).toEqual([]);
  warned.mockRestore();
  ada.cut();
  ada.connect();
  await people.clock.advance(1000);
  if (ada.identity.state.contacts.get(ben.id)?.state === 'tampered') {
    await people.outcome(ada.identity.contacts.reverify(ben.id));
  }
  void ben.chats.sending.send(ada.id, 'still there?');
  await people.until('it goes on', () => ada.news.includes('still there?'));
});
