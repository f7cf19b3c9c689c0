import type { SecretIdentity } from '../types';
import type { SecretAct } from '../useSecretAct';

/** What each section of the page is given. */
export interface SecretPart {
  readonly secret: SecretIdentity;
  /** Something is being done already, or a device is being brought in. */
  readonly busy: boolean;
  /** Does something, and tells at the top of the page what came of it. */
  readonly act: SecretAct;
}
