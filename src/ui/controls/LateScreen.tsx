import { type ReactNode, useEffect } from 'react';
import { ActivityIndicator } from 'react-native';
import { restart } from '../../platform/restart';
import { useStore } from '../../state/hooks/useStore';
import type { LateCode } from '../../state/lateCode';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, typeScale } from '../theme';
import { ActionButton } from './ActionButton';
import { CentredScreen } from './CentredScreen';

interface LateScreenProps<T> {
  from: LateCode<T>;
  children: (code: T) => ReactNode;
}

/** A server with a newer version no longer has the code of this one, which only a new start can mend. */
async function retry<T>({ load, get }: LateCode<T>): Promise<void> {
  await load();
  if (get().failed) await restart.whereReachable();
}

/** Draws with late code once it is there; without the server the person can try again. */
export function LateScreen<T>({ from, children }: LateScreenProps<T>) {
  const { code, failed } = useStore(from);
  useEffect(() => void from.load(), [from]);
  if (code) return children(code);
  return failed ? <NotLoaded onRetry={() => void retry(from)} /> : <Waiting />;
}

export const Waiting = () => (
  <CentredScreen>
    <ActivityIndicator size="large" color={colors.accent} />
  </CentredScreen>
);

const NotLoaded = ({ onRetry }: { onRetry: () => void }) => (
  <CentredScreen>
    <Text style={styles.text}>Can't reach the server. Check your connection.</Text>
    <ActionButton label="Try again" onPress={onRetry} />
  </CentredScreen>
);

const styles = createStyles({
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, textAlign: 'center' },
});
