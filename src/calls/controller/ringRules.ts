import type { Clock } from '../../platform/clock';
import { RING_TIMEOUT_MS } from '../../vocabulary/limits';
import { type CallInvites, type IncomingCall, REPEATED_BY_MS } from '../callInvites';
import { type RingEnd, ringCallLog } from '../callLog';
import { Countdown } from './countdown';

interface RingHosts {
  /** Nobody has answered it. */
  onMissed(ring: IncomingCall): void;
  /** It was over when the line came back: answered elsewhere, or given up. */
  onVanished(ring: IncomingCall): void;
}

/** Ends a ring for the person: when they say so, when they are in a call, and when they don't answer. */
export class RingRules {
  private ring: IncomingCall | null = null;
  private readonly countdown: Countdown;
  private readonly doubt: Countdown;
  private isDoubted = false;

  constructor(
    private readonly invites: Pick<CallInvites, 'api'>,
    clock: Pick<Clock, 'now' | 'monotonic' | 'setTimer'>,
    hosts: RingHosts,
  ) {
    this.countdown = new Countdown(clock, () => {
      const { ring } = this;
      if (!ring) return;
      this.refuse(ring, 'timeout');
      hosts.onMissed(ring);
    });
    this.doubt = new Countdown(clock, () => {
      const { ring } = this;
      invites.api.clearIncomingCall();
      if (ring) hosts.onVanished(ring);
    });
  }

  refuse(ring: IncomingCall, end: RingEnd): void {
    const { declineCall, sendCallLog, clearIncomingCall } = this.invites.api;
    declineCall(ring.from.userId, ring.roomId);
    sendCallLog(ringCallLog(ring, end));
    clearIncomingCall();
  }

  /** `ring` may run out. One that is only repeated gets no more time. */
  follow(ring: IncomingCall | null): void {
    const before = this.ring;
    this.ring = ring;
    if (!ring) this.countdown.stop();
    else if (ring.roomId !== before?.roomId) this.countdown.start(RING_TIMEOUT_MS);
  }

  /** Whether it may be over since the line was renewed. */
  followDoubt(isDoubted: boolean): void {
    if (isDoubted === this.isDoubted) return;
    this.isDoubted = isDoubted;
    if (isDoubted) this.doubt.start(REPEATED_BY_MS);
    else this.doubt.stop();
  }

  /** To be called when the device may have slept. True when the ring was over. */
  check(): boolean {
    return this.doubt.check() || this.countdown.check();
  }
}
