import { afterEach, beforeEach, expect, test } from 'vitest';
import { b64u } from '../../src/e2e/bytes';
import { recoveryOf, seedOf, startV2, successorOf, xPubOf } from '../../src/e2e/doubles/accounts';
import { aikPubOf, secretDeviceKeysFrom } from '../../src/e2e/keys';
import { decodeHeaderB64, newMessageUuid } from '../../src/e2e/message/header';
import { signMessage } from '../../src/e2e/message/messageKeys';
import { sealMessage } from '../../src/e2e/message/sealMessage';
import { rosterDeviceOf } from '../../src/e2e/roster/rosterDevice';
import type { RosterDevice, SecretRosterV2 } from '../../src/e2e/roster/rosterTypes';
import { signRosterV2, VIA } from '../../src/e2e/roster/rosterV2';
import { signClaim, signVeto } from '../../src/e2e/roster/statements';
import { DAY_MS } from '../../src/vocabulary/dates/calendar';
import { type Practice, post, startPractice } from '../practiceDevice';
import { dishonestyOf } from './dishonesty';
import { secretsOf, secretThreadsIn } from './secretRecords';

let practice: Practice;
beforeEach(async () => {
  practice = await startPractice();
});
afterEach(() => practice.end());

/** Signs a device in. Its keys are made from `n`, so that each number is another device. */
async function join(name: string, n: number) {
  const device = await practice.join(name);
  const keys = secretDeviceKeysFrom(seedOf(n), seedOf(n));
  const entry = (addedEpoch: number, via: number): RosterDevice => ({
    ...rosterDeviceOf(keys, `Device ${n}`, 'android', 1_700_000_000_000, addedEpoch),
    via,
  });
  const { sdId } = entry(1, VIA.first);
  const claimSig = () => signClaim(keys.edSk, device.id, device.sessionId, sdId, device.secretNonce);
  const claim = async () => {
    device.send('secret-device-claim', { sdId, sig: claimSig() });
    return device.next('secret-claimed');
  };
  const write = async (type: string, fields: object) => {
    device.send(type, fields as Record<string, unknown>);
    return device.next('secret-result');
  };
  return { ...device, keys, entry, sdId, claimSig, claim, write };
}
type Device = Awaited<ReturnType<typeof join>>;

const first = (device: Device, seed: number): SecretRosterV2 => ({
  ...startV2,
  userId: device.id,
  aikPub: b64u(aikPubOf(seedOf(seed))),
  devices: [device.entry(1, VIA.first)],
  hk: { hkPub: xPubOf(seed + 100), hkEpoch: 1 },
});

async function setUp(name: string, n: number) {
  const device = await join(name, n);
  const start = first(device, n);
  const fields = { ...signRosterV2(start, seedOf(n)), claimSig: device.claimSig() };
  expect(await device.write('secret-identity-publish', fields)).toMatchObject({ op: 'publish', ok: true });
  return { device, start, fields };
}
type Person = Awaited<ReturnType<typeof setUp>>;

function sealed(from: Person, to: Person, text: string, edits = { uuid: newMessageUuid(), editSeq: 0 }) {
  const message = sealMessage({
    kind: edits.editSeq ? 'edit' : 'send',
    ...edits,
    sentAt: Date.now(),
    from: { userId: from.device.id, sdId: from.device.sdId, aikPub: from.start.aikPub, epoch: 1 },
    to: { userId: to.device.id, aikPub: to.start.aikPub, epoch: 1 },
    audience: [...from.start.devices, ...to.start.devices],
    payload: { text, allowForwardOut: false },
  });
  const { headerB64: header, headerBytes, ct, ctHash, wraps } = message;
  const sig = signMessage({ edSk: from.device.keys.edSk, headerBytes, ctHash });
  return { toUserId: to.device.id, header, ct, sig, wraps, clientNonce: newMessageUuid() };
}

test('a sealed message reaches both people, each device with its own key, and the server can read none of it', async () => {
  const [ada, ben] = [await setUp('ada', 1), await setUp('ben', 2)];
  const sent = sealed(ada, ben, 'the alarm code is 4711');
  ada.device.send('secret-dm-send', sent);
  const echo = await ada.device.next('dm');
  const { message } = await ben.device.next('dm');
  expect([echo.message.clientNonce, message.clientNonce]).toEqual([sent.clientNonce, undefined]);
  expect(message.envelope.wrap).toBe(sent.wraps.find(({ sdId }) => sdId === ben.device.sdId)!.wrap);

  ada.device.send('dm-history-req', { secret: true, withUserId: ben.device.id });
  const history = await ada.device.next('dm-history');
  expect(history).toMatchObject({ secret: true, messages: [{ id: message.id }] });
  expect(history.messages[0]).not.toHaveProperty('clientNonce');
  expect(JSON.stringify([...secretThreadsIn(practice.world).values()])).not.toContain('4711');
});

test('a message counts as delivered once a device that can open it has received it', async () => {
  const [ada, ben] = [await setUp('ada', 1), await setUp('ben', 2)];
  const isDelivered = async () =>
    (await ada.device.settle()).some((f) => f.type === 'dm-receipt' && f.state === 'delivered');
  ada.device.send('secret-dm-send', sealed(ada, ben, 'one'));
  expect(await isDelivered()).toBe(true);
  ben.device.close();
  await ada.device.next('presence', (f) => f.userId === ben.device.id && f.status === 'offline');
  // This phone hasn't been linked to the secret chats yet.
  await (await join('ben', 3)).claim();
  ada.device.send('secret-dm-send', sealed(ada, ben, 'two'));
  expect(await isDelivered()).toBe(false);
  await (await join('ben', 2)).claim();
  expect(await isDelivered()).toBe(true);
});

test('a blocked person can only delete their own secret messages', async () => {
  const [ada, ben] = [await setUp('ada', 1), await setUp('ben', 2)];
  const sent = sealed(ada, ben, 'one');
  ada.device.send('secret-dm-send', sent);
  const { id: messageId } = (await ben.device.next('dm')).message;
  const { uuid } = decodeHeaderB64(sent.header).header;
  const edit = { ...sealed(ada, ben, 'two', { uuid, editSeq: 1 }), messageId };
  ben.device.send('block-user', { userId: ada.device.id });
  await ben.device.settle();
  ada.device.send('secret-dm-edit', edit);
  ada.device.send('dm-react', { messageId, emoji: '👍', add: true });
  ada.device.send('dm-pin', { messageId, pinned: true });
  await ada.device.settle();
  expect((await ben.device.settle()).map(({ type }) => type)).toEqual(['pong']);
  ada.device.send('dm-delete', { messageId });
  await ben.device.next('dm-deleted');
});

test('a message that does not fit the device lists is refused with its reason', async () => {
  const [ada, ben] = [await setUp('ada', 1), await setUp('ben', 2)];
  const good = sealed(ada, ben, 'hello');
  const refusals = [
    [{ ...good, toUserId: practice.userId('emil') }, 'not-friends'],
    [{ ...good, toUserId: practice.userId('cleo') }, 'secret-no-identity'],
    [{ ...good, sig: sealed(ada, ben, 'other').sig }, 'secret-unavailable'],
    [{ ...good, wraps: good.wraps.slice(1) }, 'secret-unavailable'],
  ] as const;
  for (const [frame, reason] of refusals) {
    ada.device.send('secret-dm-send', frame);
    expect(await ada.device.next('dm-rejected')).toMatchObject({ reason });
  }
  const again = await ada.device.write('secret-identity-publish', {
    ...signRosterV2(first(ada.device, 9), seedOf(9)),
    claimSig: ada.device.claimSig(),
  });
  expect(again).toMatchObject({ ok: false, refused: 'exists' });

  const next = signRosterV2(successorOf(ben.start, { recovery: recoveryOf(50, 2) }), seedOf(2));
  expect(await ben.device.write('secret-roster-publish', next)).toMatchObject({ ok: true });
  expect(await ben.device.write('secret-roster-publish', next)).toMatchObject({ ok: true });
  const late = signRosterV2(successorOf(ben.start, { recovery: recoveryOf(51, 2) }), seedOf(2));
  expect(await ben.device.write('secret-roster-publish', late)).toMatchObject({ refused: 'stale' });
  ada.device.send('secret-dm-send', good);
  expect(await ada.device.next('dm-rejected')).toMatchObject({ reason: 'secret-stale' });
});

test('only listed devices speak for an account, and a removed one no longer does', async () => {
  const { device: phone, start } = await setUp('ada', 1);
  const tablet = await join('ada', 3);
  expect(await tablet.claim()).toMatchObject({ refused: 'unknown' });
  const added = successorOf(start, { devices: [...start.devices, tablet.entry(2, VIA.scan)] });
  const signed = signRosterV2(added, seedOf(1));
  expect(await tablet.write('secret-roster-publish', signed)).toMatchObject({ refused: 'not-claimed' });
  expect(await phone.write('secret-roster-publish', signed)).toMatchObject({ ok: true });
  expect((await tablet.claim()).refused).toBeUndefined();

  const hk = { hkPub: xPubOf(77), hkEpoch: 3 };
  const removed = signRosterV2(successorOf(added, { devices: start.devices, hk }), seedOf(1));
  expect(await phone.write('secret-roster-publish', removed)).toMatchObject({ ok: true });
  tablet.send('secret-pair-ticket-req');
  expect(await tablet.next('secret-pair-ticket')).toMatchObject({ refused: 'not-claimed' });
  phone.send('secret-status-req');
  expect(await phone.next('secret-status')).toMatchObject({ devices: [{ sdId: phone.sdId, v2: false }] });
});

test('a reset that nobody vouches for waits three days, in which a device of the account stops it', async () => {
  const { device: phone, start } = await setUp('ada', 1);
  const thief = await join('ada', 4);
  const fresh = first(thief, 4);
  const ask = () =>
    thief.write('secret-identity-reset', { ...signRosterV2(fresh, seedOf(4)), claimSig: thief.claimSig() });
  const currentAik = () => secretsOf(practice.world.accounts.get(phone.id)!).identities.at(-1)!.aikPub;
  expect((await ask()).landsAt).toBeGreaterThan(Date.now() + 2 * DAY_MS);
  const { notice } = await phone.next('secret-notice', ({ notice: n }) => n.kind === 'reset-requested');
  const veto = (seed: number) =>
    post(practice.server, '/secret/reset-veto', {
      userId: phone.id,
      resetId: notice.resetId,
      sig: signVeto(seedOf(seed), phone.id, notice.resetId),
    });
  expect(await veto(4)).toMatchObject({ status: 403 });
  expect(await veto(1)).toMatchObject({ ok: true });
  practice.pass(4 * DAY_MS);
  await phone.settle();
  expect(currentAik()).toBe(start.aikPub);

  await ask();
  practice.pass(4 * DAY_MS);
  await thief.next('secret-notice', ({ notice: n }) => n.kind === 'reset-landed');
  expect(currentAik()).toBe(fresh.aikPub);
  thief.send('secret-roster-req', { userId: phone.id, aikPub: start.aikPub, sinceEpoch: 1 });
  expect(await thief.next('secret-roster')).toMatchObject({ entries: [], chainAikPub: start.aikPub });
});

test('the server cheats as a test tells it to, and is honest again afterwards', async () => {
  const [ada, ben] = [await setUp('ada', 1), await setUp('ben', 2)];
  const lies = dishonestyOf(practice.server.hub);
  const ask = async (times = 1) => {
    for (let i = 0; i < times; i++) ada.device.send('secret-roster-req', { userId: ben.device.id });
    return (await ada.device.settle()).filter(({ type }) => type === 'secret-roster');
  };
  const [honest] = await ask();
  lies.repeat('secret-roster');
  expect(await ask()).toEqual([honest, honest]);
  lies.behave();
  lies.holdBack('secret-roster');
  expect(await ask()).toEqual([]);
  lies.behave();
  lies.release();
  expect(await ask()).toEqual([honest, honest]);
  lies.showOldRosters(1);
  expect(await ask()).toMatchObject([{ entries: [], current: honest!.current }]);
  lies.behave();
  lies.neverEnd('secret-roster');
  expect(await ask()).toMatchObject([{ more: true }]);
  lies.behave();
  lies.forge('secret-roster', 'sig');
  const [forged] = (await ask()) as unknown as { entries: { roster: string; sig: string }[] }[];
  const [real] = honest!.entries as { roster: string; sig: string }[];
  expect(forged!.entries[0]!.roster).toBe(real!.roster);
  expect(forged!.entries[0]!.sig).not.toBe(real!.sig);
});
