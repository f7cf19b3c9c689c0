import type { OtaUpdateOptions } from '../account/updates/otaUpdate';
import { systemClock } from '../platform/clock';
import { isForeground } from '../state/hooks/useIsForeground';
import { anyDraftWithContent } from '../state/stores/drafts';
import { isMediaAtWork } from './neighbours/media';
import type { TopScreenInputs } from './topScreen';

/** How long an unsent text keeps the app from starting anew, which would lose it. */
const DRAFT_HOLD_MS = 30 * 60_000;

export interface OtaSafeInputs
  extends Pick<TopScreenInputs, 'phase' | 'onboarded' | 'inCall' | 'ringing' | 'probeOpen' | 'locked'> {
  /** The phone's own ringer rings. */
  readonly ringerRings: boolean;
  /** A press on the ringer waits for its call. */
  readonly ringerPressed: boolean;
  /** A conversation or a profile is open. */
  readonly placeOpen: boolean;
  readonly linkPending: boolean;
}

/** Whether the app may start anew without taking anything from the person. */
export const otaSafe = (inputs: OtaSafeInputs): boolean =>
  !inputs.inCall &&
  !inputs.ringing &&
  !inputs.ringerRings &&
  !inputs.ringerPressed &&
  !inputs.locked &&
  !inputs.probeOpen &&
  !inputs.placeOpen &&
  // Without an account a link waits for the next sign-in, and outlives the new start no less than this one.
  !(inputs.linkPending && inputs.phase === 'signed-in') &&
  inputs.onboarded !== false;

/** Whether the work under way allows a new start at this moment. */
export function decideOtaApply(): ReturnType<OtaUpdateOptions['decide']> {
  if (!isForeground()) return 'wait-foreground';
  return isMediaAtWork() || anyDraftWithContent(systemClock.now() - DRAFT_HOLD_MS) ? 'wait' : 'reload';
}
