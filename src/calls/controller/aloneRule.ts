import type { Clock } from '../../platform/clock';
import { UPDATE_RECONNECT_HOLD_MS } from '../../vocabulary/limits';
import { Countdown } from './countdown';

const ALONE_GRACE_MS = 60_000;
/** After a break of the server everybody comes back, one after another. */
const REJOINED_BY_MS = 10_000;

interface AloneInputs {
  readonly oneToOne: boolean;
  readonly connected: boolean;
  readonly alone: boolean;
  /** Somebody was there before. */
  readonly hadPeer: boolean;
  /** The person wants such calls to end. */
  readonly enabled: boolean;
}

const shouldArmAloneLeave = (call: AloneInputs): boolean =>
  call.oneToOne && call.connected && call.alone && call.hadPeer && call.enabled;

/** Somebody whose device starts anew gets longer to come back. */
const aloneDeadline = (aloneSince: number, restartedAt: number | null): number =>
  Math.max(aloneSince + ALONE_GRACE_MS, restartedAt === null ? 0 : restartedAt + UPDATE_RECONNECT_HOLD_MS);

/** Ends a one-to-one call that the other person has left. */
export class AloneRule {
  private hadPeer = false;
  private since: number | null = null;
  private restart: { readonly peerId: string; readonly at: number } | null = null;
  private readonly countdown: Countdown;
  /** Runs while they may just not be back yet. */
  private readonly rejoining: Countdown;

  constructor(
    private readonly clock: Pick<Clock, 'now' | 'monotonic' | 'setTimer'>,
    onOver: () => void,
    /** Told when whoever was expected hasn't come. */
    onNotBack: () => void,
  ) {
    this.countdown = new Countdown(clock, onOver);
    this.rejoining = new Countdown(clock, onNotBack);
  }

  /** They may be back at any moment. */
  get isExpecting(): boolean {
    return this.restart !== null || this.rejoining.length !== null;
  }

  /** To be called when the device may have slept. True when it has ended the call. */
  check(): boolean {
    this.rejoining.check();
    return this.countdown.check();
  }

  follow({ others, ...call }: Omit<AloneInputs, 'alone' | 'hadPeer'> & { readonly others: number }): void {
    if (others > 0) {
      this.hadPeer = true;
      this.restart = null;
      this.rejoining.stop();
    }
    if (!shouldArmAloneLeave({ ...call, alone: others === 0, hadPeer: this.hadPeer })) {
      this.since = null;
      this.countdown.stop();
    } else if (this.since === null) {
      this.since = this.clock.now();
      this.arm();
    }
  }

  /** Their line broke together with this phone's. */
  expectRejoined(): void {
    this.rejoining.start(REJOINED_BY_MS);
  }

  /** Their device starts anew. */
  expect(peerId: string): void {
    this.restart = { peerId, at: this.clock.now() };
    this.arm();
  }

  /** They don't come back after all. */
  giveUp(peerId: string): void {
    if (this.restart?.peerId !== peerId) return;
    this.restart = null;
    this.arm();
  }

  reset(): void {
    this.hadPeer = false;
    this.since = null;
    this.restart = null;
    this.countdown.stop();
    this.rejoining.stop();
  }

  private arm(): void {
    if (this.since === null) return;
    this.countdown.start(aloneDeadline(this.since, this.restart?.at ?? null) - this.clock.now());
  }
}
