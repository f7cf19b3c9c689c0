// Drafts are held in the memory of one window. An encrypted copy passes them to the window that takes over, and to the
// next start if the system has closed the app.

import type { AppState } from '../../platform/appState';
import type { Cancel, Clock } from '../../platform/clock';
import { nextTask } from '../../platform/nextTask';
import type { SecureStore } from '../../platform/storage/secureStore';
import { createStoreCell, type StoreCell, UNREADABLE } from '../../state/storeCell';
import { type DraftStore, textDraft, type WrittenDraft } from '../../state/stores/drafts';
import { createTokenStore } from '../../state/stores/secureTokenStore';
import { isObject, jsonObject } from '../../vocabulary/jsonObject';

/** Joins a few keystrokes into one write, and is short enough for the loss of them not to matter. */
const SAVE_AFTER_MS = 300;

/** Earlier versions set some texts aside, to be put back by hand. */
type StoredDraft = WrittenDraft & { readonly aside?: readonly Pick<WrittenDraft, 'text' | 'picked'>[] };

const isStoredDraft = (value: unknown): value is StoredDraft =>
  isObject(value) &&
  typeof value.key === 'string' &&
  typeof value.text === 'string' &&
  Array.isArray(value.picked) &&
  Array.isArray(value.edits ?? []) &&
  Array.isArray(value.aside ?? []);

export function createCarriedDrafts(secureStore: SecureStore, drafts: DraftStore) {
  const cell = createStoreCell(secureStore, 'rozerivu.drafts.v1');
  const { getToken } = createTokenStore(secureStore);
  /** The stored copy as this window knows it; undefined until the window has taken it over, and may replace it. */
  let stored: string | null | undefined;
  /** Whether the stored copy is that of the account which is signed in, and still has to be restored. */
  let isDue = false;

  const restore = async (read: StoreCell['read']): Promise<void> => {
    const found = await read();
    // Drafts that can't be read stay as they are. The next save tries again.
    if (found === UNREADABLE || !isDue) return;
    isDue = false;
    stored = found;
    const all = jsonObject(found);
    for (const { key, aside = [], ...draft } of Array.isArray(all) ? all.filter(isStoredDraft) : []) {
      for (const returned of [draft, ...aside]) drafts.handBack(key, textDraft(returned));
    }
  };

  /** Brings the stored copy up to date. */
  const save = (): Promise<void> =>
    cell.inTurn(async ({ read, write, delete: forget }) => {
      if (isDue) await restore(read);
      // Another window may have signed out while this one was suspended: its drafts must not be stored again.
      const signedOut = await getToken().then(
        (token) => !token,
        () => false,
      );
      if (stored === undefined || signedOut) return;
      const written = drafts.writtenDrafts();
      const text = written.length > 0 ? JSON.stringify(written) : null;
      // Without a change, a suspended window must not replace what another one has written since.
      if (text === stored) return;
      if (await (text === null ? forget() : write(text))) stored = text;
    });

  return {
    save,

    /** Whether stored drafts haven't been restored yet: without a connection nobody knows who is signed in. */
    holdsUntaken: async (): Promise<boolean> =>
      stored === undefined && typeof (await cell.read()) === 'string',

    /**
     * Updates the copy while people write, and at the latest when the app goes to the background. `sentIsStored`
     * resolves once all messages sent so far are stored as such.
     */
    follow(appState: AppState, clock: Clock, sentIsStored: () => Promise<unknown>): () => void {
      let waiting: Cancel | null = null;
      const saveNow = () => {
        waiting?.();
        waiting = null;
        void save();
      };
      const saveOnceStored = async () => {
        // The composer is emptied a moment before its message is sent.
        await nextTask();
        await sentIsStored();
        if (waiting) saveNow();
      };
      let lastCount = drafts.writtenDrafts().length;
      const ends = [
        drafts.onWriting(() => {
          waiting ??= clock.setTimer(SAVE_AFTER_MS, saveNow);
          const count = drafts.writtenDrafts().length;
          // A sent text must not come back as a draft, but until its message is stored, the draft is the only copy.
          if (count < lastCount) void saveOnceStored();
          // An unsent text that comes back in the background is saved at once: timers run late there, and the system
          // may close the app.
          else if (appState.current() !== 'active') saveNow();
          lastCount = count;
        }),
        appState.onChange((phase) => phase !== 'active' && saveNow()),
      ];
      return () => {
        waiting?.();
        waiting = null;
        for (const end of ends) end();
      };
    },

    /** To be called when the session ends by itself: the drafts then wait for the same person. */
    setAside(): Promise<void> {
      const written = drafts.writtenDrafts();
      return cell.inTurn(async ({ write }) => {
        const isTaken = stored !== undefined;
        stored = undefined;
        isDue = false;
        if (isTaken && written.length > 0) await write(JSON.stringify(written));
      });
    },

    /** Deletes the stored copy. */
    forget: (): Promise<void> =>
      cell.inTurn(async ({ delete: forget }) => {
        stored = undefined;
        isDue = false;
        await forget();
      }),

    /** To be called once it is known who is signed in, if anybody: restores their drafts, and drops those of others. */
    take(userId: string | null): Promise<void> {
      stored = undefined;
      isDue = userId !== null;
      return save();
    },
  };
}
