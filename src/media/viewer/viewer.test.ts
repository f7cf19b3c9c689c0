import { expect, test, vi } from 'vitest';
import { createStore, patch } from '../../state/store';
import type { Attachment } from '../../vocabulary/files/media';
import type { MediaHistoryPage } from '../types';
import { LightboxPager, type PagedPictures } from './lightboxPager';
import { MediaGallery } from './mediaGallery';

/** A page of messages, the newest `from`, each with one attachment. */
const page = (from: number, n: number, kind: string, hasMore = true): MediaHistoryPage => ({
  hasMore,
  items: Array.from({ length: n }, (_, i) => ({
    ...{ messageId: `m${from - i}`, fromUserId: 'ann', ts: from - i },
    attachments: [{ mediaId: `p${from - i}`, kind } as Attachment],
  })),
});
const settled = (gallery: MediaGallery) => vi.waitFor(() => expect(gallery.get().isLoading).toBe(false));

test('the gallery loads until its first screen is full, and never seems to stand still meanwhile', async () => {
  const request = vi.fn(async (_ref: string, before = 100) => page(before - 1, 10, 'image'));
  const gallery = new MediaGallery(request, 'dm:ann');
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

test('where no pictures are it stops after a while, until the person wants more', async () => {
  const request = vi.fn(async (_ref: string, before = 1000) => page(before - 1, 5, 'file'));
  const gallery = new MediaGallery(request, 'dm:ann');
  await settled(gallery);
  expect(request).toHaveBeenCalledTimes(11);
  request.mockResolvedValueOnce(page(900, 0, 'file'));
  gallery.lookFurther();
  await settled(gallery);
  expect(gallery.get()).toMatchObject({ hasMore: false, olderFailed: false });
});

test('a page that doesn’t come is told of, and one that comes too late is dropped', async () => {
  const broken = new MediaGallery(async () => null, 'dm:ann');
  await settled(broken);
  broken.loadOlder();
  expect(broken.get()).toMatchObject({ hasFailed: true, isLoading: false });

  const request = vi.fn(async (): Promise<MediaHistoryPage | null> => page(100, 30, 'image'));
  const gallery = new MediaGallery(request, 'dm:ann');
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

test('the lightbox goes from picture to picture, and on as soon as an older one is there', () => {
  const pictures = createStore<PagedPictures>({ count: 5, hasMore: true });
  const actions = { loadOlder: vi.fn(), lookFurther: vi.fn(() => patch(pictures, { isLoading: true })) };
  const pager = new LightboxPager(pictures, 1, actions);
  expect(actions.loadOlder).not.toHaveBeenCalled();
  pager.go(1);
  pager.go(1);
  expect(actions.loadOlder).toHaveBeenCalledTimes(1);

  pager.go(1);
  pager.go(1);
  expect(pager.get()).toMatchObject({ index: 4, isWaiting: true, canGoOn: true });
  patch(pictures, { count: 7, isLoading: false });
  expect(pager.get()).toMatchObject({ index: 5, isWaiting: false });

  pager.go(1);
  pager.go(1);
  patch(pictures, { isLoading: false, olderFailed: true });
  expect(pager.get()).toMatchObject({ index: 6, isWaiting: false, failedAtEnd: true });
  // Pictures can go while they are looked at.
  patch(pictures, { count: 2, hasMore: false });
  expect(pager.get()).toMatchObject({ index: 1, canGoBack: true, canGoOn: false, failedAtEnd: false });
});

test('a lightbox without pictures, or opened beyond its last, is at its end', () => {
  const none = new LightboxPager(createStore<PagedPictures>({ count: 0 }), 0);
  none.go(1);
  expect(none.get()).toMatchObject({ index: 0, canGoBack: false, canGoOn: false });
  expect(new LightboxPager(createStore<PagedPictures>({ count: 3 }), 9).get().index).toBe(2);
});
