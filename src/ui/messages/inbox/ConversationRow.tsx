import { memo } from 'react';
import { View } from 'react-native';
import { railTimeLabel } from '../../../vocabulary/dates/timeLabels';
import type { ProfileTarget } from '../../../vocabulary/people/people';
import { STATUS_LABEL } from '../../../vocabulary/people/presence';
import { ListRow } from '../../controls/ListRow';
import { JoinChip, UnreadPill } from '../../controls/listWidgets';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { PersonPicture } from '../../people/PersonRow';
import { Text, WrittenText } from '../../Text';
import { colors, iconSize, typeScale } from '../../theme';
import { conversationRowKey, type ConversationRow as Row } from './conversationList';

const PICTURE = 44;

/** What the rows can do. Has to be the same object at each rendering, or all memoised rows render again. */
export interface ConversationRowActions {
  readonly open: (row: Row) => void;
  readonly openProfile: (profile: ProfileTarget) => void;
  /** Joins the conversation's running call. */
  readonly join?: (row: Row) => void;
}

interface ConversationRowProps {
  readonly row: Row;
  /** The last midnight. */
  readonly today: number;
  readonly presenceLive: boolean;
  readonly callBusy: boolean;
  readonly actions: ConversationRowActions;
}

export const ConversationRow = memo(function ConversationRow({
  row,
  today,
  presenceLive,
  callBusy,
  actions,
}: ConversationRowProps) {
  const { title, preview, lastTs, live } = row;
  const isNew = row.unread > 0;
  const pill = <UnreadPill count={row.unread} mentions={row.mentionUnread} />;
  return (
    <ListRow
      picture={<Picture row={row} presenceLive={presenceLive} onOpenProfile={actions.openProfile} />}
      action={
        live &&
        actions.join && (
          <JoinChip
            accessibilityLabel={`Join the call in ${title}`}
            disabled={callBusy}
            onPress={() => actions.join?.(row)}
          />
        )
      }
      press={{ id: conversationRowKey(row), onPress: () => actions.open(row) }}
    >
      <View style={styles.texts}>
        <View style={styles.titleLine}>
          <Text numberOfLines={1} style={[styles.title, isNew && styles.titleNew]}>
            {title}
          </Text>
          {row.kind === 'secret' && (
            <View role="img" aria-label="Secret chat">
              <Icon name="lock" size={iconSize.marker} color={isNew ? colors.textDim : colors.textFaint} />
            </View>
          )}
        </View>
        {preview !== '' && (
          <WrittenText
            numberOfLines={1}
            style={[styles.preview, live ? styles.previewLive : isNew && styles.previewNew]}
          >
            {preview}
          </WrittenText>
        )}
      </View>
      {live ? (
        pill
      ) : (
        <View style={styles.tail}>
          {lastTs > 0 && <Text style={styles.time}>{railTimeLabel(lastTs, today)}</Text>}
          {pill}
        </View>
      )}
    </ListRow>
  );
});

interface PictureProps {
  readonly row: Row;
  readonly presenceLive: boolean;
  readonly onOpenProfile: (profile: ProfileTarget) => void;
}

function Picture({ row, presenceLive, onOpenProfile }: PictureProps) {
  if (row.kind === 'group') {
    return (
      <View style={styles.group}>
        <Icon name="friends" size={iconSize.md} color={colors.textDim} />
      </View>
    );
  }
  const { friend } = row;
  return (
    <PersonPicture
      person={friend}
      status={presenceLive ? friend.status : undefined}
      presence={presenceLive ? STATUS_LABEL[friend.status] : undefined}
      onPress={() => onOpenProfile(friend)}
    />
  );
}

const styles = createStyles({
  group: {
    width: PICTURE,
    height: PICTURE,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: PICTURE / 2,
    backgroundColor: colors.bgElevated,
    pointerEvents: 'none',
  },
  texts: { flex: 1, minWidth: 64, gap: 2 },
  titleLine: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  title: { flexShrink: 1, color: colors.textDim, fontSize: typeScale.titleLg, fontWeight: '500' },
  titleNew: { color: colors.text, fontWeight: '700' },
  preview: { color: colors.textFaint, fontSize: typeScale.bodyLg },
  previewNew: { color: colors.textDim },
  previewLive: { color: colors.successText, fontWeight: '600' },
  tail: { alignItems: 'flex-end', gap: 6, minHeight: 38 },
  time: { color: colors.textFaint, fontSize: typeScale.meta },
});
