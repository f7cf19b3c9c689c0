import { createHash } from 'node:crypto';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { b64u } from '../../src/e2e/bytes';
import {
  cmkKcv,
  cmkWrapForDevice,
  generateCmk,
  openCmkWrap,
  openContentKeyToEnvelope,
} from '../../src/e2e/mediaKeys/channelKeys';
import { serializeKeyEnvelope } from '../../src/e2e/mediaKeys/contentKey';
import { generateDeviceKeyPair, openWrapToEnvelope, rewrap } from '../../src/e2e/mediaKeys/mediaWrap';
import { sealSendWraps, sendKeysFor } from '../../src/e2e/mediaKeys/sendKeys';
import { DAY_MS } from '../../src/vocabulary/dates/calendar';
import { communitiesIn } from '../communities/communityRecords';
import { type Practice, startPractice } from '../practiceDevice';
import { mediaLimitsIn } from './mediaRecords';
import { openCopy } from './openCopy';
import { seedPictures } from './seedPictures';

let practice: Practice;
beforeEach(async () => {
  practice = await startPractice();
});
afterEach(() => practice.end());

const keyEnvelope = serializeKeyEnvelope({ key: new Uint8Array(32).fill(7), chunkSize: 65_536 });
const cipher = Buffer.alloc(1016, 'sealed ');
const item = {
  mime: 'image/webp',
  bytes: 1000,
  cipherSize: cipher.length,
  sha256: createHash('sha256').update('picture').digest('hex'),
};
const attachment = { ...item, kind: 'image', name: 'lake.webp', w: 40, h: 30 };

/** Somebody's device, with its key known to the server. */
async function join(name: string) {
  const device = await practice.join(name);
  const { secretKey, publicKey } = generateDeviceKeyPair();
  device.send('device-key-register', { pub: b64u(publicKey) });
  const { keyId } = await device.next('device-key-registered');
  return { ...device, keyId, secretKey, publicKey };
}
type Device = Awaited<ReturnType<typeof join>>;

const put = async ({ url, headers }: { url: string; headers: Record<string, string> }, body = cipher) =>
  (await fetch(url, { method: 'PUT', headers, body })).status;

async function askUpload(from: Device, conversationRef: string, fields = {}) {
  from.send('media-upload-request', { conversationRef, items: [item], ...fields });
  return from.next('media-upload-grant');
}

/** Sends a picture to a friend as the app does, and returns its message. */
async function sendPicture(from: Device, toUserId: string, fields = {}, bytes = item.bytes) {
  const asked = { items: [{ ...item, bytes }], ...fields };
  const { items, ...target } = await askUpload(from, `dm:${toUserId}`, asked);
  const [{ mediaId }] = items;
  if (items[0].url) expect(await put(items[0])).toBe(200);
  from.send('dm-send', {
    toUserId,
    clientNonce: mediaId,
    attachments: [{ ...attachment, bytes, mediaId }],
    ...(items[0].url ? await sendKeysFor(target, [{ mediaId, keyEnvelope }]) : {}),
  });
  const { message } = await from.next('dm', (f) => f.message.clientNonce === mediaId);
  return { mediaId, messageId: message.id, message };
}

// biome-ignore lint/suspicious/noExplicitAny: a test says by its expectation what a frame holds
async function fetchMedia(by: Device, mediaId: string): Promise<any> {
  by.send('media-fetch', { mediaId });
  return (await by.settle()).find(({ type }) => type === 'media-url' || type === 'media-unavailable');
}

test('a picture is uploaded whole, and can be downloaded in parts until its link expires', async () => {
  const [ada, ben, emil] = [await join('ada'), await join('ben'), await join('emil')];
  const { mediaId, message } = await sendPicture(ada, ben.id);
  const { cipherSize: _cipherSize, ...shown } = attachment;
  expect(message.attachments).toEqual([{ ...shown, mediaId, retention: '30d' }]);
  const { url, wrap } = await fetchMedia(ben, mediaId);
  expect(openWrapToEnvelope(wrap, mediaId, ben.keyId, ben.secretKey)).toBe(keyEnvelope);
  const rest = await fetch(url, { headers: { Range: 'bytes=1000-' } });
  expect([rest.status, await rest.text()]).toEqual([206, cipher.subarray(1000).toString()]);
  expect(await fetchMedia(emil, mediaId)).toMatchObject({ reason: 'not-allowed' });
  practice.pass(11 * 60_000);
  expect((await fetch(url)).status).toBe(403);
});

test('a test can slow a download down, damage it, or switch ranges off', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const { mediaId } = await sendPicture(ada, ben.id);
  const { url } = await fetchMedia(ben, mediaId);
  const { mischief } = practice.server;
  const route = 'GET /media/down/:link';
  const download = async () => Buffer.from(await (await fetch(url)).arrayBuffer());
  mischief.damage(route, 500);
  const damaged = await download();
  expect([damaged.length, damaged.equals(cipher), damaged[500]! ^ 1]).toEqual([1016, false, cipher[500]]);
  expect(await download()).toEqual(cipher);
  mischief.slowDown(route, 10_000);
  const start = performance.now();
  expect(await download()).toEqual(cipher);
  expect(performance.now() - start).toBeGreaterThan(50);
  mischief.ignoresRanges = true;
  expect((await fetch(url, { headers: { Range: 'bytes=1000-' } })).status).toBe(200);
});

describe('the server does not take', () => {
  test.each([
    ['too many bytes', { size: 1017 }, 413],
    ['too few bytes', { size: 1015 }, 413],
    ['an upload without its permit', { headers: { 'X-Permit': 'x' } }, 403],
  ])('%s', async (_what, { size = 1016, headers }: { size?: number; headers?: object }, status) => {
    const ada = await join('ada');
    const { items } = await askUpload(ada, `dm:${practice.userId('ben')}`);
    const grant = { ...items[0], headers: { ...items[0].headers, ...headers } };
    expect(await put(grant, Buffer.alloc(size))).toBe(status);
  });

  test('media that were not uploaded, not sealed, used before, or are said to be something else', async () => {
    const [ada, ben] = [await join('ada'), await join('ben')];
    const { mediaId: used } = await sendPicture(ada, ben.id);
    const { items, ...target } = await askUpload(ada, `dm:${ben.id}`);
    const [{ mediaId }] = items;
    const keys = await sendKeysFor(target, [{ mediaId, keyEnvelope }]);
    const whole = { toUserId: ben.id, attachments: [{ ...attachment, mediaId }], ...keys };
    const refused = async (fields: object) => {
      ada.send('dm-send', { ...whole, ...fields, clientNonce: 'n' });
      expect((await ada.next('dm-rejected')).reason).toBe('bad-attachments');
    };
    await refused({});
    await put(items[0]);
    await refused({ mediaWraps: [] });
    await refused({ attachments: [{ ...attachment, mediaId, bytes: 999 }] });
    await refused({ attachments: [{ ...attachment, mediaId: used }] });
    await refused({ toUserId: practice.userId('cleo') });
    ada.send('dm-send', { ...whole, clientNonce: 'n' });
    await ada.next('dm');
    expect(await put(items[0])).toBe(409);
  });

  test('more than a person has room for, until something is removed or it is sent for a day', async () => {
    const [ada, ben] = [await join('ada'), await join('ben')];
    mediaLimitsIn(practice.world).quotaBytes = 2500;
    const { mediaId } = await sendPicture(ada, ben.id);
    const conversationRef = `dm:${ben.id}`;
    const other = { ...item, sha256: createHash('sha256').update('other').digest('hex') };
    const refusal = async (fields: object) => {
      ada.send('media-upload-request', { conversationRef, ...fields });
      return ada.next('media-upload-refused');
    };
    // An upload that may still arrive takes room only once, however often it is requested.
    await askUpload(ada, conversationRef);
    await askUpload(ada, conversationRef);
    const full = { reason: 'quota', usedBytes: 1000, quotaBytes: 2500 };
    expect(await refusal({ items: [other] })).toMatchObject(full);
    await sendPicture(ada, ben.id, { retention: '1d' });
    expect(await refusal({ items: [other, item], retention: '1d' })).toMatchObject({ reason: 'rate' });

    ada.send('media-usage-req');
    expect((await ada.next('media-usage')).items).toMatchObject([{ mediaId, bytes: 1000 }]);
    ada.send('media-remove-server-copy', { mediaId });
    expect(await ada.next('media-usage')).toMatchObject({ removed: mediaId, usedBytes: 0, items: [] });
    expect(await fetchMedia(ben, mediaId)).toMatchObject({ reason: 'deleted' });
    await askUpload(ada, conversationRef, { items: [other] });
  });

  test('more than the quota, and it offers the largest copy first for removal', async () => {
    const [ada, ben] = [await join('ada'), await join('ben')];
    for (const bytes of [968, 1000, 984]) await sendPicture(ada, ben.id, {}, bytes);
    ada.send('media-usage-req');
    const { items } = await ada.next('media-usage');
    expect(items.map(({ bytes }: typeof item) => bytes)).toEqual([1000, 984, 968]);
  });

  test('keys that nobody could use, or that are somebody else’s', async () => {
    const [ada, ben] = [await join('ada'), await practice.join('ben')];
    ben.send('device-key-register', { pub: 'A'.repeat(43) });
    expect(await ben.next('device-key-registered')).toMatchObject({ refused: 'bad-key' });
    ben.send('device-key-register', { pub: b64u(ada.publicKey) });
    expect(await ben.next('device-key-registered')).toMatchObject({ refused: 'conflict' });
  });
});

test('a device that signs in later gets the key from another one, and nobody else does', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const { mediaId } = await sendPicture(ada, ben.id);
  const tablet = await join('ben');
  expect(await ben.next('device-key-added')).toMatchObject({ platform: 'android' });
  expect(await fetchMedia(tablet, mediaId)).toMatchObject({ reason: 'need-key' });
  // Ben's own phone is asked for the key, not Ada's.
  const { items } = await ben.next('media-key-needed');
  const [{ ownWrap, forKeyId }] = items;
  const wrap = rewrap(ownWrap, mediaId, ben.keyId, ben.secretKey, forKeyId, tablet.publicKey);
  const emil = await join('emil');
  emil.send('media-key-wrap', { items: [{ mediaId, forKeyId, wrap: ownWrap }] });
  await emil.settle();
  ben.send('media-key-wrap', { items: [{ mediaId, forKeyId, wrap }] });
  expect(await tablet.next('media-key')).toMatchObject({ mediaIds: [mediaId] });
  const given = await fetchMedia(tablet, mediaId);
  expect(openWrapToEnvelope(given.wrap, mediaId, tablet.keyId, tablet.secretKey)).toBe(keyEnvelope);
});

test('a channel has one key for its members, and a new one once somebody has left', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const club = [...communitiesIn(practice.world).values()].find((c) => c.name === 'Lakeside Club')!;
  const channelId = club.channels[0]!.id;
  const ask = (from: Device) => askUpload(from, `chan:${channelId}`, { epochs: true });
  const { items, ...target } = await ask(ada);
  expect(target.epoch).toMatchObject({ channelId, epoch: 0 });
  expect(target.epoch.devices).toHaveLength(2);
  const cmk = generateCmk();
  const commit = (by: Device, key: Uint8Array) =>
    by.send('chan-epoch-commit', {
      channelId,
      epoch: 0,
      kcv: cmkKcv(key, channelId, 0),
      wraps: [{ keyId: by.keyId, wrap: cmkWrapForDevice(key, channelId, 0, by.keyId, by.publicKey) }],
    });
  commit(ada, cmk);
  expect(await ada.next('chan-epoch-committed')).toMatchObject({ accepted: true });
  commit(ben, generateCmk());
  const kcv = cmkKcv(cmk, channelId, 0);
  expect(await ben.next('chan-epoch-committed')).toMatchObject({ accepted: false, kcv });

  const [{ mediaId }] = items;
  await put(items[0]);
  ada.send('channel-send', {
    communityId: club.id,
    channelId,
    clientNonce: 'n',
    attachments: [{ ...attachment, mediaId }],
    ...(await sendKeysFor(target, [{ mediaId, keyEnvelope }], { channelId, epoch: 0, cmk })),
  });
  await ben.next('channel-message');
  expect(await fetchMedia(ben, mediaId)).toMatchObject({ reason: 'need-key' });
  const [needed] = (await ada.next('chan-epoch-needed')).items;
  expect(needed.kcv).toBe(kcv);
  const wrap = cmkWrapForDevice(cmk, channelId, 0, ben.keyId, ben.publicKey);
  ada.send('chan-epoch-wrap', { items: [{ channelId, epoch: 0, forKeyId: needed.forKeyId, wrap }] });
  expect(await ben.next('chan-epoch-key')).toMatchObject({ kcv, wrap });
  const { epoch } = await fetchMedia(ben, mediaId);
  const opened = openCmkWrap(epoch.wrap, channelId, 0, ben.keyId, ben.secretKey);
  expect(openContentKeyToEnvelope(epoch.seal, opened, channelId, 0, mediaId)).toBe(keyEnvelope);

  ben.send('community-leave', { communityId: club.id });
  await ben.settle();
  expect((await ask(ada)).epoch).toMatchObject({ epoch: 1, devices: [{ keyId: ada.keyId }] });
  expect(await fetchMedia(ben, mediaId)).toMatchObject({ reason: 'not-allowed' });
});

test('a new phone makes a channel a new key while nobody is there to hand on the old one', async () => {
  const club = [...communitiesIn(practice.world).values()].find((c) => c.name === 'Lakeside Club')!;
  const channelId = club.channels[0]!.id;
  const epochFor = async (from: Device) =>
    (await askUpload(from, `chan:${channelId}`, { epochs: true })).epoch;
  const ada = await join('ada');
  expect(await epochFor(ada)).toMatchObject({ epoch: 0 });
  const cmk = generateCmk();
  const [kcv, wrap] = [
    cmkKcv(cmk, channelId, 0),
    cmkWrapForDevice(cmk, channelId, 0, ada.keyId, ada.publicKey),
  ];
  ada.send('chan-epoch-commit', { channelId, epoch: 0, kcv, wraps: [{ keyId: ada.keyId, wrap }] });
  await ada.next('chan-epoch-committed');
  const phone = await join('ada');
  expect(await epochFor(phone)).toMatchObject({ epoch: 0, kcv });
  ada.close();
  await vi.waitFor(async () => expect(await epochFor(phone)).toMatchObject({ epoch: 1 }));
  // The new key is made for the old phone, too.
  expect((await epochFor(phone)).devices).toHaveLength(2);
});

test('an expired picture comes back from a phone that has it', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const { mediaId, messageId } = await sendPicture(ada, ben.id, { retention: '1d' });
  practice.pass(DAY_MS);
  expect(await fetchMedia(ben, mediaId)).toMatchObject({ reason: 'expired' });
  ben.send('media-rerequest', { conversationRef: `dm:${ada.id}`, messageId, mediaId });
  expect(await ben.next('media-request-state')).toMatchObject({ state: 'waiting' });
  expect((await ada.next('media-wanted')).items).toMatchObject([{ mediaId, senderId: ada.id }]);
  ada.send('media-reserve-request', { mediaId });
  const grant = await ada.next('media-reserve-grant');
  const { reserveId, devices } = grant;
  const done = (id: string) => {
    const wraps = sealSendWraps([{ mediaId: reserveId, keyEnvelope }], devices);
    ada.send('media-reserve-done', { mediaId, reserveId: id, wraps });
  };
  done(reserveId);
  expect(await fetchMedia(ben, mediaId)).toMatchObject({ reason: 'requested' });
  await put(grant);
  done(reserveId);
  expect(await ben.next('media-request-state')).toMatchObject({ mediaId, state: 'available' });
  const { wrap, servedAs } = await fetchMedia(ben, mediaId);
  expect(openWrapToEnvelope(wrap, servedAs, ben.keyId, ben.secretKey)).toBe(keyEnvelope);

  // The phone had uploaded something else, and no other device is left to ask.
  ben.send('media-reserve-bad', { mediaId });
  expect(await ben.next('media-request-state')).toMatchObject({ mediaId, state: 'unservable' });
});

test('an unsent message takes its pictures along, and the gallery shows the others', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const [first, second] = [await sendPicture(ada, ben.id), await sendPicture(ada, ben.id)];
  ada.send('dm-delete', { messageId: second.messageId });
  expect(await ben.next('dm-deleted')).toMatchObject({ fromUserId: ada.id, mediaIds: [second.mediaId] });
  expect(await fetchMedia(ben, second.mediaId)).toMatchObject({ reason: 'deleted' });
  ben.send('media-history-req', { conversationRef: `dm:${ada.id}` });
  const page = await ben.next('media-history');
  expect(page).toMatchObject({ items: [{ messageId: first.messageId }], hasMore: false });
  expect(page).not.toHaveProperty('before');
  ben.send('media-history-req', {
    conversationRef: `dm:${ada.id}`,
    before: first.message.ts,
    beforeId: first.messageId,
  });
  expect(await ben.next('media-history')).toMatchObject({ before: first.message.ts, items: [] });
});

test('the server has neither the content nor the name of a Direct-only picture', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const { mediaId, message } = await sendPicture(ada, ben.id, { retention: 'direct' });
  expect(message.attachments).toMatchObject([{ name: '', retention: 'direct' }]);
  const ask = async (by: Device, withUserId: string) => {
    by.send('media-direct-status-req', { conversationRef: `dm:${withUserId}`, mediaIds: [mediaId] });
    return by.next('media-direct-state');
  };
  expect(await ask(ada, ben.id)).toMatchObject({
    state: 'delivered',
    delivery: [{ userId: ben.id, delivered: false }],
  });
  expect(await ask(ben, ada.id)).toEqual({ type: 'media-direct-state', mediaId, state: 'waiting' });
});

test('devices are brought together until each that wants a Direct-only picture has it', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const { mediaId } = await sendPicture(ada, ben.id, { retention: 'direct' });
  const giving = await ada.next('media-session');
  expect(giving).toMatchObject({ role: 'send', mediaId, senderId: ada.id, bytes: 1000, toOwn: false });
  const { roomId, role, requested } = await ben.next('media-session');
  expect([roomId, role, requested]).toEqual([giving.roomId, 'receive', false]);

  const finish = (by: Device, outcome: string, room: string) =>
    by.send('media-direct-done', { mediaId, roomId: room, outcome });
  finish(ben, 'failed', roomId);
  expect(await ada.next('media-session-end')).toMatchObject({ reason: 'failed', retryInMs: 5000 });
  practice.pass(5000);
  finish(ben, 'declined', (await ben.next('media-session')).roomId);
  await ada.next('media-session-end');
  practice.pass(60_000);
  ben.send('media-direct-want', { conversationRef: `dm:${ada.id}`, mediaId });
  const wanted = await ben.next('media-session');
  expect(wanted.requested).toBe(true);
  finish(ben, 'delivered', wanted.roomId);
  await ada.next('media-direct-state', (f) => f.delivery[0].delivered);

  const tablet = await join('ben');
  await tablet.next('media-session');
  ada.close();
  ben.close();
  expect(await tablet.next('media-session-end')).toMatchObject({ reason: 'left' });
});

test('a device that changes the network goes on handing over what it has', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const { mediaId } = await sendPicture(ada, ben.id, { retention: 'direct' });
  const before = await ben.next('media-session');
  const moved = await practice.connect();
  moved.send('hello', { sessionToken: practice.world.sessions.get(ada.sessionId)!.token });
  expect(await ben.next('media-session-end')).toMatchObject({ roomId: before.roomId, reason: 'left' });
  const { roomId } = await ben.next('media-session');
  expect(await moved.next('media-session')).toMatchObject({ roomId, mediaId, role: 'send' });
});

test('a file reaches a friend, however often the line breaks in between', async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  const offer = { name: 'map.pdf', size: 1000, mime: 'application/pdf', sha256: item.sha256, mode: 'relay' };
  ada.send('file-offer', { ...offer, toUserId: ben.id });
  const { transferId } = await ada.next('file-offer-out', (f) => f.toUserId === ben.id);
  expect(await ben.next('file-offer-in')).toMatchObject({ ...offer, fromUserId: ada.id });
  ada.send('file-relay-request', { transferId, cipherSize: 1016 });
  await ada.next('file-relay-grant');
  ada.send('file-relay-request', { transferId, cipherSize: 1016 });
  await put(await ada.next('file-relay-grant'));
  const done = { transferId, cipherSize: 1016, keyEnvelope };
  ada.send('file-relay-done', done);
  ada.send('file-relay-done', done);
  expect(await ben.next('file-relay-in')).toMatchObject({ keyEnvelope, size: 1000 });
  ben.close();
  const phone = await practice.join('ben');
  await phone.next('file-relay-in');
  phone.send('file-relay-fetch', { transferId });
  const { url } = await phone.next('file-relay-url');
  expect(Buffer.from(await (await fetch(url)).arrayBuffer())).toEqual(cipher);
  phone.send('file-relay-ack', { transferId });
  await ada.next('file-delivered');
  expect((await fetch(url)).status).toBe(404);
  ada.send('dm-history-req', { withUserId: ben.id });
  expect((await ada.next('dm-history')).fileTransfers).toMatchObject([{ transferId, state: 'delivered' }]);
  // An offer to a person who is no friend fails.
  ada.send('file-offer', { ...offer, toUserId: practice.userId('emil') });
  expect(await ada.next('file-closed')).toMatchObject({ reason: 'failed' });
});

test('a profile picture stands at an address of the server, and friends hear of it', async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  const picture = Buffer.from('RIFF\0\0\0\0WEBPVP8 ');
  const upload = async (body: Buffer<ArrayBuffer>) => {
    ada.send('avatar-upload-request', { size: body.length, mime: 'image/webp' });
    expect(await put(await ada.next('avatar-upload-grant'), body)).toBe(200);
    ada.send('avatar-commit');
  };
  await upload(Buffer.from('<script></script>'));
  await upload(picture);
  const { self } = await ada.next('self-updated');
  expect(new URL(self.avatarUrl).host).toBe(`127.0.0.1:${practice.server.port}`);
  const shown = await fetch(self.avatarUrl);
  expect([shown.headers.get('content-type'), await shown.text()]).toEqual(['image/webp', picture.toString()]);
  const { friends } = await ben.next('friend-list', (f) => f.friends[0].avatarUrl);
  expect(friends[0]).toMatchObject({ userId: ada.id, avatarUrl: self.avatarUrl });
  ada.send('avatar-clear');
  expect((await ada.next('self-updated')).self).not.toHaveProperty('avatarUrl');
});

test('a community’s picture is set by who may, and seen by everybody', async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  const club = [...communitiesIn(practice.world).values()].find((c) => c.name === 'Lakeside Club')!;
  const communityId = club.id;
  const picture = Buffer.from('RIFF\0\0\0\0WEBPVP8 ');
  const request = { communityId, size: picture.length, mime: 'image/webp' };
  const owner = club.ownerId === ada.id ? ada : ben;
  const member = owner === ada ? ben : ada;
  member.send('community-icon-clear', { communityId });
  await member.next('community-error');
  owner.send('community-icon-upload-request', request);
  expect(await put(await owner.next('community-icon-upload-grant'), picture)).toBe(200);
  owner.send('community-icon-commit', { communityId });
  const { community } = await member.next('community-upsert');
  expect(await (await fetch(community.iconUrl)).text()).toBe(picture.toString());
  owner.send('community-icon-clear', { communityId });
  expect((await member.next('community-upsert')).community).not.toHaveProperty('iconUrl');
  expect((await fetch(community.iconUrl)).status).toBe(404);
});

test('the seeded pictures open on every device', async () => {
  await seedPictures(practice.server.hub);
  const emil = await join('emil');
  const club = [...communitiesIn(practice.world).values()].find((c) => c.name === 'Lakeside Club')!;
  emil.send('media-history-req', { conversationRef: `chan:${club.channels[0]!.id}` });
  const [{ attachments }] = (await emil.next('media-history')).items;
  const { url, keyEnvelope } = await fetchMedia(emil, attachments[0].mediaId);
  const sealed = await (await fetch(url)).blob();
  expect(await openCopy(sealed, attachments[0].mediaId, keyEnvelope, attachments[0])).toBeDefined();
});
