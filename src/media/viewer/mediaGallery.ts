import { batch } from '../../state/signal';
import { createStore, patch, type Readable } from '../../state/store';
import type { ConversationRef } from '../../vocabulary/chat/places';
import { imageAttachments, type MediaHistoryItem } from '../../vocabulary/files/media';
import type { MediaSyncApi } from '../types';

/** Pages are loaded until there are this many pictures: fewer leave the first screen half empty. */
const FILL_PICTURES = 24;
/** How many pages load without the person asking: a conversation may hold years of messages without a picture. */
const MAX_OWN_PAGES = 10;

export interface GalleryState {
  /** Newest first. */
  readonly items: readonly MediaHistoryItem[];
  /** The first page has been loaded. */
  readonly isLoaded: boolean;
  /** The first page couldn't be loaded. */
  readonly hasFailed: boolean;
  /** There are older items. */
  readonly hasMore: boolean;
  readonly isLoading: boolean;
  /** The last older page couldn't be loaded. */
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
  /** How many pages were loaded without the person asking. */
  private ownPages = 0;
  private closed = false;
  /** Ids of messages deleted since the gallery was opened; a page on its way may still contain them. */
  private readonly gone = new Set<string>();
  private readonly leave: () => void;

  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;

  constructor(
    private readonly sync: Pick<MediaSyncApi, 'requestMediaHistory' | 'onDeleted'>,
    private readonly ref: ConversationRef,
  ) {
    this.leave = sync.onDeleted((messageId) => {
      this.gone.add(messageId);
      patch(this.store, { items: this.get().items.filter(this.isThere) });
    });
    void this.load();
  }

  close(): void {
    this.closed = true;
    this.leave();
  }

  /** For a list that comes near its end. After a failure only `lookFurther` tries again. */
  loadOlder = (): void => {
    if (!this.get().olderFailed) void this.load();
  };

  /** The person asks for more. */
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
    const page = await this.sync.requestMediaHistory(this.ref, last?.ts, last?.messageId).catch(() => null);
    if (this.closed) return;
    // In one batch, so that the gallery doesn't seem to stop between two pages that load by themselves.
    batch(() => {
      patch(this.store, { isLoading: false });
      if (!page) {
        patch(this.store, isLoaded ? { olderFailed: true } : { hasFailed: true });
        return;
      }
      patch(this.store, {
        items: [...this.get().items, ...page.items.filter(this.isThere)],
        isLoaded: true,
        // Otherwise a server that promises more but sends empty pages would be asked for ever.
        hasMore: page.hasMore && page.items.length > 0,
      });
      this.fill();
    });
  }

  private isThere = ({ messageId }: MediaHistoryItem): boolean => !this.gone.has(messageId);

  private fill(): void {
    const { items, hasMore } = this.get();
    const pictures = items.reduce((sum, { attachments }) => sum + imageAttachments(attachments).length, 0);
    if (!hasMore || pictures >= FILL_PICTURES || this.ownPages >= MAX_OWN_PAGES) return;
    this.ownPages++;
    void this.load();
  }
}
