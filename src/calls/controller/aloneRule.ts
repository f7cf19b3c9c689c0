import type { Clock } from '../../platform/clock';
import { UPDATE_RECONNECT_HOLD_MS } from '../../vocabulary/limits';
import { Countdown } from './countdown';

const ALONE_GRACE_MS = 60_000;
/** How long people may take to rejoin after an outage of the server, as they come back one after another. */
export const REJOINED_BY_MS = 10_000;

interface AloneInputs {
  readonly oneToOne: boolean;
  readonly connected: boolean;
  readonly alone: boolean;
  /** Somebody else was in the call before. */
  readonly hadPeer: boolean;
  /** The preference `autoLeaveWhenAlone`. */
  readonly enabled: boolean;
}

const shouldArmAloneLeave = (call: AloneInputs): boolean =>
  call.oneToOne && call.connected && call.alone && call.hadPeer && call.enabled;

/** A person whose app restarts gets longer to come back. */
const aloneDeadline = (aloneSince: number, restartedAt: number | null): number =>
  Math.max(aloneSince + ALONE_GRACE_MS, restartedAt === null ? 0 : restartedAt + UPDATE_RECONNECT_HOLD_MS);

/** Ends a one-to-one call that the other person has left. */
export class AloneRule {
  private hadPeer = false;
  private since: number | null = null;
  private restart: { readonly peerId: string; readonly at: number } | null = null;
  private readonly countdown: Countdown;
  /** Runs after an outage of the server, while the other person may still rejoin. */
  private readonly rejoining: Countdown;

  constructor(
    private readonly clock: Pick<Clock, 'now' | 'monotonic' | 'setTimer'>,
    onOver: () => void,
    /** Called when the expected person hasn't come back. */
    onNotBack: () => void,
  ) {
    this.countdown = new Countdown(clock, onOver);
    this.rejoining = new Countdown(clock, onNotBack);
  }

  /** The other person may be back at any moment. */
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

  /** The other person was disconnected together with this phone. */
  expectRejoined(): void {
    this.rejoining.start(REJOINED_BY_MS);
  }

  /** The other person's app restarts. */
  expect(peerId: string): void {
    this.restart = { peerId, at: this.clock.now() };
    this.arm();
  }

  /** The other person doesn't come back after all. */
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
