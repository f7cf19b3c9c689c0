// Drafts live in the memory of one window. A sealed copy goes on to the window that takes its place, and to the next
// start when the system has dropped the app.

import type { AppState } from '../../platform/appState';
import type { Cancel, Clock } from '../../platform/clock';
import { nextTask } from '../../platform/nextTask';
import type { SecureStore } from '../../platform/secureStore';
import { createStoreCell, UNREADABLE } from '../../state/storeCell';
import { type DraftKey, type DraftStore, textDraft, type WrittenDraft } from '../../state/stores/drafts';
import { createTokenStore } from '../../state/stores/secureTokenStore';
import { isObject, jsonObject } from '../../vocabulary/jsonObject';

/** Long enough to take in a few keystrokes, and too short for anybody to miss what is lost with it. */
const SAVE_AFTER_MS = 300;

const isWrittenDraft = (value: unknown): value is WrittenDraft =>
  isObject(value) &&
  typeof value.key === 'string' &&
  typeof value.text === 'string' &&
  Array.isArray(value.picked) &&
  Array.isArray(value.edits ?? []) &&
  Array.isArray(value.aside ?? []);

export function createCarriedDrafts(secureStore: SecureStore, drafts: DraftStore) {
  const cell = createStoreCell(secureStore, 'rozerivu.drafts.v1');
  const { getToken } = createTokenStore(secureStore);
  /** What is stored; undefined as long as this window hasn't taken it over, and so must not replace it. */
  let stored: string | null | undefined;

  /** Brings the stored copy up to date. */
  const save = (): Promise<void> =>
    cell.inTurn(async ({ write, delete: forget }) => {
      // Another window may have signed out while this one slept, and what it wrote went with the account.
      const signedOut = await getToken().then(
        (token) => !token,
        () => false,
      );
      if (stored === undefined || signedOut) return;
      const written = drafts.writtenDrafts();
      const text = written.length > 0 ? JSON.stringify(written) : null;
      // A window that slept since must not replace what the next one has written.
      if (text === stored) return;
      if (await (text === null ? forget() : write(text))) stored = text;
    });

  return {
    save,

    /** Some are stored and stand in no composer yet: without a connection nobody knows who is signed in. */
    holdsUntaken: async (): Promise<boolean> =>
      stored === undefined && typeof (await cell.read()) === 'string',

    /**
     * Keeps the copy up to date while people write, and at the latest when the app leaves the screen. `sentIsStored`
     * resolves when all that was sent so far has been written down in its own place.
     */
    follow(appState: AppState, clock: Clock, sentIsStored: () => Promise<unknown>): () => void {
      let waiting: Cancel | null = null;
      const saveNow = () => {
        waiting?.();
        waiting = null;
        void save();
      };
      const saveOnceStored = async () => {
        // A composer is empty a moment before its text is handed on.
        await nextTask();
        await sentIsStored();
        if (waiting) saveNow();
      };
      let lastCount = drafts.writtenDrafts().length;
      const ends = [
        drafts.onWriting(() => {
          waiting ??= clock.setTimer(SAVE_AFTER_MS, saveNow);
          const count = drafts.writtenDrafts().length;
          // A text that was sent must not come back as a draft; but until its message is stored, there is no other copy.
          if (count < lastCount) void saveOnceStored();
          // What comes back unsent while the app is out of sight: timers are late there, and the system may drop the app.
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

    /** The session has ended, but what stands in the composers is still the person's. */
    setAside(): Promise<void> {
      const written = drafts.writtenDrafts();
      return cell.inTurn(async ({ write }) => {
        const isTaken = stored !== undefined;
        stored = undefined;
        if (isTaken && written.length > 0) await write(JSON.stringify(written));
      });
    },

    /** Deletes the stored copy. */
    forget: (): Promise<void> =>
      cell.inTurn(async ({ delete: forget }) => {
        stored = undefined;
        await forget();
      }),

    /** To be called when it is known whose drafts are wanted, or that nobody's are; those of anybody else go. */
    async take(userId: string | null): Promise<void> {
      stored = undefined;
      if (!userId) return;
      await cell.inTurn(async ({ read }) => {
        const found = await read();
        stored = found === UNREADABLE ? null : found;
      });
      const found = jsonObject(stored);
      for (const { key, ...written } of Array.isArray(found) ? found.filter(isWrittenDraft) : []) {
        drafts.handBack(key as DraftKey, textDraft(written), () => {});
      }
      await save();
    },
  };
}
