import { View } from 'react-native';
import type { SendPreviewItem } from '../../../media/send/runningSends';
import { formatBytes } from '../../../vocabulary/bytes';
import { WAITING_FOR_CONNECTION } from '../../../vocabulary/chat/pendingRows';
import { useConnectionWait } from '../../controls/connectionWait';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import { albumGrid } from '../media/albumGrid';
import { ProgressTrack } from '../media/filePieces';
import { GridRow, mediaAlbum } from '../media/GridRow';
import { videoFrame } from '../media/VideoTile';
import { ItemChip, Thumbnail } from './ItemFace';
import { uploadPercent } from './uploadingRow';
import { useUploadProgress } from './useUpload';

/**
 * The attachments of a message that is being uploaded, with the progress. Its pictures and videos have their final
 * places.
 */
export function UploadingAlbum({ items }: { readonly items: readonly SendPreviewItem[] }) {
  const images = items.filter(({ kind }) => kind === 'image');
  const others = items.filter(({ kind }) => kind !== 'image');
  const progress = useUploadProgress();
  const waiting = useConnectionWait();
  return (
    <View testID="uploading-album" style={styles.album}>
      <View style={mediaAlbum}>
        {albumGrid(images).map((row) => (
          <GridRow key={row.tiles[0]!.item.id} row={row}>
            {({ id, file, name }, place) => <Thumbnail key={id} file={file} name={name} style={place} />}
          </GridRow>
        ))}
        {others.map((item) => (
          <ItemChip
            key={item.id}
            icon={item.kind === 'video' ? 'video' : 'file'}
            name={item.name}
            line={formatBytes(item.bytes)}
            style={item.kind === 'video' ? videoFrame(item) : styles.file}
          />
        ))}
      </View>
      <ProgressTrack
        label={waiting ? WAITING_FOR_CONNECTION : 'Uploading'}
        fraction={uploadPercent(progress) / 100}
      />
    </View>
  );
}

const styles = createStyles({
  album: { gap: space.sm, marginVertical: space.xs },
  file: { width: 'auto' },
});
