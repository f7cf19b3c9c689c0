import { expect, test } from 'vitest';
import { createMemoryFolder } from '../platform/doubles/files';
import { createFakeSecureStore } from '../platform/doubles/secureStore';
import { createStoreCell } from '../state/storeCell';
import type { OutboxEntry } from '../vocabulary/chat/outbox';
import {
  createOutboxFiles,
  MAX_PERSISTED_JSON_BYTES,
  parsePersistedOutbox,
  serializePersistedOutbox,
} from './outboxFiles';

const KEY = 'rozerivu.outboxKey';
const OUTBOX = 'outbox.bin';
const SECRET = 'secret-outbox.bin';

const entry = (body: string, queuedAt = 1): OutboxEntry => ({ msg: { type: 'dm-send', body }, queuedAt });

function setUp() {
  const folder = createMemoryFolder();
  const store = createFakeSecureStore();
  /** The app as it starts anew over the same disk. */
  const start = () => createOutboxFiles(createStoreCell(store, KEY), () => folder);
  const files = start();
  files.armPersistedOutbox();
  return { folder, store, start, files };
}

const settle = () => new Promise<void>((done) => setTimeout(done, 5));

test('what waited is there after a restart, as it was when last saved', async () => {
  const { folder, start, files } = setUp();
  const list = [entry('one')];
  files.savePersistedOutbox(list);
  list.push(entry('two'));
  files.savePersistedOutbox(list);
  list.push(entry('never saved'));
  files.savePersistedSecretOutbox({ pending: ['für später'] });
  await settle();
  expect(new TextDecoder().decode((await folder.read(OUTBOX))!)).not.toContain('one');
  const next = start();
  expect(await next.loadPersistedOutbox()).toEqual([entry('one'), entry('two')]);
  expect(await next.loadPersistedSecretOutbox()).toEqual({ pending: ['für später'] });
  next.savePersistedOutbox([]);
  await settle();
  expect(folder.stat(OUTBOX)).not.toBeNull();
  next.armPersistedOutbox();
  next.savePersistedOutbox([]);
  next.savePersistedSecretOutbox(null);
  await settle();
  expect(folder.names()).toEqual([]);
});

test('the first save after a start does not overtake the reading', async () => {
  const { start, files } = setUp();
  files.savePersistedOutbox([entry('old')]);
  await settle();
  const next = start();
  next.armPersistedOutbox();
  const loaded = next.loadPersistedOutbox();
  next.savePersistedOutbox([entry('new')]);
  expect(await loaded).toEqual([entry('old')]);
  expect(await next.loadPersistedOutbox()).toEqual([entry('new')]);
});

test('signing out ends every save under way, and the next account starts with a key of its own', async () => {
  const { folder, store, files } = setUp();
  files.savePersistedOutbox([entry('mine')]);
  await settle();
  const [oldKey, oldFile] = [await store.get(KEY), (await folder.read(OUTBOX))!];
  files.savePersistedOutbox([entry('late')]);
  const loading = files.loadPersistedOutbox();
  const cleared = files.clearPersistedOutbox();
  files.savePersistedOutbox([entry('too late')]);
  // The next person signs in before the clearing is through.
  files.armPersistedOutbox();
  files.savePersistedOutbox([entry('yours')]);
  await cleared;
  expect(await loading).toEqual([]);
  expect(await files.loadPersistedOutbox()).toEqual([entry('yours')]);
  expect(await store.get(KEY)).not.toBe(oldKey);
  await folder.write(OUTBOX, oldFile);
  expect([await files.loadPersistedOutbox(), folder.names()]).toEqual([[], []]);
});

test('a key store that fails for a moment costs no message that was saved', async () => {
  const { folder, store, start, files } = setUp();
  files.savePersistedOutbox([entry('kept')]);
  files.savePersistedSecretOutbox({ kept: true });
  await settle();
  const shaky = start();
  shaky.armPersistedOutbox();
  store.broken = true;
  expect([await shaky.loadPersistedOutbox(), await shaky.loadPersistedSecretOutbox()]).toEqual([[], null]);
  store.broken = false;
  shaky.savePersistedOutbox([entry('newer')]);
  shaky.savePersistedSecretOutbox(null);
  await settle();
  expect(await start().loadPersistedOutbox()).toEqual([entry('kept')]);
  expect(await start().loadPersistedSecretOutbox()).toEqual({ kept: true });
  // Without a key, an old list of secret sends must not stay and go out again.
  const later = start();
  later.armPersistedOutbox();
  store.broken = true;
  later.savePersistedOutbox([entry('unsaved')]);
  later.savePersistedSecretOutbox({ kept: false });
  await settle();
  expect(folder.names()).toEqual([OUTBOX]);
});

test.each([
  ['too short', new Uint8Array(27)],
  ['too long', new Uint8Array(4_194_305)],
  ['damaged', new Uint8Array(100)],
])('a file that is %s is deleted', async (_, content) => {
  const { folder, files } = setUp();
  await folder.write(SECRET, content);
  expect([await files.loadPersistedSecretOutbox(), folder.names()]).toEqual([null, []]);
});

test('a damaged key is replaced', async () => {
  const { store, start, files } = setUp();
  await store.set(KEY, 'not a key');
  files.savePersistedOutbox([entry('one')]);
  await settle();
  expect(await start().loadPersistedOutbox()).toEqual([entry('one')]);
});

test('only the newest entries that fit are kept, and only whole ones are read', () => {
  const many = Array.from({ length: 201 }, (_, i) => entry(`${i}`, i));
  expect(parsePersistedOutbox(serializePersistedOutbox(many))).toEqual(many.slice(1));
  const half = entry('é'.repeat(MAX_PERSISTED_JSON_BYTES / 4));
  expect(parsePersistedOutbox(serializePersistedOutbox([half, entry('a'), half]))).toEqual([
    entry('a'),
    half,
  ]);
  expect(serializePersistedOutbox([entry('x'.repeat(MAX_PERSISTED_JSON_BYTES))])).toBe('[]');
  const bad = [{ msg: { type: 1 }, queuedAt: 1 }, { msg: { type: 'a' } }, null, entry('good')];
  expect(parsePersistedOutbox(JSON.stringify(bad))).toEqual([entry('good')]);
  expect([parsePersistedOutbox('{"length":1}'), parsePersistedOutbox('')]).toEqual([[], []]);
});
