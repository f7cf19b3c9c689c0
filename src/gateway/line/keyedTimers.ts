import type { Cancel, Clock } from '../../platform/clock';

/** One running timer for each key; starting a key again replaces its timer. */
export class KeyedTimers<K = string> {
  private readonly running = new Map<K, Cancel>();

  constructor(private readonly clock: Pick<Clock, 'setTimer'>) {}

  start(key: K, ms: number, onEnd: () => void): void {
    this.stop(key);
    const cancel = this.clock.setTimer(ms, () => {
      this.running.delete(key);
      onEnd();
    });
    this.running.set(key, cancel);
  }

  stop(key: K): void {
    this.running.get(key)?.();
    this.running.delete(key);
  }

  stopAll(): void {
    for (const cancel of this.running.values()) cancel();
    this.running.clear();
  }
}
