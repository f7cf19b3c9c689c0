import { useEffect, useRef } from 'react';
import { Pressable, View } from 'react-native';
import { borrowFocus } from '../../../platform/input/focus';
import { patch } from '../../../state/store';
import { plural } from '../../../vocabulary/plural';
import { HitArea } from '../../controls/HitArea';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { useBackLayer } from '../../overlays/backLayers';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';
import { useThread, useThreadState } from '../threadContext';
import { copyMessages } from './messageCopy';

/** Shown while messages are being selected: copies them, or ends the selection. */
export function SelectionBar() {
  const { state } = useThread();
  const selection = useThreadState((all) => all.selection);
  const end = () => patch(state, { selection: null });
  useBackLayer(selection !== null, 'selection', end);
  return selection && <OpenBar selection={selection} end={end} />;
}

function OpenBar({ selection, end }: { readonly selection: ReadonlySet<string>; readonly end: () => void }) {
  const { state, conversation } = useThread();
  const { top } = useSafeInsets();
  const bar = useRef<View>(null);
  // Afterwards, a screen reader goes on at the message that it selected last.
  useEffect(() => borrowFocus(bar.current), []);
  const copy = () => {
    end();
    void copyMessages(selection, state.get().revealed, conversation);
  };
  return (
    <View ref={bar} style={[styles.bar, { paddingTop: top + space.sm }]}>
      <IconButton
        name="close"
        variant="plain"
        size={32}
        glyphSize={iconSize.lg}
        accessibilityLabel="Stop selecting"
        testID="thread-select-close"
        onPress={end}
      />
      <Text aria-live="polite" numberOfLines={1} style={styles.count}>
        {`${selection.size} selected`}
      </Text>
      <Pressable
        role="button"
        aria-label={`Copy ${plural(selection.size, 'message')}`}
        testID="thread-select-copy"
        onPress={copy}
        style={({ pressed }) => [styles.copy, pressed && styles.pressed]}
      >
        <HitArea x={8} y={8} />
        <Text style={styles.copyText}>Copy</Text>
      </Pressable>
    </View>
  );
}

const styles = createStyles({
  bar: {
    position: 'absolute',
    top: 0,
    left: 0,
    right: 0,
    zIndex: 1,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.sm,
    paddingBottom: space.sm,
    backgroundColor: colors.bgElevated,
  },
  // Makes the bar as high as the header that it covers.
  count: { flex: 1, color: colors.text, fontSize: typeScale.titleLg, lineHeight: 40, fontWeight: '600' },
  copy: {
    minHeight: 32,
    justifyContent: 'center',
    paddingHorizontal: space.lg,
    borderRadius: radius.pill,
    backgroundColor: colors.accent,
  },
  pressed: { opacity: 0.8 },
  copyText: { color: colors.onAccent, fontSize: typeScale.bodyLg, fontWeight: '600' },
});
