// How long the server keeps what somebody sends is their own choice, unlike the other preferences, which belong to
// the phone: whoever signs in next starts anew, and finds their own choice when they come back.
import type { SecureStore } from '../platform/secureStore';
import { keepRetentions } from '../state/keptRetentions';
import { DEFAULT_MEDIA_RETENTION, type RetentionPick } from '../vocabulary/files/media';
import { withKey } from '../vocabulary/maps';
import type { Prefs } from './prefs';

export interface RetentionChoices {
  /** Puts the choice of the account in force that has just signed in. */
  follow(userId: string): Promise<void>;
  choose(userId: string, pick: RetentionPick): void;
}

export function createRetentionChoices(
  secureStore: SecureStore,
  prefs: Pick<Prefs, 'get' | 'set'>,
): RetentionChoices {
  const kept = keepRetentions(secureStore, 'rozerivu.retentionChoices.v1');
  return {
    async follow(userId) {
      const held = await kept.load();
      // What an earlier version has kept, without saying whose it is, stays until somebody chooses.
      if (held.size === 0) return;
      const pick = held.get(userId) ?? DEFAULT_MEDIA_RETENTION;
      if (prefs.get().defaultRetention !== pick) prefs.set('defaultRetention', pick);
    },
    choose(userId, pick) {
      kept.change((held) => withKey(held, userId, pick));
      prefs.set('defaultRetention', pick);
    },
  };
}
