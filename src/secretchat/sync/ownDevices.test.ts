import { beforeEach, expect, test } from 'vitest';
import { SECRET_CHAIN_PAGE } from '../../e2e/limits';
import type { Frame } from '../../vocabulary/chat/outbox';
import { createPeople, type People, type Phone } from '../doubles/people';
import { secretHostErrorText, secretRefusalText } from '../texts/dialogs';
import { certifiedView } from './syncState';

let people: People;
let ada: Phone;
let sdId: string;
beforeEach(async () => {
  people = createPeople();
  ada = await people.settled('Ada');
  const other = await people.letIn(ada);
  sdId = certifiedView(other.identity.state.vault)!.sdId;
});

const isOut = ({ identity }: Phone): boolean => {
  const vault = certifiedView(identity.state.vault);
  return vault?.devices.length === 1 && vault.devices[0]!.sdId !== sdId;
};

test('a removal lost with the connection goes out on the next one, without asking again', async () => {
  ada.cutAt('secret-roster-publish');
  expect(await people.outcome(ada.identity.ownDevices.remove(sdId))).toBe('later');
  ada.connect();
  await people.until('it is out', () => isOut(ada));
  expect(await people.outcome(ada.identity.ownDevices.remove(sdId))).toBe('ok');
  expect(ada.asked.filter(({ kind }) => kind === 'remove')).toHaveLength(1);
});

test('a removal that is sent late keeps the recovery key that another device has saved meanwhile', async () => {
  const third = await people.letIn(ada);
  ada.cutAt('secret-roster-publish');
  await people.outcome(ada.identity.ownDevices.remove(sdId));
  const key = await people.outcome(third.identity.recovery.show());
  expect(await people.outcome(third.identity.recovery.save())).toBe('saved');
  ada.connect();
  const isListed = () =>
    certifiedView(ada.identity.state.vault)?.devices.some((device) => device.sdId === sdId);
  await people.until('it is out', () => isListed() === false);
  const empty = people.phone(ada.account);
  await people.until('it is signed in', () => empty.identity.state.ownSettled);
  expect(await people.outcome(empty.identity.restore({ code: key!.code }))).toMatchObject({ kind: 'ok' });
});

test('phones follow more changes to the account than fit on a page: one that was away, and one that is let in', async () => {
  const ben = await people.settled('Ben');
  const away = await people.letIn(ada);
  away.chats.threads.open(ben.id);
  await people.until('it may write', () => away.chats.sendBlock(ben.id) === null);
  away.cut();
  void away.chats.sending.send(ben.id, 'early');
  for (let count = 0; count <= SECRET_CHAIN_PAGE; count++) {
    await people.outcome(ada.identity.recovery.show());
    expect(await people.outcome(ada.identity.recovery.save())).toBe('saved');
  }
  await people.clock.advance(1_200_000);
  void away.chats.sending.send(ben.id, 'late');
  let pages = 0;
  people.lies.lie('secret-roster', (frame) => {
    pages += frame.userId === ada.id ? 1 : 0;
    // The server is too busy for the second page, and the messages must not fail over that.
    return [pages === 2 ? { type: 'secret-roster-refused', userId: ada.id, reason: 'rate-limited' } : frame];
  });
  away.connect();
  await people.until('its messages arrive', () => ben.news.length === 2);
  await people.letIn(ada);
});

test('a recovery key can be saved right after a fresh start', async () => {
  expect(await people.outcome(ada.identity.ownDevices.startFresh())).toEqual({ ok: true });
  expect(certifiedView(ada.identity.state.vault)?.v2).toBe(true);
  await people.outcome(ada.identity.recovery.show());
  expect(await people.outcome(ada.identity.recovery.save())).toBe('saved');
});

test('a device that is let in learns the account’s earlier identities once, not on each connection', async () => {
  expect(await people.outcome(ada.identity.ownDevices.startFresh())).toEqual({ ok: true });
  for (let lost = 0; lost < 3; lost++) {
    const stolen = certifiedView((await people.letIn(ada)).identity.state.vault)!;
    expect(await people.outcome(ada.identity.ownDevices.lostOrStolen([stolen.sdId]))).toBe('ok');
  }
  const tablet = await people.letIn(ada);
  tablet.cut();
  const before = tablet.wire.length;
  tablet.connect();
  await people.clock.advance(5000);
  const asked = tablet.wire.slice(before).filter(({ type }) => type === 'secret-roster-req');
  expect(asked).toHaveLength(1);
});

test('a device counts as removed when the account no longer lists it, not when the server says so', async () => {
  let before: Frame | null = null;
  people.lies.lie('secret-roster', (frame) => {
    before ??= frame;
    return [before];
  });
  expect(await people.outcome(ada.identity.ownDevices.remove(sdId))).toBe('later');
  expect(ada.heard.findLast(({ type }) => type === 'secret-result')).toMatchObject({
    op: 'roster',
    ok: true,
  });
});

test('a stolen phone is shut out even if the connection breaks as it is reported, and the app ends', async () => {
  ada.cutAt('secret-identity-reset');
  void ada.identity.ownDevices.lostOrStolen([sdId]);
  await people.until('the report is lost', () => ada.wire.at(-1)?.type === 'secret-identity-reset');
  ada.end();
  const again = people.phone(ada.account, ada.kept);
  await people.until('it is shut out', () => isOut(again));
  expect(again.asked).toEqual([]);
});

test.each([
  ['another one lets it in', 'remove', 'secret-roster-publish'],
  ['another one lets it in', 'lostOrStolen', 'secret-identity-reset'],
  ['the recovery key restores it', 'remove', 'secret-roster-publish'],
] as const)(
  'once %s, a removed phone no longer removes others, as it had set out to (%s)',
  async (wayBack, way, type) => {
    const key = await people.outcome(ada.identity.recovery.show());
    await people.outcome(ada.identity.recovery.save());
    const tablet = await people.letIn(ada);
    const [phone, own] = [ada, tablet].map(({ identity }) => certifiedView(identity.state.vault)!.sdId);
    tablet.cutAt(type);
    const { ownDevices } = tablet.identity;
    await people.outcome(way === 'remove' ? ownDevices.remove(phone!) : ownDevices.lostOrStolen([phone!]));
    expect(await people.outcome(ada.identity.ownDevices.remove(own!))).toBe('ok');
    tablet.connect();
    await people.until('it is out', () => tablet.identity.state.vault?.kind === 'device');
    if (wayBack === 'another one lets it in') await people.letIn(ada, tablet);
    else {
      tablet.person.answer = async ({ kind }) => (kind === 'restore' ? { removeOthers: false } : true);
      await people.outcome(tablet.identity.restore({ code: key!.code }));
    }
    const asked = tablet.asked.length;
    tablet.cut();
    tablet.connect();
    await people.clock.advance(200_000);
    expect(certifiedView(tablet.identity.state.vault)?.devices.map(({ sdId }) => sdId)).toContain(phone);
    expect(tablet.asked.slice(asked)).toEqual([]);
  },
);

test.each([
  ['removal', 'secret-roster-publish', 'roster', (phone: Phone) => phone.identity.ownDevices.remove(sdId)],
  [
    'loss',
    'secret-identity-reset',
    'reset',
    (phone: Phone) => phone.identity.ownDevices.lostOrStolen([sdId]),
  ],
] as const)('a %s that a busy server refuses is sent again by itself', async (_, type, op, act) => {
  people.hub.mischief.answer(type, () => ({
    type: 'secret-result',
    op,
    ok: false,
    refused: 'rate-limited',
  }));
  expect(await people.outcome(act(ada))).toBe('later');
  await people.until('it is out', () => isOut(ada));
  expect(ada.asked.filter(({ kind }) => kind === 'remove' || kind === 'lost')).toHaveLength(1);
});

test('a device that was removed before its own removal of another landed says that the other one stays', async () => {
  const third = await people.letIn(ada);
  ada.cutAt('secret-roster-publish');
  await people.outcome(ada.identity.ownDevices.remove(sdId));
  const own = certifiedView(ada.identity.state.vault)!.sdId;
  expect(await people.outcome(third.identity.ownDevices.remove(own))).toBe('ok');
  ada.connect();
  await people.until('it is told', () => ada.identity.state.notRemoved[0]?.sdId === sdId);
  ada.identity.ownDevices.dismissNotRemoved();
  await people.until('it is over', () => people.isReady(third));
  expect(await ada.vault.removalsLeft(ada.id)).toEqual([]);
});

test('a device that was taken off the account says that it can remove none, not that the person cancelled', async () => {
  const third = await people.letIn(ada);
  const own = certifiedView(ada.identity.state.vault)!.sdId;
  expect(await people.outcome(third.identity.ownDevices.remove(own))).toBe('ok');
  await people.until('it is off', () => ada.identity.state.vault?.kind === 'device');
  expect(await people.outcome(ada.identity.ownDevices.remove(sdId))).toBe('not-claimed');
});

test('a vault that could not be read for a moment is asked again', async () => {
  ada.cut();
  ada.kept.store.broken = true;
  ada.connect();
  await people.until('it says so', () => ada.identity.state.vaultError);
  ada.kept.store.broken = false;
  await people.until('it goes on', () => people.isReady(ada) && !ada.identity.state.vaultError);
});

test('removing the secret chats from a phone also removes the messages that wait to be sent', async () => {
  const ben = await people.settled('Ben');
  void ada.chats.sending.send(ben.id, 'one');
  await people.until('it arrives', () => ada.reads(ben.id).length === 1);
  ada.cut();
  const [row] = ada.chats.state.byPeer.get(ben.id)!.messages;
  await people.outcome(ada.chats.editing.edit(ben.id, row!.id, 'the code is 4711'));
  void ada.chats.sending.send(ben.id, 'the door is open');
  expect(JSON.stringify(ada.kept.outbox)).toContain('4711');
  await people.outcome(ada.identity.ownDevices.leave());
  await people.until('nothing is kept', () => ada.kept.outbox === null);
});

test('a removal that the server refuses for good is told of once', async () => {
  const refuse = () => {
    people.hub.mischief.answer('secret-roster-publish', () => {
      refuse();
      return { type: 'secret-result', op: 'roster', ok: false, refused: 'invalid' };
    });
  };
  const told = new Set<unknown>();
  ada.identity.subscribe(() => {
    const { notRemoved } = ada.identity.state;
    if (notRemoved.length > 0) told.add(notRemoved);
  });
  const reconnect = async () => {
    ada.cut();
    const before = ada.heard.length;
    const isNew = () => ada.heard.slice(before).some(({ type }) => type === 'auth-ok');
    ada.connect();
    await people.until('it is settled', () => isNew() && ada.identity.state.ownSettled);
  };
  refuse();
  expect(await people.outcome(ada.identity.ownDevices.remove(sdId))).toBe('invalid');
  await reconnect();
  expect(told.size).toBe(0);

  ada.cutAt('secret-roster-publish');
  await people.outcome(ada.identity.ownDevices.remove(sdId));
  for (let connections = 0; connections < 3; connections++) await reconnect();
  expect(told.size).toBe(1);
  ada.identity.ownDevices.dismissNotRemoved();
  await reconnect();
  expect(told.size).toBe(1);
});

test.each([
  ['no line', () => ada.cut()],
  [
    'a line on which nothing comes',
    () => {
      people.lies.lie('secret-roster', () => []);
      people.lies.lie('secret-result', () => []);
    },
  ],
])('with %s, the secret chats are still removed from the phone, and soon', async (_, breakLine) => {
  breakLine();
  const from = people.clock.now();
  await people.outcome(ada.identity.ownDevices.leave());
  expect(people.clock.now() - from).toBeLessThan(6000);
  expect(ada.identity.state.vault).toEqual({ kind: 'none' });
});

test('a server that is slow to answer still learns that the phone has left the secret chats', async () => {
  const other = await people.letIn(ada);
  const left = certifiedView(ada.identity.state.vault)!.sdId;
  for (const type of ['secret-roster', 'secret-result']) people.lies.lie(type, () => []);
  await people.outcome(ada.identity.ownDevices.leave());
  people.lies.behave();
  other.cut();
  other.connect();
  const devices = () => certifiedView(other.identity.state.vault)?.devices ?? [];
  await people.until('it is off the list', () => devices().every((device) => device.sdId !== left));
  expect(devices()).toHaveLength(2);
});

test('who disowned the present keys is told to start fresh, and not that a removal was cancelled or is on its way', async () => {
  await people.outcome(ada.identity.alerts.answerKeysChanged(false));
  const { ownDevices, approving } = ada.identity;
  for (const removal of [ownDevices.remove(sdId), ownDevices.lostOrStolen([sdId])]) {
    expect(secretRefusalText(await people.outcome(removal))).toContain('Start fresh');
  }
  const refused = await people.outcome(approving.approvePair()).catch(({ message }) => message);
  expect(secretHostErrorText(refused)).toContain('Start fresh');
});
