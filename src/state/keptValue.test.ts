import { expect, test } from 'vitest';
import { createFakeSecureStore } from '../platform/doubles/secureStore';
import { DEFAULT_PREFS, parsePrefs } from '../vocabulary/prefs';
import { KeptValue } from './keptValue';
import { createStore } from './store';
import { createStoreCell } from './storeCell';

const stored = { ...DEFAULT_PREFS, speakerByDefault: true };

function setUp(text: string | null) {
  const secureStore = createFakeSecureStore(text === null ? {} : { key: text });
  const store = createStore(DEFAULT_PREFS);
  const cell = createStoreCell(secureStore, 'key');
  const kept = new KeptValue(store, cell, { parse: parsePrefs, serialize: JSON.stringify });
  const onDisk = async () => JSON.parse((await cell.read()) as string);
  return { secureStore, store, kept, onDisk };
}

test('a change made before the stored value was read loses none of it', async () => {
  const { store, kept, onDisk } = setUp(JSON.stringify(stored));
  const loading = kept.load();
  kept.change((prefs) => ({ ...prefs, autoDownloadApk: false }));
  expect(store.get()).toEqual({ ...DEFAULT_PREFS, autoDownloadApk: false });
  expect(await loading).toEqual({ ...stored, autoDownloadApk: false });
  expect(await onDisk()).toEqual({ ...stored, autoDownloadApk: false });
});

test('a stored value that could not be read is not overwritten', async () => {
  const { secureStore, store, kept, onDisk } = setUp(JSON.stringify(stored));
  secureStore.broken = true;
  expect(await kept.load()).toEqual(DEFAULT_PREFS);
  kept.change((prefs) => ({ ...prefs, autoDownloadApk: false }));
  expect(await kept.peek()).toEqual(DEFAULT_PREFS);
  secureStore.broken = false;
  expect(await onDisk()).toEqual(stored);
  kept.change((prefs) => ({ ...prefs, autoLeaveWhenAlone: false }));
  const both = { ...stored, autoDownloadApk: false, autoLeaveWhenAlone: false };
  expect(await onDisk()).toEqual(both);
  expect([store.get(), await kept.peek()]).toEqual([both, both]);
});
