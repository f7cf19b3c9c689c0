import type { Clock } from '../../platform/clock';
import { RING_TIMEOUT_MS } from '../../vocabulary/limits';
import type { CallInvites, IncomingCall } from '../callInvites';
import { type RingEnd, ringCallLog } from '../callLog';
import { Countdown } from './countdown';

/** Ends a ring for the person: when they say so, when they are in a call, and when they don't answer. */
export class RingRules {
  private ring: IncomingCall | null = null;
  private readonly countdown: Countdown;

  constructor(
    private readonly invites: Pick<CallInvites, 'api'>,
    clock: Pick<Clock, 'now' | 'monotonic' | 'setTimer'>,
    onMissed: (ring: IncomingCall) => void,
  ) {
    this.countdown = new Countdown(clock, () => {
      const { ring } = this;
      if (!ring) return;
      this.refuse(ring, 'timeout');
      onMissed(ring);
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

  /** To be called when the device may have slept. True when the ring was over. */
  check(): boolean {
    return this.countdown.check();
  }
}
