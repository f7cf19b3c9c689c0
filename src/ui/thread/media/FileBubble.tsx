import { Pressable, StyleSheet, View } from 'react-native';
import { formatBytes } from '../../../vocabulary/bytes';
import { safeFileName } from '../../../vocabulary/files/mediaFiles';
import {
  bystanderStatusLabel,
  type TransferTone,
  type TransferView,
  transferActions,
  transferStatusLabel,
  transferTone,
} from '../../../vocabulary/files/transfers';
import { surrogateSafeEnd } from '../../../vocabulary/text';
import { HitArea } from '../../controls/HitArea';
import { Icon } from '../../Icon';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';
import type { FileActions } from '../conversation';

const SPOKEN_WHOLE = 28;
const SPOKEN_START = 16;
const NAME_END = 8;

/** The end of the name, which tells its kind, and all before it. */
function splitName(name: string): readonly [start: string, end: string] {
  const at = surrogateSafeEnd(name, Math.max(0, name.length - NAME_END));
  return [name.slice(0, at), name.slice(at)];
}

function spokenName(name: string): string {
  if (name.length <= SPOKEN_WHOLE) return name;
  return `${name.slice(0, surrogateSafeEnd(name, SPOKEN_START))}… ${splitName(name)[1]}`;
}

function statusLine({ mode, phase, direction, size, error }: TransferView): string {
  const status =
    (mode === 'p2p' ? bystanderStatusLabel(phase, direction, 'your desktop') : undefined) ??
    transferStatusLabel(phase, direction, mode);
  return [formatBytes(size), status, error].filter(Boolean).join(' · ');
}

interface FileBubbleProps extends FileActions {
  readonly transfer: TransferView;
  /** This device is moving its bytes. */
  readonly isRunning: boolean;
}

/** A file on its way between two people, as a row of their conversation. */
export function FileBubble(props: FileBubbleProps) {
  const { transfer, onSave, onDecline, onCancel, onOpen, onSaveToDevice } = props;
  const { transferId, direction, mode, phase, progress = 0 } = transfer;
  // A direct transfer is the desktop's; this device only tells of it.
  const isHere = mode === 'relay';
  const can = transferActions(phase, direction, mode, {
    running: isHere && props.isRunning,
    holdsFile: isHere,
  });
  const tone = transferTone(phase);
  const mine = direction === 'outgoing';
  const name = safeFileName(transfer.name);
  const [start, end] = splitName(name);
  const done = Math.min(Math.max(progress, 0), 1);
  return (
    <View style={[styles.bubble, mine ? styles.mine : styles.theirs]}>
      <View style={styles.head}>
        <View style={[styles.tile, tone === 'danger' && styles.tileFailed]}>
          <Icon
            name={tone === 'danger' ? 'close' : 'file'}
            size={iconSize.sm}
            color={mine ? colors.onAccent : colors.textDim}
          />
        </View>
        <View style={styles.lines}>
          <View role="img" aria-label={name} style={styles.name}>
            <Text numberOfLines={1} style={[styles.nameText, styles.nameStart]}>
              {start}
            </Text>
            <Text numberOfLines={1} style={[styles.nameText, styles.nameEnd]}>
              {end}
            </Text>
          </View>
          <Text numberOfLines={2} style={[styles.status, mine ? mineTone(tone) : theirTones[tone]]}>
            {statusLine(transfer)}
          </Text>
        </View>
      </View>
      {can.progress && (
        <View
          role="progressbar"
          aria-label={name}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={Math.round(100 * done)}
          style={styles.track}
        >
          <View style={[styles.fill, { width: `${100 * done}%` }]} />
        </View>
      )}
      {(can.save || can.decline || can.reveal || can.cancel) && (
        <View style={styles.buttons}>
          {can.save && (
            <FileButton primary label="Download" testID="file-download" onPress={() => onSave(transferId)} />
          )}
          {can.decline && (
            <FileButton
              label="Decline"
              about={name}
              testID="file-decline"
              onPress={() => onDecline(transferId)}
            />
          )}
          {can.reveal && (
            <>
              <FileButton primary label="Open" testID="file-open" onPress={() => onOpen(transferId)} />
              <FileButton
                label="Save to…"
                testID="file-save-to-device"
                onPress={() => onSaveToDevice(transferId)}
              />
            </>
          )}
          {can.cancel && (
            <FileButton
              label="Cancel"
              about={name}
              testID="file-cancel"
              onPress={() => onCancel(transferId)}
            />
          )}
        </View>
      )}
    </View>
  );
}

interface FileButtonProps {
  readonly label: string;
  /** The file's name, where the word alone would not tell what it does. */
  readonly about?: string;
  readonly primary?: boolean;
  readonly testID: string;
  readonly onPress: () => void;
}

const FileButton = ({ label, about, primary = false, testID, onPress }: FileButtonProps) => (
  <Pressable
    role="button"
    aria-label={about === undefined ? label : `${label} ${spokenName(about)}`}
    testID={testID}
    onPress={onPress}
    style={({ pressed }) => [styles.button, primary && styles.buttonPrimary, pressed && styles.pressed]}
  >
    <HitArea x={space.xs} y={9} />
    <Text style={styles.buttonText}>{label}</Text>
  </Pressable>
);

const theirTones: Readonly<Record<TransferTone, { readonly color: string }>> = {
  offer: { color: colors.textDim },
  ready: { color: colors.accentText },
  progress: { color: colors.textDim },
  success: { color: colors.successText },
  danger: { color: colors.dangerText },
  muted: { color: colors.textFaint },
};

const mineTone = (tone: TransferTone) =>
  tone === 'danger'
    ? ({ color: colors.onAccent, fontWeight: '700' } as const)
    : { color: 'rgba(255,255,255,0.85)' };

const TILE = 36;

const styles = StyleSheet.create({
  bubble: { maxWidth: '82%', minWidth: 220, gap: 10, padding: space.md, borderRadius: 18 },
  mine: { alignSelf: 'flex-end', borderBottomRightRadius: 4, backgroundColor: colors.accentDeep },
  theirs: { alignSelf: 'flex-start', borderBottomLeftRadius: 4, backgroundColor: colors.bgElevated },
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
    // Keeps the blank between the two halves.
    ...({ whiteSpace: 'pre' } as object),
  },
  // Cut at its end, it leaves the gap in the middle of the whole name.
  nameStart: { flexShrink: 1 },
  nameEnd: { flexShrink: 0 },
  status: { fontSize: typeScale.meta, lineHeight: 16 },
  track: { height: 4, overflow: 'hidden', borderRadius: 2, backgroundColor: 'rgba(255,255,255,0.16)' },
  fill: { height: '100%', borderRadius: 2, backgroundColor: colors.success },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
  button: {
    minHeight: 30,
    justifyContent: 'center',
    paddingHorizontal: 14,
    borderRadius: radius.sm,
    backgroundColor: 'rgba(255,255,255,0.1)',
  },
  buttonPrimary: { backgroundColor: colors.accent },
  buttonText: { color: colors.text, fontSize: typeScale.body, fontWeight: '600' },
  pressed: { opacity: 0.6 },
});
