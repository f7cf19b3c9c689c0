import { batch } from '../../state/signal';
import { createStore, patch, type Readable } from '../../state/store';
import type { ConversationRef } from '../../vocabulary/chat/places';
import { imageAttachments, type MediaHistoryItem } from '../../vocabulary/files/media';
import type { MediaSyncApi } from '../types';

/** Fewer pictures than this leave the first screen half empty. */
const FILL_PICTURES = 24;
/** A conversation may hold years of messages without one. */
const MAX_OWN_PAGES = 10;

export interface GalleryState {
  /** Newest first. */
  readonly items: readonly MediaHistoryItem[];
  /** The first page is here. */
  readonly isLoaded: boolean;
  /** The first page didn't come. */
  readonly hasFailed: boolean;
  /** There are older ones. */
  readonly hasMore: boolean;
  readonly isLoading: boolean;
  /** The last older page didn't come. */
  readonly olderFailed: boolean;
}

const EMPTY: GalleryState = {
  items: [],
  isLoaded: false,
  hasFailed: false,
  hasMore: false,
  isLoading: false,
  olderFailed: false,
};

/** The media of one conversation, page by page, for as long as its gallery is open. */
export class MediaGallery implements Readable<GalleryState> {
  private readonly store = createStore(EMPTY);
  /** Loaded without anybody asking. */
  private ownPages = 0;
  private closed = false;

  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;

  constructor(
    private readonly requestPage: MediaSyncApi['requestMediaHistory'],
    private readonly ref: ConversationRef,
  ) {
    void this.load();
  }

  close(): void {
    this.closed = true;
  }

  /** For a list that comes near its end. After a failure it waits for the person. */
  loadOlder = (): void => {
    if (!this.get().olderFailed) void this.load();
  };

  /** The person wants more. */
  lookFurther = (): void => {
    this.ownPages = 0;
    patch(this.store, { olderFailed: false });
    void this.load();
  };

  private async load(): Promise<void> {
    const { items, isLoaded, isLoading, hasFailed, hasMore } = this.get();
    if (isLoading || hasFailed || (isLoaded && !hasMore)) return;
    const last = items.at(-1);
    patch(this.store, { isLoading: true });
    const page = await this.requestPage(this.ref, last?.ts, last?.messageId).catch(() => null);
    if (this.closed) return;
    // Nobody must see it stand still between two pages that load by themselves.
    batch(() => {
      patch(this.store, { isLoading: false });
      if (!page) {
        patch(this.store, isLoaded ? { olderFailed: true } : { hasFailed: true });
        return;
      }
      patch(this.store, {
        items: [...items, ...page.items],
        isLoaded: true,
        // A server that promises more and gives nothing would be asked for ever.
        hasMore: page.hasMore && page.items.length > 0,
      });
      this.fill();
    });
  }

  private fill(): void {
    const { items, hasMore } = this.get();
    const pictures = items.reduce((sum, { attachments }) => sum + imageAttachments(attachments).length, 0);
    if (!hasMore || pictures >= FILL_PICTURES || this.ownPages >= MAX_OWN_PAGES) return;
    this.ownPages++;
    void this.load();
  }
}
