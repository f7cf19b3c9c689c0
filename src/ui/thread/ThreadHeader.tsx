import { memo, type ReactNode, useEffect, useId } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { announce } from '../../platform/screen/announce';
import { describedBy, unseenInPlace } from '../browserProps';
import { BOTH_LINES } from '../controls/connectionWait';
import { HitArea } from '../controls/HitArea';
import { IconButton } from '../controls/IconButton';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, iconSize, space, touch } from '../theme';
import { ThreadMenu } from './sheets/ThreadMenu';
import type { ThreadMenuRow } from './sheets/ThreadMenuSheet';
import { useConversation, useThreadState } from './threadContext';

export interface ThreadHeaderProps {
  readonly onBack: () => void;
  /** Shown in place of a title that is too long for a phone: its end, the name, would be cut off. */
  readonly shortTitle?: string;
  /** Stands before the title. */
  readonly leading?: ReactNode;
  readonly subtitle?: ReactNode;
  readonly onPressTitle?: () => void;
  readonly isMuted?: boolean;
  readonly menuRows?: readonly ThreadMenuRow[];
  /** Stands at the end of the header. */
  readonly headerAction?: ReactNode;
}

/** While messages are selected, the header keeps its place, invisible beneath the selection bar. */
export const ThreadHeader = memo(function ThreadHeader(props: ThreadHeaderProps) {
  const { onBack, headerAction, menuRows } = props;
  const insets = useSafeInsets();
  const hidden = useThreadState(({ selection }) => selection !== null);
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
      <Identity {...props} />
      <ThreadMenu rows={menuRows} />
      {headerAction}
    </View>
  );
});

function Identity({ shortTitle, leading, subtitle, isMuted, onPressTitle }: ThreadHeaderProps) {
  const title = useConversation((conversation) => conversation.title);
  const subtitleId = useId();
  // biome-ignore lint/correctness/useExhaustiveDependencies: said as the conversation opens, not when it is renamed
  useEffect(() => announce(title), []);
  const content = (
    <>
      {leading}
      <View style={styles.texts}>
        <View style={styles.titleLine}>
          <Text role={onPressTitle ? undefined : 'heading'} numberOfLines={1} style={styles.title}>
            {shortTitle ?? title}
          </Text>
          {isMuted && (
            <View role="img" aria-label="Muted" testID="thread-muted-marker">
              <Icon name="bellOff" size={iconSize.marker} color={colors.textFaint} />
            </View>
          )}
        </View>
        <View nativeID={subtitleId}>{subtitle}</View>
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
      aria-label={`View ${title}'s profile${isMuted ? ', muted' : ''}`}
      {...describedBy(subtitleId)}
      testID="thread-title"
      onPress={onPressTitle}
      style={({ pressed }) => [styles.identity, pressed && styles.pressed]}
    >
      <HitArea y={(touch.min - IDENTITY_HEIGHT) / 2} />
      {content}
    </Pressable>
  );
}

const IDENTITY_HEIGHT = 40;

const styles = createStyles({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.sm,
    paddingBottom: space.sm,
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderBottomColor: colors.border,
  },
  identity: {
    flex: 1,
    minWidth: 0,
    minHeight: IDENTITY_HEIGHT,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
  },
  pressed: { opacity: 0.7 },
  texts: { flex: 1, minWidth: 0, ...BOTH_LINES },
  titleLine: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  title: { flexShrink: 1, color: colors.text, fontSize: 17, fontWeight: '700' },
});
