import type { Clock } from '../../platform/clock';

/**
 * A server that closes a connection sooner after the sign-in may have too much to do, or fail on something of this account.
 */
const SHORT_LIFE_MS = 3000;
/**
 * While it starts again, a few connections in a row may be as short. And if something that the phone sends breaks them, that
 * is held back or given up after `MOST_TRIES`: the person shouldn't have to wait long for it.
 */
const MOST_SHORT_LIVES = 3;

export interface RetryLimits {
  /** The wait before a lost connection is opened again doubles with each attempt, up to the longest. */
  readonly firstRetryMs: number;
  readonly longestRetryMs: number;
}

/** Tells how long to wait before a lost connection is opened again. */
export class RetryWaits {
  private waitMs: number;
  // Times are those of the monotonic clock: the person may set the phone's clock.
  /** When the server let the phone in on this connection, if it did. */
  private letInAt: number | null = null;
  /** When the next attempt is due if nobody asks for one sooner. */
  private dueAt = 0;
  /** Whether somebody has asked for a connection since the last wait began. */
  private isAsked = false;
  /** How many connections in a row the server closed after a short life. */
  private shortLives = 0;

  constructor(
    private readonly clock: Pick<Clock, 'monotonic'>,
    private readonly limits: RetryLimits,
  ) {
    this.waitMs = limits.firstRetryMs;
  }

  get haveGrownTwice(): boolean {
    return this.waitMs > 2 * this.limits.firstRetryMs;
  }

  startOver(): void {
    this.waitMs = this.limits.firstRetryMs;
    this.dueAt = 0;
    this.isAsked = false;
  }

  /** To be called when the server has answered the sign-in or the like. */
  letIn(): void {
    this.startOver();
    this.letInAt = this.clock.monotonic();
  }

  /**
   * To be called when a connection has ended. Some networks break each one after a moment; if that made the waits longer,
   * people would hardly ever be connected there. So only those count that the server closed.
   */
  ended(byServer: boolean): void {
    // A failed attempt says nothing about how long connections last.
    if (this.letInAt === null) return;
    const wasShort = byServer && this.clock.monotonic() - this.letInAt < SHORT_LIFE_MS;
    this.letInAt = null;
    this.shortLives = wasShort ? this.shortLives + 1 : 0;
    this.grow(2 ** Math.max(0, this.shortLives - MOST_SHORT_LIVES));
  }

  /** Makes the next wait short. */
  ask(): void {
    this.isAsked = true;
  }

  /** The wait from now on until the next attempt. */
  next(sinceLastMs: number): number {
    const { isAsked } = this;
    this.isAsked = false;
    // Not at once: people may go on pressing for as long as the server is down.
    const shortestMs = this.waitMs / 4;
    const now = this.clock.monotonic();
    // An attempt that somebody asked for takes no other's place: pressing in a tunnel doesn't make later waits longer.
    if (this.dueAt <= now) {
      // After a restart of the server, not all phones come back at the same moment.
      const chanceMs = (Math.random() * (this.waitMs - this.limits.firstRetryMs)) / 4;
      this.dueAt = now + this.waitMs - chanceMs;
      this.grow(2);
    }
    return isAsked ? shortestMs - sinceLastMs : Math.max(shortestMs, this.dueAt - now);
  }

  private grow(times: number): void {
    this.waitMs = Math.min(this.waitMs * times, this.limits.longestRetryMs);
  }
}
