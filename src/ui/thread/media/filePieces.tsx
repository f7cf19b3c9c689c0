// The parts of everything that shows a file: its name and status, its progress, and the buttons.
import { type StyleProp, type TextStyle, View } from 'react-native';
import { readsFromTheRight, surrogateSafeEnd } from '../../../vocabulary/text';
import { createStyles } from '../../createStyles';
import { Icon, type IconName } from '../../Icon';
import { Text, WrittenText } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';

const NAME_END = 8;

/**
 * Splits off the end of a name, which tells the kind of file. The two parts are drawn separately, so a word from the
 * right to the left, whose letters are joined, is never cut.
 */
export function splitName(name: string): readonly [start: string, end: string] {
  const end = readsFromTheRight(name) ? (/\.\w+$/.exec(name)?.[0].length ?? 0) : NAME_END;
  const at = surrogateSafeEnd(name, Math.max(0, name.length - end));
  return [name.slice(0, at), name.slice(at)];
}

interface FileHeadProps {
  readonly icon: IconName;
  readonly iconColor?: string;
  readonly isFailed?: boolean;
  /** Gives the name more room, by a smaller font and an icon without a plate. */
  readonly isSmall?: boolean;
  readonly name: string;
  readonly status: string;
  readonly statusStyle?: StyleProp<TextStyle>;
}

export function FileHead(props: FileHeadProps) {
  const { icon, iconColor = colors.textDim, isFailed = false, isSmall = false } = props;
  const { name, status, statusStyle } = props;
  const nameText = [styles.nameText, isSmall && styles.nameSmall];
  const [start, end] = splitName(name);
  return (
    <View style={styles.head}>
      <View style={!isSmall && [styles.tile, isFailed && styles.tileFailed]}>
        <Icon name={icon} size={iconSize.sm} color={iconColor} />
      </View>
      <View style={styles.lines}>
        <View role="img" aria-label={name} style={styles.name}>
          <WrittenText numberOfLines={1} style={[nameText, styles.nameStart]}>
            {start}
          </WrittenText>
          <WrittenText numberOfLines={1} style={[nameText, styles.nameEnd]}>
            {end}
          </WrittenText>
        </View>
        <Text numberOfLines={2} style={[styles.status, statusStyle]}>
          {status}
        </Text>
      </View>
    </View>
  );
}

/** `fraction` is between 0 and 1. */
export const ProgressTrack = ({ label, fraction }: { readonly label: string; readonly fraction: number }) => (
  <View
    role="progressbar"
    aria-label={label}
    aria-valuemin={0}
    aria-valuemax={100}
    aria-valuenow={Math.round(100 * fraction)}
    style={styles.track}
  >
    <View style={[styles.fill, { width: `${100 * fraction}%` }]} />
  </View>
);

/** For the buttons of a file, with its progress beside them: below them, it would move the conversation as it goes. */
export const fileButtons = {
  flexDirection: 'row',
  flexWrap: 'wrap',
  alignItems: 'center',
  gap: space.sm,
} as const;

const TILE = 36;

const styles = createStyles({
  head: { flexDirection: 'row', alignItems: 'center', gap: 10 },
  tile: {
    width: TILE,
    height: TILE,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.sm,
    backgroundColor: 'rgba(255,255,255,0.1)',
  },
  tileFailed: { backgroundColor: 'rgba(0,0,0,0.28)' },
  lines: { flexShrink: 1, gap: 2 },
  name: { flexDirection: 'row' },
  nameText: {
    color: colors.text,
    fontSize: typeScale.bodyLg,
    fontWeight: '600',
    // Keeps a blank between the two parts of the name.
    ...({ whiteSpace: 'pre' } as object),
  },
  nameSmall: { fontSize: typeScale.body },
  // Only the first part is shortened, so that the end of a long name stays readable.
  nameStart: { flexShrink: 1 },
  nameEnd: { flexShrink: 0 },
  status: { fontSize: typeScale.meta, lineHeight: 16 },
  track: {
    flexGrow: 1,
    height: 4,
    overflow: 'hidden',
    borderRadius: 2,
    backgroundColor: 'rgba(255,255,255,0.16)',
  },
  fill: { height: '100%', borderRadius: 2, backgroundColor: colors.success },
});
