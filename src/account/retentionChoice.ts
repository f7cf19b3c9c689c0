// How long the server keeps what somebody sends is their own choice, unlike the other preferences, which belong to
// the phone: whoever signs in next starts anew, and finds their own choice when they come back.
import { secureStore } from '../platform/secureStore';
import { KeptValue } from '../state/keptValue';
import { createStore } from '../state/store';
import { createStoreCell } from '../state/storeCell';
import { prefsStore } from '../state/stores/prefsCache';
import {
  DEFAULT_MEDIA_RETENTION,
  knownMediaRetentionPick,
  type RetentionPick,
} from '../vocabulary/files/media';
import { jsonObject } from '../vocabulary/jsonObject';
import { withKey } from '../vocabulary/maps';
import { setPref } from './prefs';

type Choices = ReadonlyMap<string, RetentionPick>;

function parse(stored: string | null): Choices {
  const entries = Object.entries(jsonObject(stored) ?? {});
  return new Map(
    entries.flatMap(([userId, value]) => {
      const pick = knownMediaRetentionPick(value);
      return pick ? [[userId, pick] as const] : [];
    }),
  );
}

const choices = createStore<Choices>(new Map());
const kept = new KeptValue(choices, createStoreCell(secureStore, 'rozerivu.retentionChoices.v1'), {
  parse,
  serialize: (value) => JSON.stringify(Object.fromEntries(value)),
});

/** Puts the choice of the account in force that has just signed in. */
export async function followRetentionOf(userId: string): Promise<void> {
  const held = await kept.load();
  // What an earlier version has kept, without saying whose it is, stays until somebody chooses.
  if (held.size === 0) return;
  const pick = held.get(userId) ?? DEFAULT_MEDIA_RETENTION;
  if (prefsStore.get().defaultRetention !== pick) setPref('defaultRetention', pick);
}

export function chooseRetention(userId: string, pick: RetentionPick): void {
  kept.change((held) => withKey(held, userId, pick));
  setPref('defaultRetention', pick);
}
