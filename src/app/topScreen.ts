import type { Session, SessionPhase } from '../account/session/session';
import type { Phone } from '../phone/phone';
import type { Readable } from '../state/store';
import { subscribeToAll } from '../state/subscribeToAll';

export type TopScreen = 'update-required' | 'waiting' | 'login' | 'onboarding' | 'shell' | 'locked';

export interface TopScreenInputs {
  readonly phase: SessionPhase;
  /** The server no longer takes this version. */
  readonly updateRequired: boolean;
  /** Whether the permissions were asked for; null until the stored answer has been read. */
  readonly onboarded: boolean | null;
  /** The phone's lock screen is up. */
  readonly locked: boolean;
}

/** The one screen that the person sees. */
export function topScreen({ phase, updateRequired, onboarded, locked }: TopScreenInputs): TopScreen {
  if (locked) return 'locked';
  if (phase === 'checking') return 'waiting';
  // Also if the server refuses this version: the sign-in form lets the person choose another server.
  if (phase === 'signed-out') return 'login';
  if (updateRequired) return 'update-required';
  if (onboarded === null) return 'waiting';
  return onboarded ? 'shell' : 'onboarding';
}

/** `phone` is undefined until its code is loaded; the sign-in form needs only the session. */
export function topScreenOf(session: Session, phone: Phone | undefined): Readable<TopScreen> {
  const sources = [session, ...(phone ? [phone.gateway, phone.onboarding, phone.locked] : [])];
  return {
    get: () =>
      topScreen({
        phase: session.get().phase,
        updateRequired: phone !== undefined && phone.gateway.updateRequired !== null,
        onboarded: phone?.onboarding.get() ?? null,
        locked: phone?.locked.get() ?? false,
      }),
    subscribe: subscribeToAll(...sources),
  };
}
