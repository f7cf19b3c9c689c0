import type { Cancel, Clock } from '../../platform/clock';

/** Runs out after a while that goes on while the device sleeps, although timers stand still then. */
export class Countdown {
  private run: { readonly ms: number; readonly began: readonly [number, number] } | null = null;
  private cancelTimer: Cancel = () => {};

  constructor(
    private readonly clock: Pick<Clock, 'now' | 'monotonic' | 'setTimer'>,
    private readonly onOver: () => void,
  ) {}

  /** 0 while it doesn't run. Each of the clocks may have stood still or been set back, so the one that says more is right. */
  get age(): number {
    if (!this.run) return 0;
    const { clock } = this;
    const [now, monotonic] = this.run.began;
    return Math.max(clock.now() - now, clock.monotonic() - monotonic);
  }

  /** Of the whole run; null while there is none. */
  get length(): number | null {
    return this.run?.ms ?? null;
  }

  start(ms: number): void {
    this.run = { ms, began: [this.clock.now(), this.clock.monotonic()] };
    this.arm();
  }

  stop(): void {
    this.run = null;
    this.cancelTimer();
  }

  /** To be called when the device may have slept. True when the time was up. */
  readonly check = (): boolean => {
    if (!this.run) return false;
    // A timer may fire a little early.
    if (this.age < this.run.ms) {
      this.arm();
      return false;
    }
    this.stop();
    this.onOver();
    return true;
  };

  private arm(): void {
    this.cancelTimer();
    if (this.run) this.cancelTimer = this.clock.setTimer(this.run.ms - this.age, this.check);
  }
}
