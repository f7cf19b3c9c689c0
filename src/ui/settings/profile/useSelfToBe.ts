import type { SentBy } from '../../../gateway/line/sentFrames';
import type { friendSends } from '../../../gateway/people/sends';
import type { Phone } from '../../../phone/phone';
import { useStore } from '../../../state/hooks/useStore';
import { patched } from '../../../state/store';
import type { SelfUser } from '../../../vocabulary/people/people';

type Sent = typeof friendSends;

/** The person as they are once the server has heard of all that they have changed here. */
export function useSelfToBe({ session, gateway }: Phone): SelfUser | null {
  const self = useStore(session, (now) => now.self);
  const unheard = <Type extends keyof Sent>(type: Type) =>
    gateway.lastUnheard({ type }) as SentBy<Sent, Type> | undefined;
  return (
    self &&
    patched(self, {
      bio: unheard('set-bio')?.bio,
      avatarAccent: unheard('set-avatar-accent')?.accent,
      customStatus: unheard('set-custom-status')?.status,
    })
  );
}
