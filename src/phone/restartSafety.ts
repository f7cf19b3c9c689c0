import type { OtaUpdateOptions } from '../account/native/otaUpdate';
import type { SessionPhase } from '../account/session/session';
import type { NavigationState } from './navigation/navigationState';

/** How long an unsent draft holds up a restart of the app, which would lose it. */
const DRAFT_HOLD_MS = 30 * 60_000;

export interface RestartInputs {
  readonly phase: SessionPhase;
  /** Null until the stored answer has been read. */
  readonly onboarded: boolean | null;
  /** The phone's lock screen is up. */
  readonly locked: boolean;
  readonly navigation: Pick<NavigationState, 'thread' | 'profile'>;
  /** An invite or friend link waits for the person. */
  readonly linkWaits: boolean;
}

/** Whether the app may restart without taking anything from the person. */
export const mayRestart = ({ phase, onboarded, locked, navigation, linkWaits }: RestartInputs): boolean =>
  !locked &&
  navigation.thread === null &&
  navigation.profile === null &&
  // Without an account, a link waits for the next sign-in, and a restart doesn't lose it.
  !(linkWaits && phase === 'signed-in') &&
  onboarded !== false;

interface WorkUnderWay {
  readonly foreground: boolean;
  readonly now: number;
  /** Whether a subsystem is doing something that a restart would cut off. */
  isAtWork(): boolean;
  anyDraftWithContent(since: number): boolean;
}

/** Whether the work in progress allows a restart at this moment. */
export function decideRestart({
  foreground,
  now,
  isAtWork,
  anyDraftWithContent,
}: WorkUnderWay): ReturnType<OtaUpdateOptions['decide']> {
  if (!foreground) return 'wait-foreground';
  return isAtWork() || anyDraftWithContent(now - DRAFT_HOLD_MS) ? 'wait' : 'reload';
}
