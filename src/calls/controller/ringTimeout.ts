import type { Clock } from '../../platform/clock';
import { RING_TIMEOUT_MS } from '../../vocabulary/limits';
import { type CallInvites, type IncomingCall, REPEATED_BY_MS } from '../callInvites';
import { Countdown } from './countdown';

/** Ends a ring that the person doesn't answer, or that turns out to be over. */
export class RingTimeout {
  private ring: IncomingCall | null = null;
  private readonly countdown: Countdown;
  private readonly doubt: Countdown;
  private isDoubted = false;

  constructor(
    invites: Pick<CallInvites, 'api'>,
    clock: Pick<Clock, 'now' | 'monotonic' | 'setTimer'>,
    /** Called when a ring proved to be over after a reconnect: answered on another device, or given up. */
    onVanished: (ring: IncomingCall) => void,
  ) {
    this.countdown = new Countdown(clock, () => {
      if (this.ring) invites.api.refuseRing(this.ring, 'timeout');
    });
    this.doubt = new Countdown(clock, () => {
      const { ring } = this;
      invites.api.clearIncomingCall();
      if (ring) onVanished(ring);
    });
  }

  /** `ring` is the one that may run out. A repeated invitation gives it no more time. */
  follow(ring: IncomingCall | null): void {
    const before = this.ring;
    this.ring = ring;
    if (!ring) this.countdown.stop();
    else if (ring.roomId !== before?.roomId) this.countdown.start(RING_TIMEOUT_MS);
  }

  /** `isDoubted`: the ring may have ended while this phone was disconnected. */
  followDoubt(isDoubted: boolean): void {
    if (isDoubted === this.isDoubted) return;
    this.isDoubted = isDoubted;
    if (isDoubted) this.doubt.start(REPEATED_BY_MS);
    else this.doubt.stop();
  }

  /** To be called when the device may have slept. Returns true when the ring was over. */
  check(): boolean {
    return this.doubt.check() || this.countdown.check();
  }
}
