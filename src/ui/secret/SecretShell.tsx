import { ActivityIndicator, View } from 'react-native';
import { useStore } from '../../state/hooks/useStore';
import { createStyles } from '../createStyles';
import { ModalWindow } from '../overlays/ModalWindow';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';
import { SecretNudges } from './linking/SecretNudges';
import { SecretRunSheet } from './linking/SecretRunSheet';
import type { FriendNames } from './secretConfirm';
import { signingOut } from './signOutQuestion';
import type { SecretIdentity } from './types';
import { useSecretShell } from './useSecretShell';

const TEXT = 'Signing out…';

interface SecretShellProps {
  readonly secret: SecretIdentity;
  readonly nameOf: FriendNames;
}

/** The alerts and sheets of the secret chats, over whatever screen is open. */
export function SecretShell({ secret, nameOf }: SecretShellProps) {
  useSecretShell(secret, nameOf);
  const leaving = useStore(signingOut);
  return (
    <>
      <SecretNudges secret={secret} />
      <SecretRunSheet secret={secret} />
      {leaving && (
        // Covers the app until signing out is complete, so that nobody hands the phone over too early.
        <ModalWindow label={TEXT} onBack={() => {}}>
          <View style={styles.leaving}>
            <ActivityIndicator color={colors.accent} />
            <Text style={styles.text}>{TEXT}</Text>
          </View>
        </ModalWindow>
      )}
    </>
  );
}

const styles = createStyles({
  leaving: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.md,
    backgroundColor: colors.bg,
  },
  text: { color: colors.text, fontSize: typeScale.title },
});
