import { type ReactNode, useEffect } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, View } from 'react-native';
import { useStore } from '../ui/hooks/useStore';
import { Text } from '../ui/Text';
import { colors, radius, space, touch, typeScale } from '../ui/theme';
import { createStore, type Store } from '../vocabulary/store';

interface LateState<T> {
  readonly code?: T;
  readonly failed?: boolean;
}

export interface LateCode<T> extends Pick<Store<LateState<T>>, 'get' | 'subscribe'> {
  /** Does nothing while the code is there or on its way. */
  load(): Promise<void>;
}

/** Code that is no part of the first download: `const shell = lateCode(() => import('./MainShell'))`. */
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
  <View style={styles.screen}>
    <ActivityIndicator size="large" color={colors.accent} />
  </View>
);

const NotLoaded = ({ onRetry }: { onRetry: () => void }) => (
  <View style={styles.screen}>
    <Text style={styles.text}>Can't reach the server. Check your connection.</Text>
    <Pressable role="button" onPress={onRetry} style={styles.retry}>
      <Text style={styles.retryText}>Try again</Text>
    </Pressable>
  </View>
);

const styles = StyleSheet.create({
  screen: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.lg,
    padding: space.xl,
    backgroundColor: colors.bg,
  },
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, textAlign: 'center' },
  retry: {
    minHeight: touch.min,
    justifyContent: 'center',
    paddingHorizontal: space.xl,
    borderRadius: radius.md,
    backgroundColor: colors.accent,
  },
  retryText: { color: colors.onAccent, fontSize: typeScale.title, fontWeight: '600' },
});
