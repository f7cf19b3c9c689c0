import type { Clock } from '../platform/clock';

const REPLY_MS = 15_000;

interface Waiter<F> {
  readonly fits: (frame: F) => boolean;
  readonly settle: (frame: F | null) => void;
}

/**
 * Matches responses to requests. A response does not name its request, so each waiter says which frame it accepts;
 * several may accept the same one.
 */
export class Replies<F extends { readonly type: string }> {
  private readonly waiting = new Set<Waiter<F>>();

  constructor(private readonly clock: Pick<Clock, 'setTimer'>) {}

  /** Call it before sending the request. Null when no frame fits before the timeout, or when the connection broke. */
  next<T extends F['type']>(
    types: readonly T[],
    fits: (frame: Extract<F, { readonly type: T }>) => boolean = () => true,
    ms = REPLY_MS,
  ): Promise<Extract<F, { readonly type: T }> | null> {
    type Answer = Extract<F, { readonly type: T }>;
    return new Promise((resolve) => {
      const waiter: Waiter<F> = {
        fits: (frame) => types.includes(frame.type as T) && fits(frame as Answer),
        settle: (frame) => {
          this.waiting.delete(waiter);
          stopTimer();
          resolve(frame as Answer | null);
        },
      };
      const stopTimer = this.clock.setTimer(ms, () => waiter.settle(null));
      this.waiting.add(waiter);
    });
  }

  /** Hands a frame to those who wait for it; false when nobody does. */
  offer(frame: F): boolean {
    const meant = [...this.waiting].filter(({ fits }) => fits(frame));
    for (const waiter of meant) waiter.settle(frame);
    return meant.length > 0;
  }

  /** Ends all waiting, as no response can come any more. */
  end(): void {
    for (const { settle } of [...this.waiting]) settle(null);
  }
}
