import { createContext, useContext, useEffect, useId, useLayoutEffect, useRef } from 'react';
import { View } from 'react-native';
import { announce } from '../../platform/screen/announce';
import { isCovered } from '../../platform/screen/ariaHidden';
import { useStore } from '../../state/hooks/useStore';
import { createStore, type Readable } from '../../state/store';
import { keepsFieldFocus } from '../browserProps';
import { createStyles } from '../createStyles';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, radius, space, typeScale } from '../theme';

interface NoticeLineProps {
  readonly notice: string | null;
  /** Distance from the top or bottom edge. */
  readonly place: { readonly top: number } | { readonly bottom: number };
  /**
   * Hides the line because one above it shows the same notice. It stays mounted: shown again, the notice would be read
   * out a second time.
   */
  readonly isRepeated?: boolean;
  readonly onDismiss: () => void;
}

/** All mounted lines. A window may have its own, for a notice that the screen beneath shows too. */
const lines = new Set<View | null>();

/**
 * A short notice of what has just happened, over the screen. A tap dismisses it and never reaches what lies beneath.
 */
export function NoticeLine({ notice, place, isRepeated = false, onDismiss }: NoticeLineProps) {
  const line = useRef<View>(null);
  useEffect(() => {
    const view = line.current;
    lines.add(view);
    return () => void lines.delete(view);
  }, []);
  useEffect(() => {
    // Screen readers ignore live regions beneath a window.
    if (notice !== null && [...lines].every(isCovered)) announce(notice);
  }, [notice]);
  return (
    // Rendered even while empty: screen readers ignore a live region that appears together with its text.
    <View ref={line} aria-live="polite" style={[styles.line, place, isRepeated && styles.unseen]}>
      {notice !== null && (
        // Not a Pressable, which would take the focus.
        <View style={styles.pill} {...{ onClick: onDismiss }} {...keepsFieldFocus}>
          <Text style={styles.text}>{notice}</Text>
        </View>
      )}
    </View>
  );
}

interface ShownNotice {
  readonly notice: Readable<string | null>;
  dismiss(): void;
}

/** The app's current notice. */
export const ShownNoticeContext = createContext<ShownNotice | null>(null);

/** Ids of the mounted `AppNotice` lines, the topmost last. Only that one is visible. */
const appLines = createStore<readonly string[]>([]);

/** Shows the app's notice. Rendered at the top of the app and of each sheet; only the topmost one is visible. */
export function AppNotice() {
  const shown = useContext(ShownNoticeContext);
  return shown && <AppLine {...shown} />;
}

function AppLine({ notice, dismiss }: ShownNotice) {
  const { top } = useSafeInsets();
  const id = useId();
  useLayoutEffect(() => {
    appLines.set([...appLines.get(), id]);
    return () => appLines.set(appLines.get().filter((line) => line !== id));
  }, [id]);
  return (
    <NoticeLine
      notice={useStore(notice)}
      place={{ top: top + space.sm }}
      isRepeated={useStore(appLines, (lines) => lines.at(-1) !== id)}
      onDismiss={dismiss}
    />
  );
}

const styles = createStyles({
  /** Beside it, the back button of a screen stays free. */
  line: { position: 'absolute', left: 52, right: 52, alignItems: 'center', pointerEvents: 'box-none' },
  unseen: { opacity: 0 },
  pill: {
    cursor: 'pointer',
    maxWidth: 480,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
    borderRadius: radius.md,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: colors.bgElevated,
  },
  text: { color: colors.warning, fontSize: typeScale.body, fontWeight: '600', textAlign: 'center' },
});
