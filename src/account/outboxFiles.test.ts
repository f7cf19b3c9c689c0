import { expect, test } from 'vitest';
import { createMemoryFolder } from '../platform/doubles/files';
import { createFakeSecureStore } from '../platform/doubles/secureStore';
import { createStoreCell } from '../state/storeCell';
import type { OutboxEntry } from '../vocabulary/chat/outbox';
import {
  createOutboxFiles,
  fittingEntries,
  MAX_PERSISTED_JSON_BYTES,
  readPersistedOutbox,
} from './outboxFiles';

const KEY = 'rozerivu.outboxKey';
const OUTBOX = 'outbox.bin';
const SECRET = 'secret-outbox.bin';
const ANN = { userId: 'ann', serverUrl: 'wss://home.example' };

const entry = (body: string, queuedAt = 1): OutboxEntry => ({ msg: { type: 'dm-send', body }, queuedAt });

async function setUp() {
  const folder = createMemoryFolder();
  const store = createFakeSecureStore();
  /** The files as a restarted app finds them. */
  const start = () => createOutboxFiles(createStoreCell(store, KEY), () => folder);
  const files = start();
  await files.openPersistedOutbox(ANN);
  await files.openPersistedSecretOutbox(ANN);
  return { folder, store, start, files };
}

const settle = () => new Promise<void>((done) => setTimeout(done, 5));

test('unsent messages are there after a restart, as they were last saved', async () => {
  const { folder, start, files } = await setUp();
  const list = [entry('one')];
  files.savePersistedOutbox(list);
  list.push({ ...entry('two'), writtenAt: 5, failed: 'timeout' });
  files.savePersistedOutbox(list);
  const saved = [...list];
  list.push(entry('never saved'));
  files.savePersistedSecretOutbox({ pending: ['für später'] });
  await settle();
  expect(new TextDecoder().decode((await folder.read(OUTBOX))!)).not.toContain('one');
  const next = start();
  // Saves before the files are opened are ignored, or they would replace what is stored.
  next.savePersistedOutbox([entry('early')]);
  next.savePersistedSecretOutbox(null);
  expect(await next.openPersistedOutbox(ANN)).toEqual(saved);
  expect(await next.holdsUnopened()).toBe(true);
  expect(await next.openPersistedSecretOutbox(ANN)).toEqual({ pending: ['für später'] });
  expect(await next.holdsUnopened()).toBe(false);
  next.savePersistedOutbox([]);
  next.savePersistedSecretOutbox(null);
  await settle();
  expect(folder.names()).toEqual([]);
});

test.each([
  ['somebody else', { ...ANN, userId: 'ben' }],
  ['the same name on another server', { ...ANN, serverUrl: 'ws://192.168.0.9' }],
])('%s gets none of the saved messages, and they are deleted', async (_, other) => {
  const { folder, start, files } = await setUp();
  files.savePersistedOutbox([entry('private')]);
  files.savePersistedSecretOutbox({ text: 'secret' });
  await settle();
  const next = start();
  expect(await next.openPersistedOutbox(other)).toEqual([]);
  expect(folder.names()).toEqual([]);
  next.savePersistedOutbox([entry('theirs')]);
  await settle();
  expect(await start().openPersistedOutbox(other)).toEqual([entry('theirs')]);
});

test('signing out ends every save under way, and the next account starts with a key of its own', async () => {
  const { folder, store, start, files } = await setUp();
  files.savePersistedOutbox([entry('mine')]);
  await settle();
  const [oldKey, oldFile] = [await store.get(KEY), (await folder.read(OUTBOX))!];
  files.savePersistedOutbox([entry('late')]);
  const opening = files.openPersistedOutbox(ANN);
  const cleared = files.clearPersistedOutbox();
  files.savePersistedOutbox([entry('too late')]);
  // The next person signs in before the clearing is through.
  const next = files.openPersistedOutbox(ANN);
  await cleared;
  expect([await opening, await next]).toEqual([[], []]);
  files.savePersistedOutbox([entry('yours')]);
  await settle();
  expect(await start().openPersistedOutbox(ANN)).toEqual([entry('yours')]);
  expect(await store.get(KEY)).not.toBe(oldKey);
  await folder.write(OUTBOX, oldFile);
  expect([await start().openPersistedOutbox(ANN), folder.names()]).toEqual([[], []]);
});

test('a key store that fails for a moment costs no message that was saved', async () => {
  const { folder, store, start, files } = await setUp();
  files.savePersistedOutbox([entry('kept')]);
  files.savePersistedSecretOutbox({ kept: true });
  await settle();
  const shaky = start();
  store.broken = true;
  await expect(shaky.openPersistedOutbox(ANN)).rejects.toThrow();
  await expect(shaky.openPersistedSecretOutbox(ANN)).rejects.toThrow();
  // Who writes nothing has nothing to lose.
  expect(shaky.notKept.get()).toBeNull();
  store.broken = false;
  shaky.savePersistedOutbox([entry('newer')]);
  shaky.savePersistedSecretOutbox(null);
  await settle();
  expect(shaky.notKept.get()).toBe('unwritable');
  expect(await shaky.openPersistedOutbox(ANN)).toEqual([entry('kept')]);
  shaky.savePersistedOutbox([entry('newer')]);
  await settle();
  expect(shaky.notKept.get()).toBeNull();
  // A stored list of secret messages that can't be replaced is deleted, or it would be sent again.
  const later = start();
  expect(await later.openPersistedSecretOutbox(ANN)).toEqual({ kept: true });
  await later.clearPersistedOutbox();
  await later.openPersistedSecretOutbox(ANN);
  later.savePersistedSecretOutbox({ kept: true });
  await settle();
  const last = start();
  await last.openPersistedSecretOutbox(ANN);
  folder.full = true;
  last.savePersistedSecretOutbox({ kept: false });
  await settle();
  expect(folder.names()).toEqual([]);
});

test('texts that can’t be saved are reported until they are saved or gone', async () => {
  const { folder, store, files } = await setUp();
  const after = async (entries: readonly OutboxEntry[], full: boolean) => {
    folder.full = full;
    files.savePersistedOutbox(entries);
    await settle();
    return files.notKept.get();
  };
  const request = { msg: { type: 'dm-history-req' }, queuedAt: 1 };
  expect(await after([request], true)).toBeNull();
  expect(await after([request, entry('one')], true)).toBe('no-room');
  const long = entry('x'.repeat(MAX_PERSISTED_JSON_BYTES / 2));
  expect(await after([long, long], false)).toBe('unwritable');
  expect(await after([long], false)).toBeNull();
  expect(await after([entry('one')], false)).toBeNull();
  expect(await after([entry('one')], true)).toBe('no-room');
  expect(await after([], true)).toBeNull();
  files.savePersistedSecretOutbox({ pending: ['secret'] });
  await settle();
  expect(files.notKept.get()).toBe('no-room');
  await files.clearPersistedOutbox();
  expect(files.notKept.get()).toBeNull();

  store.broken = true;
  await files.openPersistedOutbox(ANN);
  expect(await after([entry('one')], false)).toBe('unwritable');
});

test.each([
  ['too short', new Uint8Array(27)],
  ['too long', new Uint8Array(4_194_305)],
  ['damaged', new Uint8Array(100)],
])('a file that is %s is deleted', async (_, content) => {
  const { folder, start } = await setUp();
  await folder.write(SECRET, content);
  expect([await start().openPersistedSecretOutbox(ANN), folder.names()]).toEqual([null, []]);
});

test('a damaged key is replaced', async () => {
  const { store, start, files } = await setUp();
  await store.set(KEY, 'not a key');
  files.savePersistedOutbox([entry('one')]);
  await settle();
  expect(await start().openPersistedOutbox(ANN)).toEqual([entry('one')]);
});

test('only the newest entries that fit are kept, and only whole ones are read', () => {
  const again = (entries: readonly OutboxEntry[]) =>
    readPersistedOutbox(fittingEntries(entries).map((text) => JSON.parse(text)));
  const many = Array.from({ length: 300 }, (_, i) => entry(`${i}`, i));
  expect(again(many)).toEqual(many);
  const half = entry('é'.repeat(MAX_PERSISTED_JSON_BYTES / 4));
  expect(again([half, entry('a'), half])).toEqual([entry('a'), half]);
  expect(again([entry('x'.repeat(MAX_PERSISTED_JSON_BYTES))])).toEqual([]);
  const bad = [
    { msg: { type: 1 }, queuedAt: 1 },
    { msg: { type: 'a' } },
    null,
    { ...entry('a'), writtenAt: '1' },
  ];
  expect(readPersistedOutbox([...bad, entry('good')])).toEqual([entry('good')]);
  expect([readPersistedOutbox({ length: 1 }), readPersistedOutbox(null)]).toEqual([[], []]);
});
