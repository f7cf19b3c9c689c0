import { type Clock, systemClock } from '../../platform/clock';
import type { SecureStore } from '../../platform/storage/secureStore';
import { createStoreCell } from '../../state/storeCell';
import { jsonObject } from '../../vocabulary/jsonObject';

/** How long a new account counts as made on this device. */
const SIGNUP_NOTE_MAX_AGE_MS = 3_600_000;

const signUpKey = (serverUrl: string, email: string) => `${serverUrl}|${email.trim().toLowerCase()}`;

/** Remembers the accounts just made on this device. They are stored, since the link in the mail may restart the app. */
export class SignUpNotes {
  private readonly cell;

  constructor(
    secureStore: SecureStore,
    private readonly clock: Pick<Clock, 'now'> = systemClock,
  ) {
    this.cell = createStoreCell(secureStore, 'rozerivu.signUps');
  }

  note(serverUrl: string, email: string): Promise<void> {
    return this.change((notedAt) => void notedAt.set(signUpKey(serverUrl, email), this.clock.now()));
  }

  /** True once for each account that was noted and isn't too old. */
  take(serverUrl: string, email: string): Promise<boolean> {
    return this.change((notedAt) => notedAt.delete(signUpKey(serverUrl, email)));
  }

  async clear(): Promise<void> {
    await this.cell.delete();
  }

  private change<T>(step: (notedAt: Map<string, unknown>) => T): Promise<T> {
    return this.cell.inTurn(async ({ read, write }) => {
      const stored = Object.entries(jsonObject(await read()) ?? {});
      const now = this.clock.now();
      const notedAt = new Map(stored.filter(([, at]) => now - Number(at) <= SIGNUP_NOTE_MAX_AGE_MS));
      const result = step(notedAt);
      if (stored.length > 0 || notedAt.size > 0) await write(JSON.stringify(Object.fromEntries(notedAt)));
      return result;
    });
  }
}
