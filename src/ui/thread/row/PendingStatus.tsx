import { StyleSheet, View } from 'react-native';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import type { PendingThreadRow } from '../list/unsentRows';
import { mediaSlots } from '../media/mediaSlots';
import { useThread } from '../threadContext';
import { RowButton } from './RowButton';
import { snippetOf } from './snippet';

interface PendingStatusProps {
  readonly send: PendingThreadRow;
  readonly canRetry: boolean;
  readonly canDiscard: boolean;
}

/** Says under an unsent message how it is going, and what can be done about it. */
export function PendingStatus({ send, canRetry, canDiscard }: PendingStatusProps) {
  const thread = useThread();
  const { nonce, status, label, retryable, upload } = send;
  const { UploadPercent } = mediaSlots;
  if (upload) {
    return (
      <View style={styles.line}>
        {UploadPercent ? (
          <UploadPercent sendKey={thread.composerKey} stopping={upload.stopping} />
        ) : (
          <Text style={styles.label}>{label}</Text>
        )}
        {!upload.stopping && (
          <RowButton
            label="Cancel"
            spoken="Cancel this upload"
            testID="upload-cancel"
            onPress={() => mediaSlots.stopSend(thread.composerKey)}
          />
        )}
      </View>
    );
  }
  const failed = status === 'failed';
  const snippet = snippetOf(send.body);
  return (
    <View style={styles.lines}>
      <Text aria-live="polite" style={[styles.label, failed && styles.failed]}>
        {label}
      </Text>
      {failed && (
        <View style={styles.line}>
          {retryable && canRetry && (
            <RowButton
              label="Try again"
              spoken={`Try sending ${snippet} again`}
              onPress={() => thread.props.current.onRetryPending?.(nonce)}
            />
          )}
          {canDiscard && (
            <RowButton
              label="Discard"
              spoken={`Discard ${snippet}`}
              onPress={() => thread.props.current.onDiscardPending?.(nonce)}
            />
          )}
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  lines: { alignItems: 'flex-end', gap: space.xs, paddingTop: 3 },
  line: { flexDirection: 'row', alignItems: 'center', gap: space.lg },
  label: { color: colors.textFaint, fontSize: typeScale.meta, textAlign: 'right' },
  failed: { color: colors.dangerText },
});
