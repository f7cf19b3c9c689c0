import type { SessionPhase } from '../account/session/session';

export type TopScreen =
  | 'update-required'
  | 'waiting'
  | 'login'
  | 'probe'
  | 'incoming-call'
  /** The app itself, with a running call over it or beside it. */
  | 'call-host'
  | 'onboarding'
  | 'locked';

export interface TopScreenInputs {
  readonly phase: SessionPhase;
  /** The server no longer takes this version. */
  readonly updateRequired: boolean;
  /** Null until the stored answer has been read. */
  readonly onboarded: boolean | null;
  readonly inCall: boolean;
  /** A call rings in the app. */
  readonly ringing: boolean;
  readonly probeOpen: boolean;
  /** The phone's lock screen is up. */
  readonly locked: boolean;
}

function chosen({
  phase,
  updateRequired,
  onboarded,
  inCall,
  ringing,
  probeOpen,
}: TopScreenInputs): TopScreen {
  if (updateRequired && !inCall) return 'update-required';
  if (phase === 'checking') return 'waiting';
  if (phase === 'signed-out') return 'login';
  if (probeOpen) return 'probe';
  if (ringing) return 'incoming-call';
  if (inCall || onboarded) return 'call-host';
  return onboarded === null ? 'waiting' : 'onboarding';
}

/** The one screen that the person sees. On a locked phone only calls show. */
export const topScreen = (inputs: TopScreenInputs): TopScreen =>
  inputs.locked && !inputs.ringing && !inputs.inCall ? 'locked' : chosen(inputs);
