import type { Clock } from '../platform/clock';

const REPLY_MS = 15_000;

interface Waiter<F> {
  readonly fits: (frame: F) => boolean;
  readonly settle: (frame: F | null) => void;
}

/**
 * Frames that somebody waits for. An answer carries no number of its question, so each waiter says what it takes
 * for its answer; several may take the same frame.
 */
export class Replies<F extends { readonly type: string }> {
  private readonly waiting = new Set<Waiter<F>>();

  constructor(private readonly clock: Pick<Clock, 'setTimer'>) {}

  /** Call it before the question goes out. Null when nothing fits in time, or when the line broke. */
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

  /** Whether somebody was waiting for it. */
  offer(frame: F): boolean {
    const meant = [...this.waiting].filter(({ fits }) => fits(frame));
    for (const waiter of meant) waiter.settle(frame);
    return meant.length > 0;
  }

  /** No answer can come any more. */
  end(): void {
    for (const { settle } of [...this.waiting]) settle(null);
  }
}
