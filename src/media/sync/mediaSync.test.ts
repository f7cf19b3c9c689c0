import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { communitiesIn } from '../../../practice-server/communities/communityRecords';
import { reportsIn } from '../../../practice-server/media/reports';
import { type Practice, startPractice } from '../../../practice-server/practiceDevice';
import { sendKeysFor } from '../../e2e/mediaKeys/sendKeys';
import { createDevices, type Devices } from '../../gateway/doubles/devices';
import { createFakeAppState } from '../../platform/doubles/appState';
import { createMemoryFolder } from '../../platform/doubles/files';
import { openDownload } from '../../platform/network/http';
import { DAY_MS } from '../../vocabulary/dates/calendar';
import { createKeyHost } from '../doubles/keyHost';
import { ciphertextTotalSize, DEFAULT_CHUNK_SIZE } from '../file/envelope';
import { createFileIo } from '../file/fileIo';
import { mediaSends } from '../sends';
import { createHeldCopies } from './heldCopies';
import { createMediaSync, type MediaSyncOptions } from './mediaSync';

let practice: Practice;
let devices: Devices;
beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  practice = await startPractice();
  devices = createDevices(practice);
});
afterEach(async () => {
  devices.end();
  await practice.end();
  vi.restoreAllMocks();
});

const until = <T>(fact: () => T) => devices.until(fact);

const uploadBlob = async (
  url: string,
  body: Blob,
  { headers }: { headers?: Readonly<Record<string, string>> } = {},
) => (await fetch(url, { method: 'PUT', headers, body })).status;

/** A signed-in device, with what it does about media. */
async function join(name: string, options: Partial<MediaSyncOptions> = {}) {
  const account = practice.userId(name);
  const copies = new Map<string, Blob>();
  const unsent = vi.fn();
  const notices: object[] = [];
  let io!: ReturnType<typeof createFileIo>;
  const device = devices.start(devices.signIn(name), ({ clock, ...gateway }) => {
    const folder = createMemoryFolder();
    io = createFileIo({ clock, media: () => folder, transfers: { uploadBlob, openDownload } });
    const localFile = async ({ mediaId }: { mediaId: string }) => copies.get(mediaId) ?? null;
    const store = { ready: Promise.resolve(), localFile, evidenceFile: localFile };
    return {
      media: createMediaSync({
        ...gateway,
        send: gateway.sender(mediaSends),
        ...createHeldCopies({ store, io, appState: createFakeAppState(), whenIdle: async () => {} }),
        clock,
        deviceKeys: createKeyHost(),
        onMediaUnsent: unsent,
        onMediaKeyNotice: (notice) => notices.push(notice),
        ...options,
      }),
    };
  });
  const { media } = device.syncs;
  const registered = vi.fn();
  const leave = media.onKeysArrived(registered);
  // Once for the connection, and once for the registered key.
  await until(() => registered.mock.calls.length >= 2);
  leave();

  /** Uploads a picture and gives what a message needs of it. */
  async function upload(ref: Parameters<typeof media.requestUpload>[0], text = 'The lake in winter') {
    const contents = new Blob([text]);
    const sha256 = await io.hashFile(contents);
    const facts = { mime: 'image/webp', bytes: contents.size, sha256 };
    const cipherSize = ciphertextTotalSize(contents.size, DEFAULT_CHUNK_SIZE);
    const outcome = await media.requestUpload(ref, [{ ...facts, cipherSize }]);
    if (!outcome.ok) throw new Error(outcome.reason);
    const [grant] = outcome.grants;
    const { mediaId } = grant!;
    const { cipher, keyEnvelope } = await io.encryptToFile(contents, mediaId);
    expect(await io.putCipher(cipher, grant!)).toBe(200);
    const epochKey = outcome.epoch ? await media.prepareChannelEpoch(outcome.epoch) : null;
    copies.set(mediaId, contents);
    const keys = await sendKeysFor(outcome, [{ mediaId, keyEnvelope }], epochKey);
    if (!keys) throw new Error('no key to send');
    return { attachments: [{ mediaId, kind: 'image', name: 'lake.webp', ...facts }], ...keys };
  }

  async function read(mediaId: string, expected: { bytes: number; sha256: string }) {
    const url = await media.requestUrl(mediaId);
    if (!url.ok) return url.reason;
    const source = { ...url, transferId: url.servedAs ?? mediaId };
    return (await (await io.receiveFile(source, expected)).finish()).text();
  }

  return { ...device, account, copies, unsent, notices, upload, read };
}
type Phone = Awaited<ReturnType<typeof join>>;

async function sendPicture(from: Phone, to: Phone, text?: string) {
  const media = await from.upload(`dm:${to.account}`, text);
  const chat = from.chat({ kind: 'dm', id: to.account });
  chat.send('Look', media);
  const message = await until(() =>
    chat.history.messages.find((m) => m.attachments?.[0]?.mediaId === media.attachments[0]!.mediaId),
  );
  return { ...media.attachments[0]!, messageId: message.id };
}

test('a picture opens on the devices of both people, and on one that signs in later', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const picture = await sendPicture(ada, ben);
  const read = (phone: Phone) => phone.read(picture.mediaId, picture);
  expect([await read(ada), await read(ben)]).toEqual(['The lake in winter', 'The lake in winter']);

  const tablet = await join('ben');
  await until(() => ben.notices.length);
  expect(ben.notices).toEqual([{ kind: 'added', label: 'Device', platform: 'android' }]);
  const arrived = vi.fn();
  tablet.syncs.media.onKeysArrived(arrived);
  expect(await read(tablet)).toBe('need-key');
  await until(() => arrived.mock.calls.length);
  expect(arrived).toHaveBeenCalledExactlyOnceWith([picture.mediaId]);
  expect(await read(tablet)).toBe('The lake in winter');
  expect(await (await join('emil')).read(picture.mediaId, picture)).toBe('not-allowed');
});

test('two pictures on their way into a new channel share its key, and members get it from one another', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const club = [...communitiesIn(practice.world).values()].find(({ name }) => name === 'Lakeside Club')!;
  const channelId = club.channels[0]!.id;
  const place = { kind: 'channel', id: channelId, communityId: club.id } as const;
  const { history } = ben.chat(place);
  const sent = await Promise.all([ada.upload(`chan:${channelId}`), ada.upload(`chan:${channelId}`)]);
  for (const media of sent) ada.chat(place).send('', media);
  const [first, second] = sent.map(({ attachments }) => attachments[0]!);
  await until(() => history.messages.at(-1)?.attachments);
  expect(await ben.read(first!.mediaId, first!)).toBe('The lake in winter');
  expect(await ben.read(second!.mediaId, second!)).toBe('The lake in winter');

  // A device without a wrap of the key waits until another one has made it.
  const cleo = await join('cleo');
  const answer = await cleo.upload(`chan:${channelId}`, 'Mine');
  cleo.chat(place).send('', answer);
  const { mediaId } = answer.attachments[0]!;
  await until(() => history.messages.at(-1)?.attachments?.[0]?.mediaId === mediaId);
  expect(await ben.read(mediaId, answer.attachments[0]!)).toBe('Mine');
});

test('an expired picture comes back from the phone that has it', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const picture = await sendPicture(ada, ben);
  practice.pass(30 * DAY_MS);
  expect(await ben.read(picture.mediaId, picture)).toBe('expired');
  const states = vi.fn();
  ben.syncs.media.onRequestState(states);
  const ask = () => ben.syncs.media.requestMedia(`dm:${ada.account}`, picture.messageId, picture.mediaId);
  expect(await ask()).toBe('waiting');
  await until(() => states.mock.calls.length === 2);
  expect(states).toHaveBeenLastCalledWith(picture.mediaId, 'available');
  expect(await ben.read(picture.mediaId, picture)).toBe('The lake in winter');

  practice.pass(30 * DAY_MS);
  ada.copies.set(picture.mediaId, new Blob(['The lake in summer']));
  await ask();
  await until(() => states.mock.lastCall?.[1] === 'unservable');
});

test('a report shows its pictures to the admin, from the server or from the reporter’s phone', async () => {
  const [ada, ben] = [await join('ada'), await join('ben')];
  const [kept, unsent] = [await sendPicture(ben, ada, 'One'), await sendPicture(ben, ada, 'Two')];
  ada.copies.set(unsent.mediaId, new Blob(['Two']));
  ben.chat({ kind: 'dm', id: ada.account }).remove(unsent.messageId);
  await until(() => ada.unsent.mock.calls.length && ben.unsent.mock.calls.length);
  expect([ada.unsent.mock.lastCall, ben.unsent.mock.lastCall]).toEqual([
    [[unsent.mediaId], true],
    [[unsent.mediaId], false],
  ]);
  ada.syncs.people.reportUser(ben.account, 'spam');
  const shown = () => {
    const [report] = reportsIn(practice.world).values();
    return [kept, unsent].map(({ mediaId }) => report?.evidence.get(mediaId)?.shown);
  };
  await until(() => shown().every((picture) => picture));
  expect(await Promise.all(shown().map((picture) => picture?.text()))).toEqual(['One', 'Two']);
});
