import { closeProfile, openThread } from '../../phone/navigation/navigationState';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { usePhone } from '../../phone/usePhone';
import { useLazyCode } from '../../state/hooks/useLazyCode';
import { lazyCode } from '../../state/lazyCode';
import type { Friend } from '../../vocabulary/people/people';

const secretContact = lazyCode(() => import('../../ui/secret/contact/SecretContact'));

/** The secret chat on a friend's profile. The profile doesn't wait for it. */
export function SecretOfFriend({ friend }: { readonly friend: Friend }) {
  const { gateway, navigation } = usePhone();
  const secret = useGatewayValue(gateway, (g) => g.secretIdentity);
  const messages = useGatewayValue(gateway, (g) => g.secretDms);
  const code = useLazyCode(secretContact, secret.state?.enabled === true);
  if (!code || !secret.controller || !messages.controller) return null;
  const open = () => {
    navigation.go(closeProfile);
    navigation.go(openThread({ kind: 'sdm', userId: friend.userId }));
  };
  return <code.SecretContact friend={friend} secret={secret} messages={messages} onOpen={open} />;
}
