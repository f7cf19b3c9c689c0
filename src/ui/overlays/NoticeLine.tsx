import { createContext, useContext, useEffect, useId, useLayoutEffect, useRef } from 'react';
import { View } from 'react-native';
import { announce } from '../../platform/announce';
import { isCovered } from '../../platform/covered';
import { guardUncovered } from '../../platform/uncovered';
import { useStore } from '../../state/hooks/useStore';
import { createStore, type Readable } from '../../state/store';
import { keepsFieldFocus } from '../browserProps';
import { createStyles } from '../createStyles';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, radius, space, typeScale } from '../theme';

interface NoticeLineProps {
  readonly notice: string | null;
  /** How far from which edge. */
  readonly place: { readonly top: number } | { readonly bottom: number };
  /** Another line over this one says the same. It stays, since a notice that comes back would be read out again. */
  readonly isRepeated?: boolean;
  readonly onDismiss: () => void;
}

/** All that are drawn: a window may have one of its own, for what the screen beneath shows as well. */
const lines = new Set<View | null>();

/** What has just happened, in a few words over the screen. A tap sends it away, and never reaches what lies beneath. */
export function NoticeLine({ notice, place, isRepeated = false, onDismiss }: NoticeLineProps) {
  const line = useRef<View>(null);
  useEffect(() => {
    const view = line.current;
    lines.add(view);
    return () => void lines.delete(view);
  }, []);
  useEffect(() => {
    // A live region beneath a window is silent.
    if (notice !== null && [...lines].every(isCovered)) announce(notice);
  }, [notice]);
  return (
    // Always there, since a live region that appears together with its text goes unread.
    <View ref={line} aria-live="polite" style={[styles.line, place, isRepeated && styles.unseen]}>
      {notice !== null && <Pill notice={notice} onDismiss={onDismiss} />}
    </View>
  );
}

function Pill({ notice, onDismiss }: { readonly notice: string; readonly onDismiss: () => void }) {
  const pill = useRef<View>(null);
  useLayoutEffect(() => guardUncovered(pill.current), []);
  return (
    // No pressable, since those take the focus.
    <View ref={pill} style={styles.pill} {...{ onClick: onDismiss }} {...keepsFieldFocus}>
      <Text style={styles.text}>{notice}</Text>
    </View>
  );
}

interface ShownNotice {
  readonly notice: Readable<string | null>;
  dismiss(): void;
}

/** What the app has to say at the moment. */
export const ShownNoticeContext = createContext<ShownNotice | null>(null);

/** Where it can be said at the moment, the topmost place last. */
const appLines = createStore<readonly string[]>([]);

/** Says it at the top of the app, or of the topmost sheet that lies over it. */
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
  line: { position: 'absolute', left: 12, right: 12, alignItems: 'center', pointerEvents: 'box-none' },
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
