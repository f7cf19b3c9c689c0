import { type ReactNode, useEffect } from 'react';
import { ActivityIndicator, StyleSheet } from 'react-native';
import { useStore } from '../state/hooks/useStore';
import { createStore, type Store } from '../state/store';
import { ActionButton } from '../ui/controls/ActionButton';
import { Text } from '../ui/Text';
import { colors, typeScale } from '../ui/theme';
import { CentredScreen } from './CentredScreen';

interface LateState<T> {
  readonly code?: T;
  readonly failed?: boolean;
}

export interface LateCode<T> extends Pick<Store<LateState<T>>, 'get' | 'subscribe'> {
  /** Does nothing while the code is there or on its way. */
  load(): Promise<void>;
}

/** Code that is no part of the first download: `const shell = lateCode(() => import('./shell/MainShell'))`. */
export function lateCode<T>(fetch: () => Promise<T>): LateCode<T> {
  const { get, set, subscribe } = createStore<LateState<T>>({});
  let loading = false;
  return {
    get,
    subscribe,
    async load() {
      if (loading || get().code) return;
      loading = true;
      set({});
      set(
        await fetch().then(
          (code) => ({ code }),
          () => ({ failed: true }),
        ),
      );
      loading = false;
    },
  };
}

interface LateScreenProps<T> {
  from: LateCode<T>;
  children: (code: T) => ReactNode;
}

/** Draws with late code once it is there; without the server the person can try again. */
export function LateScreen<T>({ from, children }: LateScreenProps<T>) {
  const { code, failed } = useStore(from);
  useEffect(() => void from.load(), [from]);
  if (code) return children(code);
  return failed ? <NotLoaded onRetry={from.load} /> : <Waiting />;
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

const styles = StyleSheet.create({
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, textAlign: 'center' },
});
