// What the person has arranged on the screen of a call. It lasts as long as the call, also while the screen is away.
import { createStore, patch, type Readable } from '../../state/store';

interface CallViewState {
  /** The picture that was asked to fill the screen. */
  readonly fullId: string | null;
  /** The buttons over that picture are out of the way. */
  readonly chromeHidden: boolean;
  /** Pictures that this phone doesn't show. */
  readonly hiddenIds: ReadonlySet<string>;
  /** The picture whose choices are open. */
  readonly sheetId: string | null;
  /** How far the pictures were scrolled. */
  readonly scrolledTo: number;
  /** Somebody else has been seen there. */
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
  /** For the next call. */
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
