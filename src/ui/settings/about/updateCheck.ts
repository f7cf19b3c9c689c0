import type { UpdateCheckResult } from '../../../account/native/selfUpdateCore';
import { createStore, type Readable } from '../../../state/store';

interface UpdateCheckState {
  readonly checking: boolean;
  /** Result of the last check: null if it failed, undefined before the first. */
  readonly result?: UpdateCheckResult | null;
}

export interface UpdateCheck extends Readable<UpdateCheckState> {
  run(): Promise<void>;
}

/** A check for updates that the person starts, and its result. */
export function createUpdateCheck(check: () => Promise<UpdateCheckResult>): UpdateCheck {
  const { get, set, subscribe } = createStore<UpdateCheckState>({ checking: false });
  return {
    get,
    subscribe,
    async run() {
      set({ checking: true });
      set({ checking: false, result: await check().catch(() => null) });
    },
  };
}
