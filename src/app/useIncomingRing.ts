// Keeps the ring in the app and the phone's own ringer in step, and carries out the ringer's buttons.
import { useEffect, useRef, useState } from 'react';
import type { SessionPhase } from '../account/session/session';
import type { IncomingCall } from '../calls/callInvites';
import * as phoneRinger from '../calls/callNotify';
import { type Cancel, type Clock, systemClock } from '../platform/clock';
import { useStore } from '../state/hooks/useStore';
import { createStore } from '../state/store';
import { showAlert } from '../ui/overlays/alert';
import type { MobileCall } from './neighbours/calls';

/** How long a press on the ringer waits until its call can be taken. */
const PRESS_MS = 15_000;

export interface RingInputs {
  readonly phase: SessionPhase;
  readonly updateRequired: boolean;
  /** The call that the gateway holds, whether or not it can be taken now. */
  readonly incoming: IncomingCall | null;
  /** Null where the app can make no calls. */
  readonly call: Pick<MobileCall, 'phase' | 'acceptIncoming' | 'declineIncoming'> | null;
}

type RingerHost = Pick<
  typeof phoneRinger,
  'showIncomingCall' | 'cancelIncomingCallNotification' | 'isRinging' | 'addCallActionListener'
>;

export interface RingerState {
  readonly rings: boolean;
  /** A press that waits for its call. */
  readonly pressed: { readonly action: 'answer' | 'decline'; readonly roomId: string } | null;
}

/** A version that the server no longer takes is offered no calls. */
const offered = ({ call, updateRequired, incoming }: RingInputs) =>
  call && !updateRequired ? incoming : null;

const inCall = ({ call }: RingInputs) => call !== null && call.phase !== 'idle';

/** The call that rings in the app. */
export const ringingCall = (inputs: RingInputs): IncomingCall | null =>
  inputs.call?.phase === 'idle' && inputs.phase === 'signed-in' ? offered(inputs) : null;

export function createIncomingRing(ringer: RingerHost, clock: Pick<Clock, 'setTimer'>) {
  const state = createStore<RingerState>({ rings: ringer.isRinging(), pressed: null });
  let inputs: RingInputs = { phase: 'checking', updateRequired: false, incoming: null, call: null };
  let stopExpiry: Cancel = () => {};

  const setPressed = (pressed: RingerState['pressed']) => {
    stopExpiry();
    stopExpiry = pressed ? clock.setTimer(PRESS_MS, () => setPressed(null)) : () => {};
    state.set({ ...state.get(), pressed });
  };

  const carryOut = () => {
    const { pressed } = state.get();
    const { incoming, call } = inputs;
    if (!pressed || call?.phase !== 'idle' || incoming?.roomId !== pressed.roomId) return;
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
      const changed = was !== is || before.phase !== next.phase || before.call?.phase !== next.call?.phase;
      if (changed && (inCall(next) || next.phase === 'signed-out' || (was && !is))) {
        ringer.cancelIncomingCallNotification(null);
      }
      carryOut();
    },
    /** Listens to the ringer; gives the function that ends it. */
    start(): () => void {
      const setRings = (rings: boolean) => () => state.set({ ...state.get(), rings });
      const stop = ringer.addCallActionListener({
        onAnswer: press('answer'),
        onDecline: press('decline'),
        onRingStart: setRings(true),
        onRingStop: setRings(false),
      });
      return () => {
        stop();
        stopExpiry();
      };
    },
  };
}

export function useIncomingRing({ phase, updateRequired, incoming, call }: RingInputs) {
  const [ring] = useState(() => createIncomingRing(phoneRinger, systemClock));
  useEffect(() => ring.start(), [ring]);
  useEffect(
    () => ring.update({ phase, updateRequired, incoming, call }),
    [ring, phase, updateRequired, incoming, call],
  );
  return { ringing: ringingCall({ phase, updateRequired, incoming, call }), ringer: useStore(ring.state) };
}

/** Asks once, as soon as the app is in use, to let calls ring over the lock screen. */
export function useFullScreenPrompt(inUse: boolean): void {
  const asked = useRef(false);
  useEffect(() => {
    if (!inUse || asked.current || phoneRinger.canUseFullScreenIntent()) return;
    asked.current = true;
    showAlert(
      'Let calls ring full-screen',
      'To show incoming calls over your lock screen, allow full-screen notifications for Rozerivu.',
      [
        { text: 'Not now', style: 'cancel' },
        { text: 'Open settings', onPress: phoneRinger.openFullScreenIntentSettings },
      ],
    );
  }, [inUse]);
}
