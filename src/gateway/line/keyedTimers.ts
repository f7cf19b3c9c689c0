import type { Cancel, Clock } from '../../platform/clock';

interface Timer {
  readonly due: number;
  readonly onEnd: () => void;
}

/**
 * One running timer for each key; starting a key again replaces its timer. All keys share one system timer, because
 * creating one takes longer than everything else that a typing notice needs.
 */
export class KeyedTimers<K = string> {
  private readonly running = new Map<K, Timer>();
  private next: { readonly due: number; readonly cancel: Cancel } | null = null;

  constructor(private readonly clock: Pick<Clock, 'setTimer' | 'monotonic'>) {}

  start(key: K, ms: number, onEnd: () => void): void {
    const due = this.clock.monotonic() + ms;
    this.running.set(key, { due, onEnd });
    if (!this.next || due < this.next.due) this.wakeAt(due, ms);
  }

  stop(key: K): void {
    if (this.running.delete(key) && this.running.size === 0) this.stopAll();
  }

  stopAll(): void {
    this.running.clear();
    this.next?.cancel();
    this.next = null;
  }

  private wakeAt(due: number, ms: number): void {
    this.next?.cancel();
    this.next = { due, cancel: this.clock.setTimer(ms, () => this.wake()) };
  }

  private wake(): void {
    this.next = null;
    const now = this.clock.monotonic();
    const over = [...this.running].filter(([, { due }]) => due <= now).sort(([, a], [, b]) => a.due - b.due);
    try {
      for (const [key, timer] of over) {
        // The callback of an earlier timer may have stopped or restarted this one.
        if (this.running.get(key) !== timer) continue;
        this.running.delete(key);
        timer.onEnd();
      }
    } finally {
      // The remaining timers go on even if a callback has thrown.
      this.wakeForNext(now);
    }
  }

  private wakeForNext(now: number): void {
    let due = this.next?.due ?? Number.POSITIVE_INFINITY;
    const before = due;
    for (const timer of this.running.values()) due = Math.min(due, timer.due);
    if (due < before) this.wakeAt(due, due - now);
  }
}
