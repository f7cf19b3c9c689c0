import type { Phone } from '../../../phone/phone';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { useStore } from '../../../state/hooks/useStore';
import { patched } from '../../../state/store';
import type { SelfUser } from '../../../vocabulary/people/people';

/** The user's own profile, including changes made here that the server hasn't confirmed yet. */
export function useSelfToBe({ session, gateway }: Phone): SelfUser | null {
  const self = useStore(session, (now) => now.self);
  const bio = useGatewayValue(gateway, (g) => g.pendingChanges('set-bio').at(-1)?.bio);
  const avatarAccent = useGatewayValue(gateway, (g) => g.pendingChanges('set-avatar-accent').at(-1)?.accent);
  const customStatus = useGatewayValue(gateway, (g) => g.pendingChanges('set-custom-status').at(-1)?.status);
  return self && patched(self, { bio, avatarAccent, customStatus });
}
