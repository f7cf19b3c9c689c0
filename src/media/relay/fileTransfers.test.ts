import { beforeEach, expect, test, vi } from 'vitest';
import type { Frame } from '../../gateway/contracts';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { createFileIo } from '../file/fileIo';
import { TransferHolds } from '../service/transferHolds';
import { createMediaStore } from '../store/mediaStore';
import { BegunUploads } from './begunUploads';
import { createFileTransfers } from './fileTransfers';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const plan = new File(['the plan'], 'plan.txt', { type: 'text/plain' });

/** A phone for which the test plays the server; `web` holds what was uploaded. */
function startPhone({
  web = new Map<string, Blob>(),
  selfId = 'ada',
  secureStore = createFakeSecureStore(),
} = {}) {
  const clock = createFakeClock();
  const folder = createMemoryFolder();
  const media = () => folder;
  const line = { isLive: true, isBroken: false };
  const picked = { file: plan as File | undefined };
  const sent: Frame[] = [];
  const transfers = {
    async uploadBlob(url: string, file: Blob) {
      if (line.isBroken) throw new Error('The line broke');
      web.set(url, file);
      return 200;
    },
    async openDownload(url: string) {
      const file = web.get(url);
      async function* pieces() {
        if (file) yield new Uint8Array(await file.arrayBuffer());
      }
      return { status: file ? 200 : 404, start: 0, pieces: pieces() };
    },
  };
  const holds = new TransferHolds();
  const sync = createFileTransfers({
    clock,
    holds,
    sender: () => (frame) => line.isLive && sent.push(frame) > 0,
    awaitLive: async () => line.isLive,
    selfId: () => selfId,
    io: createFileIo({ media, transfers, clock }),
    store: createMediaStore({ media, clock }),
    begun: new BegunUploads(secureStore),
    pickers: { pick: async () => (picked.file ? [picked.file] : []) },
    serverLimit: () => 1000,
    newestTs: () => clock.now() + 5000,
  });
  const say = async (type: string, fields: object = {}) => {
    sync.handle({ type, ...(sync.frames[type]!({ ...fields }) ?? {}) } as Frame);
    await clock.advance(0);
  };
  const next = (type: string) =>
    vi.waitFor(() => {
      const at = sent.findIndex((frame) => frame.type === type);
      if (at < 0) throw new Error(`no ${type}`);
      return sent.splice(at, 1)[0]!;
    });
  return {
    clock,
    folder,
    line,
    picked,
    sent,
    holds,
    web,
    say,
    next,
    reset: sync.reset,
    files: () => sync.api,
    view: (id = 't') => sync.api.transfers.get(id),
    signIn: () => say('auth-ok', { self: { id: selfId, displayName: selfId }, features: {} }),
  };
}

type Phone = ReturnType<typeof startPhone>;

/** Ada offers a file, and the server answers with the transfer's id. */
async function offer(ada: Phone, transferId = 't') {
  const sending = ada.files().sendFile('ben');
  const { type: _, toUserId, ...file } = await ada.next('file-offer');
  await ada.say('file-offer-out', { transferId, toUserId, ...file });
  expect(await sending).toBeNull();
  return file;
}

test('a file goes to the server sealed, and to the friend’s phone whole', async () => {
  const ada = startPhone();
  const ben = startPhone({ web: ada.web, selfId: 'ben' });
  const file = await offer(ada);
  expect(ada.view()).toMatchObject({ phase: 'offered', direction: 'outgoing', ts: ada.clock.now() + 5000 });
  expect(await ada.next('file-relay-request')).toMatchObject({ transferId: 't', cipherSize: plan.size + 16 });
  await ada.say('file-relay-grant', { transferId: 't', url: 'up', headers: {} });
  const { type: _, ...done } = await ada.next('file-relay-done');
  await ada.say('file-relay-grant', { transferId: 't', url: 'late', headers: {} });
  expect(ada.view()).toMatchObject({ phase: 'ready', progress: 1 });
  expect(await ada.web.get('up')!.text()).not.toContain('plan');
  // `file-relay-done` may have been lost when the connection broke.
  await ada.signIn();
  expect(await ada.next('file-relay-done')).toMatchObject(done);

  const waiting = { ...done, ...file, fromUserId: 'ada' };
  await ben.say('file-relay-in', waiting);
  ben.files().saveIncoming('t');
  expect([ben.view()!.phase, ben.files().running.has('t'), ben.holds.get().receiving]).toEqual([
    'downloading',
    true,
    true,
  ]);
  await ben.next('file-relay-fetch');
  await ben.say('file-relay-in', waiting);
  expect(ben.view()!.phase).toBe('downloading');
  await ben.say('file-relay-url', { transferId: 't', url: 'up' });
  await ben.next('file-relay-ack');
  expect([ben.view()!.phase, ben.files().holdsFile('t'), ben.holds.get().receiving]).toEqual([
    'completed',
    true,
    false,
  ]);
  // `file-relay-ack` may have been lost too.
  await ben.say('file-relay-in', waiting);
  await ben.next('file-relay-ack');
  expect(ben.view()!.phase).toBe('completed');
  await ada.say('file-delivered', { transferId: 't' });
  expect([ada.view()!.phase, ada.files().running.size]).toEqual(['delivered', 0]);
});

test('a file that waited for days keeps its row as it arrives, until the history shows its place', async () => {
  const ben = startPhone({ selfId: 'ben' });
  const file = { transferId: 't', fromUserId: 'ada', name: 'plan.txt', size: plan.size, mime: 'text/plain' };
  await ben.say('file-relay-in', { ...file, sha256: 'f'.repeat(64), keyEnvelope: 'key' });
  const { ts } = ben.view()!;
  const record = { ...file, toUserId: 'ben', mode: 'relay', state: 'delivered', ts: 1 };
  await ben.say('file-event', { record });
  expect(ben.view()).toMatchObject({ phase: 'delivered', ts });
  await ben.say('dm-history', { withUserId: 'ada', messages: [], hasMore: false, fileTransfers: [record] });
  expect(ben.view()?.ts).toBe(1);
});

test('every file is offered with a type', async () => {
  const ada = startPhone();
  expect(await offer(ada)).toMatchObject({ mime: 'text/plain' });
  ada.picked.file = new File(['?'], 'level.sav');
  expect(await offer(ada, 'u')).toMatchObject({ mime: 'application/octet-stream' });
});

test('a file can be downloaded by a friend who opened the conversation during its upload', async () => {
  const ada = startPhone();
  const ben = startPhone({ selfId: 'ben' });
  const file = await offer(ada);
  await ada.say('file-relay-grant', { transferId: 't', url: 'up', headers: {} });
  const { type: _, ...done } = await ada.next('file-relay-done');
  const record = { ...file, transferId: 't', fromUserId: 'ada', toUserId: 'ben', state: 'uploading', ts: 1 };
  const history = { messages: [], hasMore: false, fileTransfers: [record] };
  await ben.say('dm-history', { withUserId: 'ada', ...history });
  expect(ben.view()!.phase).toBe('uploading');
  await ben.say('file-relay-in', { ...done, ...file, fromUserId: 'ada' });
  expect(ben.view()!.phase).toBe('ready');
  // `file-relay-done` was lost, and the server sends the history before it hears of the upload again.
  await ada.say('dm-history', { withUserId: 'ben', ...history });
  expect(ada.view()!.phase).toBe('ready');
});

test('a download that failed can be tried again, here and after a new start', async () => {
  const ben = startPhone({ selfId: 'ben' });
  const waiting = {
    transferId: 't',
    name: 'a',
    size: 8,
    mime: '',
    sha256: 'x',
    fromUserId: 'ada',
    keyEnvelope: '',
  };
  await ben.say('file-relay-in', waiting);
  ben.files().saveIncoming('t');
  await ben.say('file-relay-url', { transferId: 't', url: 'nowhere' });
  await vi.waitFor(() => expect(ben.view()).toMatchObject({ phase: 'ready', error: 'Download failed.' }));
  expect(ben.files().running.size).toBe(0);
  ben.files().saveIncoming('t');
  expect(ben.view()).toMatchObject({ phase: 'downloading', error: undefined });
  ben.files().cancel('t');
  await ben.next('file-cancel');
  await ben.say('file-closed', { transferId: 't', reason: 'cancelled' });
  expect(ben.view()!.phase).toBe('cancelled');

  const record = { ...waiting, transferId: 'u', toUserId: 'ben', mode: 'relay', state: 'downloading', ts: 1 };
  await ben.say('dm-history', { withUserId: 'ada', messages: [], hasMore: false, fileTransfers: [record] });
  expect(ben.view('u')!.phase).toBe('ready');
  await ben.say('friend-list', { friends: [], incoming: [], outgoing: [], blocked: [] });
  expect(ben.files().transfers.size).toBe(0);
});

test('whoever sends a file hears when it doesn’t go out', async () => {
  const ada = startPhone();
  const outcomes: unknown[] = [];
  for (const file of [new File([], 'empty'), new File([new Uint8Array(1001)], 'large'), undefined]) {
    ada.picked.file = file;
    outcomes.push(await ada.files().sendFile('ben'));
  }
  expect(outcomes).toEqual(['too-large', 'too-large', null]);
  ada.picked.file = plan;
  ada.line.isLive = false;
  expect(await ada.files().sendFile('ben')).toBe('offline');

  // The connection died with the offer; its late answer must not send what the person has given up.
  ada.line.isLive = true;
  const sending = ada.files().sendFile('ben');
  const { type: _, ...lost } = await ada.next('file-offer');
  await ada.clock.advance(20_000);
  expect(await sending).toBe('offline');
  await ada.say('file-offer-out', { transferId: 'late', ...lost });
  await ada.next('file-cancel');

  await offer(ada);
  ada.line.isBroken = true;
  await ada.say('file-relay-grant', { transferId: 't', url: 'up', headers: {} });
  await vi.waitFor(async () => {
    await ada.clock.advance(5000);
    expect(ada.view()).toMatchObject({ phase: 'failed', error: 'Upload failed.' });
  });
  // The friend must not go on waiting for the file.
  expect(await ada.next('file-cancel')).toMatchObject({ transferId: 't' });
  await ada.say('file-closed', { transferId: 't', reason: 'cancelled' });
  expect(ada.view()).toMatchObject({ phase: 'failed', error: 'Upload failed.' });
});

test('an upload that the end of the app cut off is cancelled, and one of another device is left alone', async () => {
  const secureStore = createFakeSecureStore();
  const file = await offer(startPhone({ secureStore }), 'mine');
  const ada = startPhone({ secureStore });
  const record = { ...file, fromUserId: 'ada', toUserId: 'ben', state: 'uploading', ts: 1 };
  const fileTransfers = [
    { ...record, transferId: 'elsewhere' },
    { ...record, transferId: 'mine' },
  ];
  await ada.say('dm-history', { withUserId: 'ben', messages: [], hasMore: false, fileTransfers });
  expect(await ada.next('file-cancel')).toMatchObject({ transferId: 'mine' });
  expect(ada.sent).toEqual([]);
});

test('a sign-out ends all transfers', async () => {
  const ada = startPhone();
  const sending = ada.files().sendFile('ben');
  ada.reset();
  expect(await sending).toBeNull();
  await offer(ada);
  void ada.say('file-relay-grant', { transferId: 't', url: 'up', headers: {} });
  expect(ada.holds.get().sending).toBe(true);
  ada.reset();
  await vi.waitFor(() => expect(ada.holds.get().sending).toBe(false));
  expect(ada.files().transfers.size).toBe(0);
  expect(ada.sent.some(({ type }) => type === 'file-relay-done')).toBe(false);
});
