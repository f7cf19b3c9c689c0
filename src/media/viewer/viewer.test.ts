import { expect, test, vi } from 'vitest';
import { createListeners } from '../../platform/listeners';
import { createStore, patch } from '../../state/store';
import type { Attachment } from '../../vocabulary/files/media';
import type { MediaHistoryPage, MediaSyncApi } from '../types';
import { LightboxPager, type PagedPictures } from './lightboxPager';
import { MediaGallery } from './mediaGallery';

/** A page of `n` messages, the newest with number `from`, each with one attachment. */
const page = (from: number, n: number, kind: string, hasMore = true): MediaHistoryPage => ({
  hasMore,
  items: Array.from({ length: n }, (_, i) => ({
    messageId: `m${from - i}`,
    fromUserId: 'ann',
    ts: from - i,
    attachments: [{ mediaId: `p${from - i}`, kind } as Attachment],
  })),
});
const deletions = createListeners<string>();
const open = (requestMediaHistory: MediaSyncApi['requestMediaHistory']) =>
  new MediaGallery({ requestMediaHistory, onDeleted: deletions.add }, 'dm:ann');
const settled = (gallery: MediaGallery) => vi.waitFor(() => expect(gallery.get().isLoading).toBe(false));

test('the gallery loads until its first screen is full, and never seems to stand still meanwhile', async () => {
  const request = vi.fn(async (_ref: string, before = 100) => page(before - 1, 10, 'image'));
  const gallery = open(request);
  const pauses = vi.fn();
  gallery.subscribe(() => gallery.get().isLoading || pauses(gallery.get().items.length));
  await settled(gallery);
  expect(request.mock.calls).toEqual([
    ['dm:ann', undefined, undefined],
    ['dm:ann', 90, 'm90'],
    ['dm:ann', 80, 'm80'],
  ]);
  expect(pauses.mock.calls).toEqual([[30]]);
  gallery.loadOlder();
  gallery.loadOlder();
  await settled(gallery);
  expect(request).toHaveBeenCalledTimes(4);
});

test('a conversation without pictures stops loading pages after a while, until the person wants more', async () => {
  const request = vi.fn(async (_ref: string, before = 1000) => page(before - 1, 5, 'file'));
  const gallery = open(request);
  await settled(gallery);
  expect(request).toHaveBeenCalledTimes(11);
  request.mockResolvedValueOnce(page(900, 0, 'file'));
  gallery.lookFurther();
  await settled(gallery);
  expect(gallery.get()).toMatchObject({ hasMore: false, olderFailed: false });
});

test('a gallery page that fails is reported, and one that comes too late is dropped', async () => {
  const broken = open(async () => null);
  await settled(broken);
  broken.loadOlder();
  expect(broken.get()).toMatchObject({ hasFailed: true, isLoading: false });

  const request = vi.fn(async (): Promise<MediaHistoryPage | null> => page(100, 30, 'image'));
  const gallery = open(request);
  await settled(gallery);
  request.mockResolvedValue(null);
  gallery.loadOlder();
  await settled(gallery);
  gallery.loadOlder();
  expect(gallery.get()).toMatchObject({ olderFailed: true, items: { length: 30 } });
  expect(request).toHaveBeenCalledTimes(2);
  request.mockResolvedValue(page(70, 1, 'image'));
  gallery.lookFurther();
  expect(gallery.get().olderFailed).toBe(false);
  gallery.close();
  await vi.waitFor(() => expect(request).toHaveBeenCalledTimes(3));
  expect(gallery.get().items).toHaveLength(30);
});

test('a deleted message leaves the gallery at once, and doesn’t return with a page that was on its way', async () => {
  const request = vi.fn(async (_ref: string, before = 100) => page(before - 1, 30, 'image'));
  const gallery = open(request);
  await settled(gallery);
  gallery.loadOlder();
  for (const id of ['m98', 'm68']) deletions.call(id);
  expect(
    gallery
      .get()
      .items.map(({ ts }) => ts)
      .slice(0, 2),
  ).toEqual([99, 97]);
  await settled(gallery);
  expect(
    gallery
      .get()
      .items.map(({ ts }) => ts)
      .slice(28, 31),
  ).toEqual([70, 69, 67]);
});

const keys = (count: number) => Array.from({ length: count }, (_, i) => `p${i}`);

test('the lightbox goes from picture to picture, and on as soon as an older one is there', () => {
  const pictures = createStore<PagedPictures>({ keys: keys(5), hasMore: true });
  const actions = { loadOlder: vi.fn(), lookFurther: vi.fn(() => patch(pictures, { isLoading: true })) };
  const pager = new LightboxPager(pictures, 1, actions);
  expect(actions.loadOlder).not.toHaveBeenCalled();
  pager.go(1);
  pager.go(1);
  expect(actions.loadOlder).toHaveBeenCalledTimes(1);

  pager.go(1);
  pager.go(1);
  expect(pager.get()).toMatchObject({ index: 4, isWaiting: true, canGoOn: true });
  patch(pictures, { keys: keys(7), isLoading: false });
  expect(pager.get()).toMatchObject({ index: 5, isWaiting: false });

  pager.go(1);
  pager.go(1);
  patch(pictures, { isLoading: false, olderFailed: true });
  expect(pager.get()).toMatchObject({ index: 6, isWaiting: false, failedAtEnd: true });
  // Pictures may be deleted while one is shown: it keeps its place among the others.
  patch(pictures, { keys: keys(7).slice(2) });
  expect(pager.get().index).toBe(4);
  patch(pictures, { keys: keys(2), hasMore: false });
  expect(pager.get()).toMatchObject({ index: 1, canGoBack: true, canGoOn: false, failedAtEnd: false });
});

test('a lightbox without pictures, or opened beyond its last, is at its end', () => {
  const none = new LightboxPager(createStore<PagedPictures>({ keys: [] }), 0);
  none.go(1);
  expect(none.get()).toMatchObject({ index: 0, canGoBack: false, canGoOn: false });
  expect(new LightboxPager(createStore<PagedPictures>({ keys: keys(3) }), 9).get().index).toBe(2);
});
