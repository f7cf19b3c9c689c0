import { View } from 'react-native';
import { WAITING_FOR_CONNECTION } from '../../../vocabulary/chat/pendingRows';
import { useConnectionWait } from '../../controls/connectionWait';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { RowButton } from '../row/RowButton';
import { useThread } from '../threadContext';
import { uploadPercent } from './uploadingRow';
import { useUploadProgress } from './useUpload';

/** The progress of an upload, where its message will have the time, with a button to cancel it. */
export function UploadStatus({ stopping }: { readonly stopping: boolean }) {
  const { conversation, draftKey } = useThread();
  const percent = uploadPercent(useUploadProgress());
  const waiting = useConnectionWait();
  return (
    <View style={styles.line}>
      {/* The progress changes too often to be read out. */}
      <Text aria-live={stopping || waiting ? 'polite' : 'off'} numberOfLines={1} style={styles.label}>
        {stopping ? 'Stopping…' : waiting ? WAITING_FOR_CONNECTION : `Uploading ${percent}%`}
      </Text>
      {!stopping && (
        <RowButton
          onBubble
          label="Cancel"
          spoken="Cancel this upload"
          testID="upload-cancel"
          slop={{ x: 16, y: 17 }}
          onPress={() => draftKey && conversation.media?.sends.stop(draftKey)}
        />
      )}
    </View>
  );
}

const styles = createStyles({
  // As high as the time.
  line: { maxWidth: '100%', flexDirection: 'row', alignItems: 'flex-end', gap: space.lg },
  label: { flexShrink: 1, color: colors.onAccent, fontSize: typeScale.meta, lineHeight: 14 },
});
