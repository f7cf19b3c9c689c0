// Keeps the ring in the app and the phone's own ringer in step, and carries out the ringer's buttons.
import type { Cancel, Clock } from '../platform/clock';
import { createStore } from '../state/store';
import type { IncomingCall } from './callInvites';
import type * as phoneRinger from './callNotify';

/** How long a press on the ringer waits until its call can be accepted or declined. */
const PRESS_MS = 15_000;

export interface RingInputs {
  readonly signedIn: boolean;
  readonly updateRequired: boolean;
  /** The incoming call, even when it can't be accepted at the moment. */
  readonly incoming: IncomingCall | null;
  readonly call: {
    readonly phase: 'idle' | 'ringing-out' | 'active';
    acceptIncoming(): void;
    declineIncoming(): void;
  };
}

type RingerHost = Pick<
  typeof phoneRinger,
  'showIncomingCall' | 'cancelIncomingCallNotification' | 'isRinging' | 'addCallActionListener'
>;

interface RingerState {
  readonly rings: boolean;
  /** A press on the ringer that waits for its call. */
  readonly pressed: { readonly action: 'answer' | 'decline'; readonly roomId: string } | null;
}

/** An app version that the server no longer accepts gets no calls. */
const offered = ({ updateRequired, incoming }: RingInputs) => (updateRequired ? null : incoming);

const inCall = ({ call }: RingInputs) => call.phase !== 'idle';

/** The call that rings in the app. */
export const ringingCall = (inputs: RingInputs): IncomingCall | null =>
  inputs.signedIn && !inCall(inputs) ? offered(inputs) : null;

export function createIncomingRing(ringer: RingerHost, clock: Pick<Clock, 'setTimer'>, initial: RingInputs) {
  const state = createStore<RingerState>({ rings: ringer.isRinging(), pressed: null });
  let inputs = initial;
  let stopExpiry: Cancel = () => {};

  const setPressed = (pressed: RingerState['pressed']) => {
    stopExpiry();
    stopExpiry = pressed ? clock.setTimer(PRESS_MS, () => setPressed(null)) : () => {};
    state.set({ ...state.get(), pressed });
  };

  const carryOut = () => {
    const { pressed } = state.get();
    const { incoming, call } = inputs;
    if (!pressed || call.phase !== 'idle' || incoming?.roomId !== pressed.roomId) return;
    setPressed(null);
    if (pressed.action === 'answer') call.acceptIncoming();
    else call.declineIncoming();
  };

  const press = (action: 'answer' | 'decline') => () => {
    if (!inputs.incoming) return;
    setPressed({ action, roomId: inputs.incoming.roomId });
    carryOut();
  };

  return {
    state,
    update(next: RingInputs): void {
      const before = inputs;
      inputs = next;
      const ringing = ringingCall(next);
      if (ringing && ringing !== ringingCall(before)) {
        ringer.showIncomingCall(ringing.from.displayName, ringing.callTag);
      }
      const [was, is] = [offered(before), offered(next)];
      const changed =
        was !== is || before.signedIn !== next.signedIn || before.call.phase !== next.call.phase;
      if (changed && (inCall(next) || !next.signedIn || (was && !is))) {
        ringer.cancelIncomingCallNotification();
      }
      carryOut();
    },
    /** Listens to the ringer; returns the function that ends it. */
    start(): () => void {
      const setRings = (rings: boolean) => state.set({ ...state.get(), rings });
      const stop = ringer.addCallActionListener({
        onAnswer: press('answer'),
        onDecline: press('decline'),
        onRingStart() {
          setRings(true);
          // A push message may have come late, or for a call that this phone has just declined.
          if (inCall(inputs)) ringer.cancelIncomingCallNotification();
        },
        onRingStop: () => setRings(false),
      });
      return () => {
        stop();
        stopExpiry();
      };
    },
  };
}
