import type { ReactNode } from 'react';
import { Pressable, View } from 'react-native';
import type { Channel } from '../../../vocabulary/community/communities';
import { plural } from '../../../vocabulary/plural';
import { CountBadge, cappedCount } from '../../controls/listWidgets';
import { createStyles } from '../../createStyles';
import { Icon, type IconName } from '../../Icon';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../../theme';

interface TextChannelRowProps {
  readonly channel: Channel;
  readonly unread: number;
  readonly mentions: number;
  readonly onPress: () => void;
}

export function TextChannelRow({ channel, unread, mentions, onPress }: TextChannelRowProps) {
  const spoken = [
    channel.name,
    channel.private && 'private channel',
    mentions > 0 ? plural(mentions, 'mention') : unread > 0 && `${unread} unread`,
  ];
  return (
    <HomeRow
      id={channel.id}
      icon={channel.private ? 'lock' : 'hash'}
      label={channel.name}
      spoken={spoken.filter(Boolean).join(', ')}
      bright={unread > 0}
      onPress={onPress}
    >
      {mentions > 0 ? (
        <CountBadge mentions text={cappedCount(mentions)} />
      ) : (
        unread > 0 && <CountBadge text={cappedCount(unread)} />
      )}
    </HomeRow>
  );
}

interface VoiceChannelRowProps {
  readonly channel: Channel;
  /** Number of people in the channel's call. */
  readonly inCall: number;
  /** This device is in the channel's call. */
  readonly connected: boolean;
  readonly canJoin: boolean;
  readonly onPress: () => void;
}

export function VoiceChannelRow({ channel, inCall, connected, canJoin, onPress }: VoiceChannelRowProps) {
  const note = connected ? 'Connected' : inCall > 0 && `${inCall} in call`;
  return (
    <HomeRow icon="volume" label={channel.name} highlighted={connected} disabled={!canJoin} onPress={onPress}>
      {note && <Text style={[styles.note, connected && styles.connected]}>{note}</Text>}
    </HomeRow>
  );
}

interface HomeRowProps {
  /** Lets the list give the focus back to this row after a channel is closed. */
  readonly id?: string;
  readonly icon: IconName;
  readonly label: string;
  /** For screen readers, if the row shows more than its label says. */
  readonly spoken?: string;
  /** Highlights a row that has something new. */
  readonly bright?: boolean;
  readonly highlighted?: boolean;
  readonly disabled?: boolean;
  readonly testID?: string;
  readonly onPress: () => void;
  /** Drawn at the row's end. */
  readonly children?: ReactNode;
}

export function HomeRow(props: HomeRowProps) {
  const { icon, label, spoken, bright = false, highlighted = false, disabled = false, children } = props;
  const tint = highlighted ? colors.accentText : bright ? colors.text : colors.textFaint;
  return (
    <Pressable
      nativeID={props.id ?? props.testID}
      role="button"
      aria-label={spoken}
      aria-disabled={disabled}
      disabled={disabled}
      testID={props.testID}
      onPress={props.onPress}
      style={({ pressed }) => [
        styles.row,
        highlighted && styles.highlighted,
        disabled ? styles.disabled : pressed && styles.pressed,
      ]}
    >
      <View style={styles.gutter}>
        <Icon name={icon} size={iconSize.sm} color={tint} />
      </View>
      <View style={styles.texts}>
        <Text style={[styles.label, bright && styles.labelBright]}>{label}</Text>
        {children}
      </View>
    </Pressable>
  );
}

const styles = createStyles({
  row: {
    minHeight: touch.min,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.sm,
    paddingVertical: space.xs,
    borderRadius: radius.sm,
  },
  highlighted: { backgroundColor: colors.bgElevated },
  pressed: { backgroundColor: colors.bgElevated },
  disabled: { opacity: 0.4 },
  gutter: { width: 22, alignItems: 'center' },
  texts: {
    flex: 1,
    minWidth: 0,
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    columnGap: space.sm,
  },
  // With large text, the children wrap below the label.
  label: { flex: 1, minWidth: 72, textAlign: 'left', color: colors.textDim, fontSize: typeScale.title },
  labelBright: { color: colors.text, fontWeight: '600' },
  note: { color: colors.textFaint, fontSize: typeScale.meta },
  connected: { color: colors.accentText, fontWeight: '600' },
});
