import { createStore, patch, type Readable, type Store } from '../../state/store';

/** Older pictures are loaded when the person is this close to the last one. */
const PREFETCH_WITHIN = 3;

export interface PagedPictures {
  /** A key for each picture, in their order. */
  readonly keys: readonly string[];
  /** Whether older pictures can be loaded; absent for a fixed list. */
  readonly hasMore?: boolean;
  readonly isLoading?: boolean;
  readonly olderFailed?: boolean;
}

export interface PagerActions {
  /** Loads older pictures ahead, before the person reaches the last one. */
  loadOlder(): void;
  /** Loads older pictures because the person has stepped past the last one. */
  lookFurther(): void;
}

interface PagerView {
  readonly index: number;
  readonly canGoBack: boolean;
  readonly canGoOn: boolean;
  /** The person has stepped past the last picture; the next one is shown as soon as it is there. */
  readonly isWaiting: boolean;
  /** There are older pictures, but loading them failed. */
  readonly failedAtEnd: boolean;
}

/** Steps through the pictures of a lightbox, and on into those that are still to be loaded. */
export class LightboxPager implements Readable<PagerView> {
  private readonly store: Store<PagerView>;
  private readonly leave: () => void;
  /** The length of the list when older pictures were last loaded ahead: this happens once for each length. */
  private prefetchedAt = -1;
  /** The key of the picture that is shown, whose index changes when others are deleted. */
  private shown: string | undefined;

  constructor(
    private readonly pictures: Readable<PagedPictures>,
    first: number,
    private readonly actions?: PagerActions,
  ) {
    this.store = createStore<PagerView>({
      index: first,
      isWaiting: false,
      canGoBack: false,
      canGoOn: false,
      failedAtEnd: false,
    });
    this.leave = pictures.subscribe(this.settle);
    this.settle();
  }

  get = (): PagerView => this.store.get();
  subscribe = (listener: () => void): (() => void) => this.store.subscribe(listener);

  close(): void {
    this.leave();
  }

  go = (step: 1 | -1): void => {
    const { keys, hasMore } = this.pictures.get();
    const count = keys.length;
    const next = this.get().index + step;
    if (count === 0 || next < 0) return;
    if (next >= count) {
      if (!hasMore) return;
      patch(this.store, { isWaiting: true });
      // `isWaiting` stays set only if `pictures` says that they are loading, which a screen does a moment later.
      this.actions?.lookFurther();
      return;
    }
    this.shown = keys[next];
    patch(this.store, { index: next, isWaiting: false });
    this.settle();
  };

  private settle = (): void => {
    const { keys, hasMore = false, isLoading = false, olderFailed = false } = this.pictures.get();
    const count = keys.length;
    const held = this.get();
    const last = Math.max(0, count - 1);
    const place = keys[held.index] === this.shown ? held.index : keys.indexOf(this.shown ?? '');
    const at = place < 0 ? held.index : place;
    const hasCome = held.isWaiting && at < last;
    const index = Math.min(hasCome ? at + 1 : at, last);
    this.shown = keys[index];
    patch(this.store, {
      index,
      isWaiting: held.isWaiting && !hasCome && hasMore && isLoading,
      canGoBack: index > 0,
      canGoOn: index < last || hasMore,
      failedAtEnd: hasMore && olderFailed && !isLoading && index === last,
    });
    if (!hasMore || isLoading || count === 0 || index < count - PREFETCH_WITHIN) return;
    if (this.prefetchedAt === count) return;
    this.prefetchedAt = count;
    this.actions?.loadOlder();
  };
}
