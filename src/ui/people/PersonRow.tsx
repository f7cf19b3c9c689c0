import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { PresenceStatus, RequestEntry } from '../../vocabulary/people';
import { Avatar } from '../Avatar';
import { describedBy } from '../browserProps';
import { heldByFinger, onMenuKey } from '../conversation/bubbleTouch';
import { AvatarButton } from '../message/rowWidgets';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';

const PICTURE = 44;

/** What a press on the row itself does. */
interface RowPress {
  readonly spoken: string;
  /** The element that tells a screen reader of the long press. */
  readonly hintId: string;
  readonly onPress: () => void;
  readonly onLongPress: () => void;
}

interface PersonRowProps {
  readonly person: RequestEntry;
  /** Draws the dot. */
  readonly status?: PresenceStatus;
  readonly sub?: string;
  readonly press?: RowPress;
  readonly onOpenProfile: () => void;
  /** Stands at the right. */
  readonly children?: ReactNode;
}

/** The row's own button lies beneath the others: a button within a button does not exist for a screen reader. */
export const PersonRow = ({ person, status, sub, press, onOpenProfile, children }: PersonRowProps) => (
  <View style={styles.row}>
    {press && (
      <Pressable
        role="button"
        aria-label={press.spoken}
        {...describedBy(press.hintId)}
        {...onMenuKey(press.onLongPress)}
        onPress={press.onPress}
        onLongPress={press.onLongPress}
        style={({ pressed }) => [styles.whole, pressed && styles.held]}
      />
    )}
    <AvatarButton
      label={person.displayName}
      size={PICTURE}
      onPress={onOpenProfile}
      onLongPress={press?.onLongPress}
    >
      <Avatar
        size={PICTURE}
        userId={person.userId}
        name={person.displayName}
        accent={person.avatarAccent}
        avatarUrl={person.avatarUrl}
        status={status}
      />
    </AvatarButton>
    <View aria-hidden={press !== undefined} style={[styles.texts, press && styles.untouchable, heldByFinger]}>
      <Text numberOfLines={1} style={styles.name}>
        {person.displayName}
      </Text>
      {sub ? (
        <Text numberOfLines={1} style={styles.sub}>
          {sub}
        </Text>
      ) : null}
    </View>
    {children}
  </View>
);

const styles = StyleSheet.create({
  row: {
    minHeight: 68,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
  },
  whole: { position: 'absolute', top: 0, right: space.sm, bottom: 0, left: space.sm, borderRadius: 12 },
  held: { backgroundColor: colors.bgElevated },
  texts: { flex: 1, minWidth: 0, gap: 2 },
  untouchable: { pointerEvents: 'none' },
  name: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '600' },
  sub: { color: colors.textDim, fontSize: typeScale.body },
});
