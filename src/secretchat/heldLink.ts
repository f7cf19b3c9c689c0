// A sign-in link may bring the new phone into the secret chats too. That half of it waits here until the phone is
// signed in and knows whether it needs it.
import type { SecretDeviceLink } from '../e2e/devices/linkQr';
import { SECRET_PROVISION_TTL_MS } from '../e2e/limits';
import { type Clock, systemClock } from '../platform/clock';

function createHeldLink({ now }: Pick<Clock, 'now'> = systemClock) {
  let held: { readonly link: SecretDeviceLink; readonly at: number } | null = null;
  return {
    holdSecretLink(link: SecretDeviceLink): void {
      held = { link, at: now() };
    },
    /** Gives the link out once; null when it is too old to be answered. */
    takeSecretLink(): SecretDeviceLink | null {
      const taken = held;
      held = null;
      return taken && now() - taken.at <= SECRET_PROVISION_TTL_MS ? taken.link : null;
    },
  };
}

export const { holdSecretLink, takeSecretLink } = createHeldLink();
