import { Pressable, StyleSheet, View } from 'react-native';
import { patch } from '../../state/store';
import { unseenInPlace } from '../browserProps';
import { IconButton } from '../controls/IconButton';
import { Icon } from '../Icon';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, iconSize, space } from '../theme';
import { closeComposerPanels, useThread, useThreadState } from './threadContext';
import type { ThreadScreenProps } from './threadTypes';

/** Keeps its place while messages are being picked, unseen beneath the selection bar. */
export function ThreadHeader({ screen, hasMenu }: { screen: ThreadScreenProps; hasMenu: boolean }) {
  const { title, onBack, headerAction } = screen;
  const thread = useThread();
  const insets = useSafeInsets();
  const hidden = useThreadState(({ selection }) => selection !== null);
  const openMenu = () => {
    closeComposerPanels(thread);
    patch(thread.state, { menuOpen: true });
  };
  return (
    <View style={[styles.header, { paddingTop: insets.top + space.sm }, hidden && unseenInPlace]}>
      <IconButton
        name="back"
        variant="plain"
        size={32}
        glyphSize={iconSize.lg}
        accessibilityLabel="Back"
        testID="thread-back"
        onPress={onBack}
      />
      <Identity screen={screen} />
      {hasMenu && (
        <IconButton
          name="more"
          variant="plain"
          accessibilityLabel={`More for ${title}`}
          testID="thread-more"
          onPress={openMenu}
        />
      )}
      {headerAction}
    </View>
  );
}

function Identity({ screen }: { screen: ThreadScreenProps }) {
  const { title, leading, subtitle, muted, onPressTitle } = screen;
  const content = (
    <>
      {leading}
      <View style={styles.texts}>
        <View style={styles.titleLine}>
          <Text numberOfLines={1} style={styles.title}>
            {title}
          </Text>
          {muted && (
            <View role="img" aria-label="Muted" testID="thread-muted-marker">
              <Icon name="bellOff" size={iconSize.marker} color={colors.textFaint} />
            </View>
          )}
        </View>
        {subtitle}
      </View>
    </>
  );
  if (!onPressTitle) {
    return (
      <View testID="thread-title" style={styles.identity}>
        {content}
      </View>
    );
  }
  return (
    <Pressable
      role="button"
      aria-label={`View ${title}'s profile${muted ? ', muted' : ''}`}
      testID="thread-title"
      onPress={onPressTitle}
      style={({ pressed }) => [styles.identity, pressed && styles.pressed]}
    >
      {content}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.sm,
    paddingBottom: space.sm,
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderBottomColor: colors.border,
  },
  identity: { flex: 1, minWidth: 0, minHeight: 40, flexDirection: 'row', alignItems: 'center', gap: 10 },
  pressed: { opacity: 0.7 },
  texts: { flex: 1, minWidth: 0 },
  titleLine: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  title: { flexShrink: 1, color: colors.text, fontSize: 17, fontWeight: '700' },
});
