import type { Cancel, Clock } from '../platform/clock';

interface Running {
  readonly due: number;
  readonly onEnd: () => void;
}

/**
 * One running timer for each key; starting a key again replaces its timer. People type by the dozen, so all
 * of them share one timer of the clock, set for whichever ends first.
 */
export class KeyedTimers<K = string> {
  private readonly running = new Map<K, Running>();
  private armed: { readonly due: number; readonly cancel: Cancel } | null = null;

  constructor(private readonly clock: Pick<Clock, 'setTimer' | 'monotonic'>) {}

  start(key: K, ms: number, onEnd: () => void): void {
    const due = this.clock.monotonic() + (Number.isFinite(ms) ? ms : Number.POSITIVE_INFINITY);
    this.running.set(key, { due, onEnd });
    if (!this.armed || due < this.armed.due) this.arm(due);
  }

  has(key: K): boolean {
    return this.running.has(key);
  }

  /** True when a timer was running. */
  stop(key: K): boolean {
    const stopped = this.running.delete(key);
    if (this.running.size === 0) this.disarm();
    return stopped;
  }

  stopAll(): void {
    this.running.clear();
    this.disarm();
  }

  private arm(due: number): void {
    this.disarm();
    const cancel = this.clock.setTimer(due - this.clock.monotonic(), () => this.endFirst());
    this.armed = { due, cancel };
  }

  private disarm(): void {
    this.armed?.cancel();
    this.armed = null;
  }

  private endFirst(): void {
    this.armed = null;
    const first = this.first();
    if (!first) return;
    const [key, { due, onEnd }] = first;
    if (due > this.clock.monotonic()) {
      this.arm(due);
      return;
    }
    this.running.delete(key);
    const next = this.first();
    if (next) this.arm(next[1].due);
    onEnd();
  }

  private first(): readonly [K, Running] | undefined {
    let first: readonly [K, Running] | undefined;
    for (const entry of this.running) if (!first || entry[1].due < first[1].due) first = entry;
    return first;
  }
}
