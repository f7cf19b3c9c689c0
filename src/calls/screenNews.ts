import type { Clock } from '../platform/clock';
import type { Readable } from '../state/store';
import type { CallState } from './controller/types';

/** How long two devices with a good connection take to negotiate. */
const AGREEING_MS = 100;

/**
 * Tells the screens of changes in a call. When somebody joins, the screens wait a moment: rendering in between would
 * delay the connection, and people wait for one another's voice.
 */
export class ScreenNews {
  private people = 0;
  private quietUntil = Number.NEGATIVE_INFINITY;
  private readonly waiting = new Set<() => void>();

  constructor(
    private readonly call: Readable<CallState>,
    private readonly clock: Clock,
  ) {}

  /** The same value, whose subscribers are told with that delay. */
  of<T>({ get, subscribe }: Readable<T>): Readable<T> {
    return {
      get,
      subscribe: (listener) => {
        const tell = () => listener();
        const leave = subscribe(() => this.tell(tell));
        return () => {
          leave();
          this.waiting.delete(tell);
        };
      },
    };
  }

  private tell(listener: () => void): void {
    const { phase, participants } = this.call.get();
    const people = phase === 'active' ? participants.size + 1 : 0;
    const now = this.clock.monotonic();
    if (people > this.people && now >= this.quietUntil) this.quietUntil = now + AGREEING_MS;
    this.people = people;
    if (now >= this.quietUntil || people === 0) {
      listener();
      return;
    }
    if (this.waiting.size === 0) this.clock.setTimer(this.quietUntil - now, this.tellAll);
    this.waiting.add(listener);
  }

  private readonly tellAll = (): void => {
    for (const listener of this.waiting) {
      this.waiting.delete(listener);
      listener();
    }
  };
}
