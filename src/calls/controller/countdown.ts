import type { Cancel, Clock } from '../../platform/clock';

/** A timeout that also counts the time that the device sleeps, during which timers stand still. */
export class Countdown {
  private run: { readonly ms: number; readonly began: readonly [number, number] } | null = null;
  private cancelTimer: Cancel = () => {};

  constructor(
    private readonly clock: Pick<Clock, 'now' | 'monotonic' | 'setTimer'>,
    private readonly onOver: () => void,
  ) {}

  /** Milliseconds since the start. Either clock may have stood still or been set back, so the larger result counts. */
  get age(): number {
    if (!this.run) return 0;
    const { clock } = this;
    const [now, monotonic] = this.run.began;
    return Math.max(clock.now() - now, clock.monotonic() - monotonic);
  }

  /** The whole timeout in ms; null while it doesn't run. */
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

  /** To be called when the device may have slept. Returns true when the time was up. */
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
