import type { SecretIdentity } from '../types';
import type { SecretAct } from '../useSecretAct';

/** The props of each section of the settings page. */
export interface SecretPart {
  readonly secret: SecretIdentity;
  /** An action or a run is in progress. */
  readonly busy: boolean;
  /** Runs an action, and shows its outcome at the top of the page. */
  readonly act: SecretAct;
}
