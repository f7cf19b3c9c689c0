import { type Clock, systemClock } from '../../platform/clock';

/** How long a new account counts as made on this device. */
const SIGNUP_NOTE_MAX_AGE_MS = 3_600_000;

const signUpKey = (serverUrl: string, email: string) => `${serverUrl}|${email.trim().toLowerCase()}`;

/** Which accounts were just made on this device; forgotten when the app ends. */
export class SignUpNotes {
  private readonly notedAt = new Map<string, number>();

  constructor(private readonly clock: Pick<Clock, 'now'> = systemClock) {}

  note(serverUrl: string, email: string): void {
    this.notedAt.set(signUpKey(serverUrl, email), this.clock.now());
  }

  /** Answers once for each note, and no for one that is too old. */
  take(serverUrl: string, email: string): boolean {
    const key = signUpKey(serverUrl, email);
    const notedAt = this.notedAt.get(key);
    this.notedAt.delete(key);
    return notedAt !== undefined && this.clock.now() - notedAt <= SIGNUP_NOTE_MAX_AGE_MS;
  }

  clear(): void {
    this.notedAt.clear();
  }
}
