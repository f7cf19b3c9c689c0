import { type ReactNode, useContext, useEffect } from 'react';
import { ActivityIndicator } from 'react-native';
import { restart } from '../../platform/startup/restart';
import { useOverdue } from '../../state/hooks/useOverdue';
import { useStore } from '../../state/hooks/useStore';
import type { LazyCode } from '../../state/lazyCode';
import { callInFront } from '../../state/stores/callInFront';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, typeScale } from '../theme';
import { ActionButton } from './ActionButton';
import { CentredScreen } from './CentredScreen';
import { LeaveContext } from './ScreenBoundary';

interface LazyScreenProps<T> {
  from: LazyCode<T>;
  children: (code: T) => ReactNode;
}

/** After an update, the server no longer has the code of this version; only a restart of the app helps then. */
async function retry({ load }: LazyCode<unknown>): Promise<void> {
  // A restart would end the call.
  if (!(await load()) && !callInFront.get()) await restart.whereReachable();
}

/** Loads code on demand and renders `children` with it. If loading fails, the person can try again. */
export function LazyScreen<T>({ from, children }: LazyScreenProps<T>) {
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

/** Shown while a screen's code loads. Loading may never finish, so after a moment it offers the way back. */
export const Opening = () =>
  useOverdue(true) ? (
    <Waiting>
      <Leave />
    </Waiting>
  ) : (
    <CentredScreen />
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
