import { Pressable, View } from 'react-native';
import { useMinute } from '../../../state/hooks/useMinute';
import { relativeSince } from '../../../vocabulary/dates/timeLabels';
import { HitArea } from '../../controls/HitArea';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../../theme';

interface CallbackRequestBannerProps {
  readonly name: string;
  /** When the friend asked. */
  readonly at: number;
  /** Another call is running. */
  readonly callBusy: boolean;
  /** Absent if the app can't make calls. */
  readonly onCallBack?: () => void;
  readonly onDismiss: () => void;
}

/** Shown when a friend whose call wasn't answered asks to be called back. */
export function CallbackRequestBanner(props: CallbackRequestBannerProps) {
  const { name, at, callBusy, onCallBack, onDismiss } = props;
  const title = `${name} wants you to call them back`;
  return (
    <View role="region" aria-label={title} testID="callback-request-banner" style={styles.banner}>
      <Icon name="phone" size={iconSize.sm} color={colors.success} />
      <View style={styles.texts}>
        <Text numberOfLines={2} style={styles.title}>
          {title}
        </Text>
        <Text style={styles.asked}>{relativeSince('Asked', at, useMinute())}</Text>
      </View>
      <View style={styles.buttons}>
        {onCallBack && (
          <Pressable
            role="button"
            aria-label={`Call back ${name}`}
            aria-disabled={callBusy}
            disabled={callBusy}
            onPress={onCallBack}
            style={({ pressed }) => [styles.call, callBusy ? styles.busy : pressed && styles.pressed]}
          >
            <Text style={styles.callText}>Call back</Text>
          </Pressable>
        )}
        <Pressable
          role="button"
          aria-label="Dismiss the call-back request"
          onPress={onDismiss}
          style={({ pressed }) => [styles.dismiss, pressed && styles.pressed]}
        >
          <HitArea x={8} y={8} />
          <Icon name="close" size={iconSize.sm} color={colors.textDim} />
        </Pressable>
      </View>
    </View>
  );
}

/** If large letters leave the text less width, the buttons go below it. */
const ROOM_FOR_TEXT: object = { minWidth: 'calc(136px * var(--letters, 1))' };

const styles = createStyles({
  banner: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: space.sm,
    paddingVertical: space.sm,
    paddingLeft: space.lg,
    paddingRight: space.xs,
    backgroundColor: colors.bgElevated,
  },
  texts: { flex: 1, gap: 2, marginLeft: space.xs, ...ROOM_FOR_TEXT },
  buttons: { flexDirection: 'row', gap: space.sm, marginLeft: 'auto' },
  title: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  asked: { color: colors.textDim, fontSize: typeScale.meta },
  call: {
    minHeight: touch.min,
    justifyContent: 'center',
    paddingHorizontal: space.lg,
    borderRadius: radius.pill,
    backgroundColor: colors.success,
  },
  busy: { opacity: 0.5 },
  pressed: { opacity: 0.7 },
  callText: { color: colors.onAccent, fontSize: typeScale.bodyLg, fontWeight: '700' },
  dismiss: { width: touch.min, height: touch.min, alignItems: 'center', justifyContent: 'center' },
});
