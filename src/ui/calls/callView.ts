// What the person has set on the call screen. It is kept for the whole call, also while that screen is closed.
import { createStore, patch, type Readable } from '../../state/store';

interface CallViewState {
  /** The tile that the person opened full screen. */
  readonly fullId: string | null;
  /** The buttons over the full-screen video are hidden. */
  readonly chromeHidden: boolean;
  /** Tiles whose video this phone doesn't show, by `lastingId`, which stays the same when somebody reconnects. */
  readonly hiddenIds: ReadonlySet<string>;
  /** The tile whose actions are open in a sheet. */
  readonly sheetId: string | null;
  /** How far the person has scrolled the tiles. */
  readonly scrolledTo: number;
  /** Somebody else has been in the call at some time. */
  readonly hadPeople: boolean;
}

export interface CallView extends Readable<CallViewState> {
  open(tileId: string): void;
  leaveFull(): void;
  toggleChrome(): void;
  toggleHidden(lastingId: string): void;
  setSheet(tileId: string | null): void;
  setScrolledTo(y: number): void;
  notePeople(): void;
  /** Called when the call has ended. */
  reset(): void;
}

export function createCallView(): CallView {
  const store = createStore<CallViewState>({
    fullId: null,
    chromeHidden: false,
    hiddenIds: new Set(),
    sheetId: null,
    scrolledTo: 0,
    hadPeople: false,
  });
  return {
    get: store.get,
    subscribe: store.subscribe,
    reset: store.reset,
    open: (fullId) => patch(store, { fullId, chromeHidden: false }),
    leaveFull: () => patch(store, { fullId: null, chromeHidden: false }),
    toggleChrome: () => patch(store, { chromeHidden: !store.get().chromeHidden }),
    toggleHidden(lastingId) {
      const hiddenIds = new Set(store.get().hiddenIds);
      if (!hiddenIds.delete(lastingId)) hiddenIds.add(lastingId);
      patch(store, { hiddenIds });
    },
    setSheet: (sheetId) => patch(store, { sheetId }),
    notePeople: () => patch(store, { hadPeople: true }),
    setScrolledTo: (scrolledTo) => patch(store, { scrolledTo }),
  };
}
