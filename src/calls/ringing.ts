import type { Clock } from '../platform/clock';
import type { CallAudio } from '../platform/sound/callAudio';
import { createStore, type Readable } from '../state/store';
import { subscribeToAll } from '../state/subscribeToAll';
import type { CallInvites, IncomingCall } from './callInvites';
import type { CallNotify } from './callNotify';
import type { MobileCall } from './controller/types';
import { createIncomingRing, type RingInputs, ringingCall } from './incomingRing';

interface RingingParts {
  readonly invites: CallInvites;
  readonly call: Readable<MobileCall>;
  readonly session: Readable<{ readonly phase: string }>;
  readonly isUpdateRequired: () => boolean;
  readonly ringer: CallNotify;
  readonly callAudio: Pick<CallAudio, 'startRinging' | 'stopRinging'>;
  readonly clock: Clock;
}

/** Lets the phone ring while somebody calls, by its own ringer or in the app. */
export function createRinging(parts: RingingParts) {
  const { invites, call, session, isUpdateRequired, ringer, callAudio, clock } = parts;
  const sources = [session, invites, call];
  const inputs = (): RingInputs => ({
    signedIn: session.get().phase === 'signed-in',
    updateRequired: isUpdateRequired(),
    incoming: invites.api.incomingCall,
    call: call.get(),
  });
  const ringing: Readable<IncomingCall | null> = {
    get: () => ringingCall(inputs()),
    subscribe: subscribeToAll(...sources),
  };
  const isBusy = createStore(false);

  return {
    /** The call that the person can answer now. */
    ringing,
    /** A call rings or runs on this phone, in the app or over the lock screen. */
    isBusy: isBusy as Readable<boolean>,
    /** Returns the function that ends it. */
    start(): () => void {
      const ring = createIncomingRing(ringer, clock, inputs());
      const follow = () => {
        ring.update(inputs());
        const rings = ringing.get() !== null;
        isBusy.set(rings || ring.state.get().rings || call.get().phase !== 'idle');
        if (rings && !ringer.hasRinger) callAudio.startRinging();
        else callAudio.stopRinging();
      };
      const ends = [subscribeToAll(...sources, ring.state)(follow), ring.start()];
      return () => {
        for (const end of ends) end();
        callAudio.stopRinging();
      };
    },
  };
}
