// How long the server keeps what somebody sends is a choice of the account, unlike the other preferences, which belong
// to the phone and stay for the next account.
import type { SecureStore } from '../platform/storage/secureStore';
import { keepRetentions } from '../state/keptRetentions';
import { DEFAULT_MEDIA_RETENTION, type RetentionPick } from '../vocabulary/files/retention';
import { withKey } from '../vocabulary/maps';
import type { Prefs } from './prefs';

export interface RetentionChoices {
  /** Applies the choice of the account that has just signed in. */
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
      // The choice of an earlier version, which names no account, stays in force until somebody chooses.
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
