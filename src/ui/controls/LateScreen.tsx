import { type ReactNode, useContext, useEffect } from 'react';
import { ActivityIndicator } from 'react-native';
import { restart } from '../../platform/restart';
import { useStore } from '../../state/hooks/useStore';
import type { LateCode } from '../../state/lateCode';
import { callInFront } from '../../state/stores/callInFront';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, typeScale } from '../theme';
import { ActionButton } from './ActionButton';
import { CentredScreen } from './CentredScreen';
import { LeaveContext } from './ScreenBoundary';

interface LateScreenProps<T> {
  from: LateCode<T>;
  children: (code: T) => ReactNode;
}

/** A server with a newer version no longer has the code of this one, which only a new start can mend. */
async function retry<T>({ load, get }: LateCode<T>): Promise<void> {
  await load();
  // It would end the call.
  if (get().failed && !callInFront.get()) await restart.whereReachable();
}

/** Draws with late code once it is there; without the server the person can try again. */
export function LateScreen<T>({ from, children }: LateScreenProps<T>) {
  const { code, failed } = useStore(from);
  useEffect(() => void from.load(), [from]);
  if (code) return children(code);
  return failed ? <NotLoaded onRetry={() => void retry(from)} /> : <Opening />;
}

export const Waiting = ({ children }: { children?: ReactNode }) => (
  <CentredScreen>
    <ActivityIndicator size="large" color={colors.accent} />
    {children}
  </CentredScreen>
);

/** Stands in for a screen whose code is on its way. It may never come, and holds nobody. */
export const Opening = () => (
  <Waiting>
    <Leave />
  </Waiting>
);

function Leave() {
  const leave = useContext(LeaveContext);
  return leave && <ActionButton tone="quiet" {...leave} />;
}

const NotLoaded = ({ onRetry }: { onRetry: () => void }) => (
  <CentredScreen>
    <Text style={styles.text}>Can't reach the server. Check your connection.</Text>
    <ActionButton label="Try again" onPress={onRetry} />
    <Leave />
  </CentredScreen>
);

const styles = createStyles({
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, textAlign: 'center' },
});
