import type { Clock } from '../../platform/clock';
import { remember } from '../../vocabulary/maps';

interface Limits {
  readonly most: number;
  readonly lifeMs: number;
}

/** A cache of the newest entries, none of which lives longer than `lifeMs`. */
export function createRecents<T>(clock: Pick<Clock, 'monotonic'>, { most, lifeMs }: Limits) {
  const entries = new Map<string, { readonly value: T; readonly at: number }>();
  return {
    set: (key: string, value: T) => remember(entries, key, { value, at: clock.monotonic() }, most),
    get(key: string): T | undefined {
      const entry = entries.get(key);
      if (!entry || clock.monotonic() - entry.at < lifeMs) return entry?.value;
      entries.delete(key);
      return undefined;
    },
    delete: (key: string) => void entries.delete(key),
    clear: () => entries.clear(),
  };
}
