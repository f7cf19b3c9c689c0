import type { AppState } from '../../platform/appState';
import type { Cancel, Clock } from '../../platform/clock';
import { createStore, type Store } from '../store';

export const NOTICE_MS = 5000;
const PRIORITY_NOTICE_MS = 20_000;
/** The same notice, raised again within this time, changes nothing: hundreds of messages may cause it. */
const SAME_NOTICE_MS = 500;

export type NoticeState = {
  readonly notice: string | null;
  /** When the shown notice was last raised; 0 before the first. */
  readonly raisedAt: number;
};

export type NoticeBoard = Pick<Store<NoticeState>, 'get' | 'subscribe'> & {
  showNotice(text: string, options?: { readonly priority?: boolean }): void;
  /** Takes an ordinary notice away before its time. */
  dismiss(): void;
  /** Removes the notice, even one with priority. */
  clear(): void;
  dispose(): void;
};

/**
 * Priority notices gather, a line each, and keep ordinary ones away while they show. With `appState`, a notice that was
 * raised in the background has its full time once the app is in front.
 */
export function createNoticeBoard(clock: Clock, ordinaryMs = NOTICE_MS, appState?: AppState): NoticeBoard {
  const { get, set, subscribe } = createStore<NoticeState>({ notice: null, raisedAt: 0 });
  let held: string | null = null;
  let cancel: Cancel = () => {};

  const show = (notice: string, ms: number) => {
    cancel();
    const start = () => {
      cancel = clock.setTimer(ms, () => {
        held = null;
        set({ ...get(), notice: null });
      });
    };
    if (!appState || appState.current() === 'active') start();
    else {
      cancel = appState.onChange((phase) => {
        if (phase !== 'active') return;
        cancel();
        start();
      });
    }
    set({ notice, raisedAt: clock.now() });
  };

  const isJustRaised = (text: string) => {
    const { notice, raisedAt } = get();
    return notice === text && clock.now() - raisedAt < SAME_NOTICE_MS;
  };

  const clear = () => {
    cancel();
    held = null;
    set({ ...get(), notice: null });
  };

  return {
    get,
    subscribe,
    clear,
    showNotice(text, { priority = false } = {}) {
      if (priority) {
        held = held !== null && !held.includes(text) ? `${held}\n${text}` : text;
        show(held, PRIORITY_NOTICE_MS);
      } else if (held === null && !isJustRaised(text)) show(text, ordinaryMs);
    },
    dismiss() {
      if (held === null) clear();
    },
    dispose: () => cancel(),
  };
}
