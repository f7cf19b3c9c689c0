import type { ReactNode } from 'react';
import { Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import type { ChatMessage } from '../../../vocabulary/chat/messages';
import { ATTACHMENT_PREVIEW, BLOCKED_MESSAGE } from '../../../vocabulary/chat/previews';
import { seenTimeLabel } from '../../../vocabulary/dates/timeLabels';
import { authorLabel, marksBot, type ResolvedAuthor } from '../../../vocabulary/people/names';
import { createStyles } from '../../createStyles';
import { Icon, type IconName } from '../../Icon';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetHeading } from '../../overlays/SheetHeading';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../../theme';
import { MessageMarkdown } from '../body/MessageMarkdown';
import { BotChip } from '../row/BotChip';

const SHEET_SHARE = 0.75;
/** Three lines, also of large letters. */
const BODY: object = { maxHeight: 'calc(60px * var(--letters, 1))', overflow: 'hidden' };

interface PinnedSheetProps {
  /** Newest pin first; absent until they are loaded. */
  readonly records?: readonly ChatMessage[];
  readonly selfUserId: string;
  readonly resolveAuthor?: (userId: string, fromKind?: 'bot') => ResolvedAuthor | null | undefined;
  readonly canUnpin: boolean;
  readonly onUnpin: (messageId: string) => void;
  readonly onJump: (messageId: string) => void;
  readonly onClose: () => void;
  readonly blockedIds?: ReadonlySet<string>;
}

export function PinnedSheet(props: PinnedSheetProps) {
  const { records, onClose } = props;
  const { height } = useWindowDimensions();
  return (
    <BottomSheet
      accessibilityLabel="Pinned messages"
      onClose={onClose}
      sheetStyle={{ maxHeight: height * SHEET_SHARE }}
    >
      <SheetHeading icon="pin" title="Pinned messages" />
      {!records ? (
        <Text role="status" style={styles.line}>
          Loading…
        </Text>
      ) : records.length === 0 ? (
        <Text testID="pins-empty" style={styles.line}>
          No pinned messages yet.
        </Text>
      ) : (
        <ScrollView style={styles.list}>
          {records.map((record) => (
            <PinRow key={record.id} record={record} {...props} />
          ))}
        </ScrollView>
      )}
    </BottomSheet>
  );
}

const SOMEONE: ResolvedAuthor = { name: 'Someone', isBot: false };

function PinRow({
  record,
  selfUserId,
  resolveAuthor,
  canUnpin,
  onUnpin,
  onJump,
  onClose,
  blockedIds,
}: PinnedSheetProps & { readonly record: ChatMessage }) {
  const { id, fromUserId, fromKind } = record;
  const blocked = blockedIds?.has(fromUserId) ?? false;
  const own = fromUserId === selfUserId;
  const author = own ? { name: 'You', isBot: false } : (resolveAuthor?.(fromUserId, fromKind) ?? SOMEONE);
  const spoken = blocked
    ? 'a blocked message'
    : own
      ? 'your message'
      : `the message from ${authorLabel(author)}`;
  return (
    <View testID={`pin-row-${id}`} style={styles.row}>
      <View style={styles.message}>
        {blocked ? (
          <Text style={styles.blocked}>{BLOCKED_MESSAGE}</Text>
        ) : (
          <Pinned record={record} author={author} selfUserId={selfUserId} />
        )}
      </View>
      <PinButton
        icon="chevronRight"
        label={`Jump to ${spoken}`}
        testID={`pin-jump-${id}`}
        onPress={() => {
          onClose();
          onJump(id);
        }}
      />
      {canUnpin && (
        <PinButton
          icon="pinOff"
          label={`Unpin ${spoken}`}
          testID={`pin-unpin-${id}`}
          onPress={() => onUnpin(id)}
        />
      )}
    </View>
  );
}

interface PinnedProps {
  readonly record: ChatMessage;
  readonly author: ResolvedAuthor;
  readonly selfUserId: string;
}

function Pinned({ record, author, selfUserId }: PinnedProps): ReactNode {
  return (
    <>
      <View style={styles.from}>
        <Text numberOfLines={1} style={styles.author}>
          {author.name}
        </Text>
        {marksBot(author) && <BotChip />}
        <Text style={styles.time}>{seenTimeLabel(record.ts, systemClock.now())}</Text>
      </View>
      <View style={BODY}>
        {record.body.trim() === '' ? (
          <Text style={styles.attachment}>{ATTACHMENT_PREVIEW}</Text>
        ) : (
          <MessageMarkdown body={record.body} mentions={record.mentions} selfId={selfUserId} />
        )}
      </View>
    </>
  );
}

interface PinButtonProps {
  readonly icon: IconName;
  readonly label: string;
  readonly testID: string;
  readonly onPress: () => void;
}

function PinButton({ icon, label, testID, onPress }: PinButtonProps) {
  return (
    <Pressable
      role="button"
      aria-label={label}
      testID={testID}
      onPress={onPress}
      style={({ pressed }) => [styles.button, pressed && styles.pressed]}
    >
      <Icon name={icon} size={iconSize.md} color={colors.textDim} />
    </Pressable>
  );
}

const styles = createStyles({
  line: {
    paddingHorizontal: space.md,
    paddingVertical: space.lg,
    textAlign: 'center',
    color: colors.textDim,
    fontSize: typeScale.bodyLg,
  },
  list: { flexGrow: 0, flexShrink: 1 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    paddingLeft: space.md,
    paddingVertical: space.sm,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
  },
  message: { flex: 1, minWidth: 0 },
  blocked: { color: colors.textFaint, fontSize: typeScale.bodyLg, fontStyle: 'italic' },
  from: { flexDirection: 'row', alignItems: 'center', gap: 6, paddingBottom: 2 },
  author: { flexShrink: 1, color: colors.text, fontSize: typeScale.body, fontWeight: '600' },
  time: { color: colors.textFaint, fontSize: typeScale.micro },
  attachment: { color: colors.textDim, fontSize: typeScale.bodyLg },
  button: {
    alignItems: 'center',
    justifyContent: 'center',
    width: touch.min,
    height: touch.min,
    borderRadius: radius.pill,
  },
  pressed: { backgroundColor: colors.bgElevated },
});
