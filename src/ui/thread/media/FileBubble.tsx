import { View } from 'react-native';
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
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { NewlyShown } from '../../overlays/NewlyShown';
import { colors, space } from '../../theme';
import type { FileActions } from '../conversation';
import { FileHead, fileButtons, ProgressTrack, splitName } from './filePieces';

const SPOKEN_WHOLE = 28;
const SPOKEN_START = 16;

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
  /** This device is sending or receiving the file. */
  readonly isRunning: boolean;
}

/** A file that one person sends to the other, as a row of their conversation. */
export function FileBubble(props: FileBubbleProps) {
  const { transfer, onSave, onDecline, onCancel, onOpen, onSaveToDevice } = props;
  const { transferId, direction, mode, phase, progress = 0 } = transfer;
  // A direct transfer runs on the person's desktop; this device only shows its state.
  const isHere = mode === 'relay';
  const can = transferActions(phase, direction, mode, {
    running: isHere && props.isRunning,
    holdsFile: isHere,
  });
  const tone = transferTone(phase);
  const mine = direction === 'outgoing';
  const name = safeFileName(transfer.name);
  return (
    <View style={[styles.bubble, mine ? styles.mine : styles.theirs]}>
      <FileHead
        icon={tone === 'danger' ? 'close' : 'file'}
        iconColor={mine ? colors.onAccent : colors.textDim}
        isFailed={tone === 'danger'}
        name={name}
        status={statusLine(transfer)}
        statusStyle={mine ? mineTone(tone) : theirTones[tone]}
      />
      {(can.save || can.decline || can.reveal || can.cancel || can.progress) && (
        <View style={fileButtons}>
          {can.save && (
            <ActionButton
              onBubble
              small
              label="Download"
              testID="file-download"
              onPress={() => onSave(transferId)}
            />
          )}
          {can.decline && (
            <ActionButton
              tone="plain"
              onBubble
              small
              label="Decline"
              spoken={`Decline ${spokenName(name)}`}
              testID="file-decline"
              onPress={() => onDecline(transferId)}
            />
          )}
          {can.reveal && (
            <>
              <ActionButton
                onBubble
                small
                label="Open"
                testID="file-open"
                onPress={() => onOpen(transferId)}
              />
              <ActionButton
                tone="plain"
                onBubble
                small
                label="Save to…"
                testID="file-save-to-device"
                onPress={() => onSaveToDevice(transferId)}
              />
            </>
          )}
          {can.cancel && (
            <NewlyShown question>
              <ActionButton
                tone="plain"
                onBubble
                small
                label="Cancel"
                spoken={`Cancel ${spokenName(name)}`}
                testID="file-cancel"
                onPress={() => onCancel(transferId)}
              />
            </NewlyShown>
          )}
          {can.progress && <ProgressTrack label={name} fraction={Math.min(Math.max(progress, 0), 1)} />}
        </View>
      )}
    </View>
  );
}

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

const styles = createStyles({
  bubble: { maxWidth: '82%', minWidth: 220, gap: 10, padding: space.md, borderRadius: 18 },
  mine: { alignSelf: 'flex-end', borderBottomRightRadius: 4, backgroundColor: colors.accentDeep },
  theirs: { alignSelf: 'flex-start', borderBottomLeftRadius: 4, backgroundColor: colors.bgElevated },
});
