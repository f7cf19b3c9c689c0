import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { MAX_STORE_ITEM_BYTES } from '../../vocabulary/files/mediaFiles';
import { fakePicture } from '../doubles/pictures';
import { createScratch } from '../file/scratch';
import type { MediaRef } from '../types';
import { createMediaStore } from './mediaStore';

let clock = createFakeClock();
let folder = createMemoryFolder();
let store = createMediaStore({ media: () => folder, clock });
beforeEach(() => {
  clock = createFakeClock();
  folder = createMemoryFolder();
  store = createMediaStore({ media: () => folder, clock });
});

const image = (mediaId: string, mime = 'image/webp'): MediaRef => ({ mediaId, kind: 'image', mime });
const file = (mediaId: string): MediaRef => ({ mediaId, kind: 'video', mime: 'video/mp4' });
const picture = fakePicture(10, 10);
const put = (item: MediaRef, contents = picture, bucket: 'own' | 'received' = 'received') =>
  store.intake().put(item, contents, bucket);
const MINUTE = 60_000;

test('an item is found in either bucket, with its type, and a newer copy replaces it', async () => {
  await put(image('a'));
  expect([store.hasLocal(image('a'), 'own'), store.hasLocal(image('a', 'image/png'), 'own')]).toEqual([
    true,
    false,
  ]);
  await put(image('a'), fakePicture(9, 9, 50));
  const found = await store.localFile(image('a'), 'received');
  expect([found?.type, found?.size]).toEqual(['image/webp', 50]);
  expect(store.stats()).toEqual({ own: { count: 0, bytes: 0 }, received: { count: 1, bytes: 50 } });
  await store.deleteOwnCopy(image('a'));
  expect(store.hasLocal(image('a'), 'own')).toBe(true);
  await store.deleteLocal(image('a'));
  expect(await store.localFile(image('a'), 'own')).toBeNull();
});

test('a file that the browser has deleted can be downloaded again', async () => {
  await put(image('a'));
  const heard = vi.fn();
  store.subscribe(heard);
  await store.ready;
  heard.mockClear();
  folder.lose('received/a.webp');
  expect(await store.localFile(image('a'), 'received')).toBeNull();
  expect(store.hasLocal(image('a'), 'received')).toBe(false);
  expect(heard).toHaveBeenCalledOnce();
});

test('a downloaded picture for which the disk has no room can be seen all the same', async () => {
  const disk = vi.spyOn(folder, 'write').mockRejectedValue(new DOMException('Full', 'QuotaExceededError'));
  const download = async (item: MediaRef) => {
    const scratch = createScratch(folder, picture.size);
    await scratch.write(new Uint8Array(await picture.arrayBuffer()));
    await store.intake().finalize(item, scratch, 'received');
    await scratch.discard();
  };
  await expect(download(file('b'))).rejects.toThrow('Full');
  for (const end of [() => store.deleteLocal(image('a')), store.forget, () => store.clear('received')]) {
    await download(image('a'));
    expect((await store.localFile(image('a'), 'received'))?.size).toBe(picture.size);
    await end();
    expect(store.hasLocal(image('a'), 'received')).toBe(false);
  }
  // Once there is room again, it is stored after all.
  await download(image('a'));
  await store.tidy();
  expect(folder.names()).toEqual([]);
  disk.mockRestore();
  await store.tidy();
  expect(folder.names()).toEqual(['received/a.webp']);
});

test('what can’t be kept or shown is refused', async () => {
  for (const [what, item, contents] of [
    ['a type that no app sends', image('a', 'image/bmp'), picture],
    ['an id that is a path', image('../a'), picture],
    ['nothing', image('a'), new Blob()],
    ['too many bytes', image('a'), fakePicture(1, 1, MAX_STORE_ITEM_BYTES + 1)],
    ['too many pixels', image('a'), fakePicture(16_000, 16_000)],
    ['no picture', image('a'), new Blob(['<svg xmlns="http://www.w3.org/2000/svg"/>'])],
  ] as const) {
    await expect(put(item, contents), what).rejects.toMatchObject({ name: 'StoreRefusal' });
  }
  await put(file('a'), new Blob(['no picture']));
  expect(folder.names()).toEqual(['received/a.file']);
});

test('an unsent item goes at once, and one on its way does not come back', async () => {
  const heard = vi.fn();
  store.onUnsent(heard);
  await put(image('own'), picture, 'own');
  await put(image('kept'));
  const late = store.intake();
  const arriving = late.put(image('arriving'), picture, 'received');
  await store.dropUnsent(['own', 'kept', 'arriving', '../kept'], true);
  await expect(arriving).rejects.toThrow('unsent');
  expect(heard).toHaveBeenCalledWith(['own', 'kept', 'arriving']);
  expect(folder.names()).toEqual([`quarantine/${clock.now()}_kept.webp`]);
  expect([
    store.hasLocal(image('kept'), 'received'),
    (await store.evidenceFile(image('kept'), 'received'))?.size,
  ]).toEqual([false, 40]);

  await clock.advance(14 * MINUTE);
  await expect(late.put(image('kept'), picture, 'received')).rejects.toThrow('unsent');
  await clock.advance(2 * MINUTE);
  await late.put(image('kept'), picture, 'received');
  await expect(late.put(file('kept'), picture, 'received')).rejects.toThrow('unsent');
  await store.dropUnsent(['kept'], false);
  expect(store.stats().received.count).toBe(0);

  await clock.advance(7 * 24 * 60 * MINUTE);
  expect(await store.evidenceFile(image('kept'), 'received')).toBeNull();
  await store.tidy();
  expect(folder.names()).toEqual([]);
});

test('all parts of a direct transfer stay for a day after the last one has come', async () => {
  const began = clock.now();
  const hour = 60 * MINUTE;
  const dates = vi.spyOn(Date, 'now');
  // The last one was written while the phone's clock was wrong.
  for (const [path, hours] of Object.entries({ 'slow/0': 0, 'slow/1': 20, 'old/0': 0, 'ahead/0': 999 })) {
    dates.mockReturnValue(began + hours * hour);
    await folder.write(`partial/${path}`, new Uint8Array(9));
  }
  dates.mockRestore();
  for (const [hours, left] of [
    [43, ['partial/slow/0', 'partial/slow/1']],
    [45, []],
  ] as const) {
    clock.setNow(began + hours * hour);
    await store.tidy();
    expect(folder.names()).toEqual(left);
  }
});

test('a sign-out leaves nothing, and what was on its way comes too late', async () => {
  const before = store.intake();
  before.rememberName('a', 'plan.pdf');
  await put(file('a'), new Blob(['bytes']), 'own');
  const scratch = createScratch(folder, 4_000_000);
  await scratch.write(new Uint8Array(9));
  const last = before.put(file('b'), new Blob(['bytes']), 'received');
  await Promise.all([store.forget(), last.catch(() => {})]);
  await expect(before.finalize(file('c'), scratch, 'received')).rejects.toThrow();
  before.rememberName('a', 'plan.pdf');
  expect(store.directNameOf('a')).toBeNull();
  expect(folder.names().filter((name) => name !== 'direct-names.json')).toEqual([]);
  await put(file('c'), new Blob(['bytes']));
  expect(store.hasLocal(file('c'), 'received')).toBe(true);
});

test('names of Direct-only items survive a restart, until they are forgotten', async () => {
  store.intake().rememberName('a', 'plan\u202e.pdf');
  store.intake().rememberName('b', 'notes.txt');
  expect(await store.holdsOnlyCopies()).toBe(false);
  await put(file('b'), new Blob(['bytes']), 'own');
  expect(await store.holdsOnlyCopies()).toBe(true);
  store.forgetDirectNames(['b', 'unknown']);
  await vi.waitFor(async () =>
    expect(await (await folder.blob('direct-names.json'))?.text()).toBe('[["a","plan.pdf"]]'),
  );
  const later = createMediaStore({ media: () => folder, clock });
  await later.ready;
  expect([later.directNameOf('a'), later.directNameOf('b')]).toEqual(['plan.pdf', null]);
});

test('a friend’s file is kept by its transfer, until it is deleted', async () => {
  const received = createScratch(folder, 5);
  await received.write(new Uint8Array(5));
  await store.intake().receive('t1', received);
  expect([store.receivedFiles.has('t1'), store.receivedFiles.stats()]).toEqual([
    true,
    { count: 1, bytes: 5 },
  ]);
  expect((await store.receivedFiles.file('t1'))?.size).toBe(5);
  await expect(store.intake().receive('../t1', received)).rejects.toThrow('invalid');
  await store.receivedFiles.delete('t1');
  expect(await store.receivedFiles.file('t1')).toBeNull();
});

test('clearing what was received takes half-received transfers along, and leaves the rest', async () => {
  const cleared = vi.fn();
  store.onDirectPartialsCleared(cleared);
  await put(image('a'));
  await put(image('b'), picture, 'own');
  await folder.write(store.directPartialName('c')!, new Uint8Array(5));
  expect(await store.clear('received')).toEqual({ count: 1, bytes: 40 });
  expect([folder.names(), cleared.mock.calls.length]).toEqual([['own/b.webp'], 1]);
  expect(store.directPartialName('../c')).toBeNull();
});
