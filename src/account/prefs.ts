// The person's preferences across starts. Signing out leaves them.
import { secureStore } from '../platform/secureStore';
import { KeptValue } from '../state/keptValue';
import { createStoreCell } from '../state/storeCell';
import { type AppPrefs, parsePrefs, prefsStore } from '../state/stores/prefsCache';

export type SetPref = <K extends keyof AppPrefs>(name: K, value: AppPrefs[K]) => void;

const kept = new KeptValue(prefsStore, createStoreCell(secureStore, 'rozerivu.prefs.v1'), {
  parse: parsePrefs,
  serialize: JSON.stringify,
});

/** The stored preferences; the defaults when they can't be read. */
export const readPrefs = (): Promise<AppPrefs> => kept.peek();

/** Makes the stored preferences those in force. */
export const loadPrefs = (): Promise<AppPrefs> => kept.load();

export const savePrefs = (prefs: AppPrefs): void => kept.change(() => prefs);

export const setPref: SetPref = (name, value) => kept.change((prefs) => ({ ...prefs, [name]: value }));

/** One stored preference, for code that runs without a screen. */
export const headlessPref = async <K extends keyof AppPrefs>(name: K): Promise<AppPrefs[K]> =>
  (await readPrefs())[name];
