import type { UpdateCheckResult } from '../../../account/updates/selfUpdateCore';
import { createStore, type Readable } from '../../../state/store';

interface UpdateCheckState {
  readonly checking: boolean;
  /** Of the last check; null when it broke off, undefined before the first. */
  readonly result?: UpdateCheckResult | null;
}

export interface UpdateCheck extends Readable<UpdateCheckState> {
  run(): Promise<void>;
}

/** A look for updates that the person asks for, and what came of it. */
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
