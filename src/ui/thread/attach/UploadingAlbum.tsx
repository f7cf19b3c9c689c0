import { View } from 'react-native';
import type { SendPreviewItem } from '../../../media/send/runningSends';
import { formatBytes } from '../../../vocabulary/bytes';
import { WAITING_FOR_CONNECTION } from '../../../vocabulary/chat/pendingRows';
import { useConnectionWait } from '../../controls/connectionWait';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import { ProgressTrack } from '../media/filePieces';
import { ItemChip, Thumbnail } from './ItemFace';
import { uploadPercent } from './uploadingRow';
import { useUploadProgress } from './useUpload';

/** The attachments of a message that is being uploaded, with the progress. */
export function UploadingAlbum({ items }: { readonly items: readonly SendPreviewItem[] }) {
  const images = items.filter(({ kind }) => kind === 'image');
  const others = items.filter(({ kind }) => kind !== 'image');
  const progress = useUploadProgress();
  const waiting = useConnectionWait();
  return (
    <View testID="uploading-album" style={styles.album}>
      {images.length > 0 && (
        <View style={styles.grid}>
          {images.map(({ id, file, name }) => (
            <Thumbnail key={id} file={file} name={name} size={TILE} />
          ))}
        </View>
      )}
      {others.map(({ id, kind, name, bytes }) => (
        <ItemChip
          key={id}
          isWide
          icon={kind === 'video' ? 'video' : 'file'}
          name={name}
          line={formatBytes(bytes)}
        />
      ))}
      <ProgressTrack
        label={waiting ? WAITING_FOR_CONNECTION : 'Uploading'}
        fraction={uploadPercent(progress) / 100}
      />
    </View>
  );
}

const TILE = 96;
const GAP = 3;

const styles = createStyles({
  album: { gap: space.sm, marginVertical: space.xs },
  grid: { flexDirection: 'row', flexWrap: 'wrap', gap: GAP, maxWidth: 3 * TILE + 2 * GAP },
});
