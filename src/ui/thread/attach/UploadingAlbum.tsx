import { useState } from 'react';
import { View } from 'react-native';
import { formatBytes } from '../../../vocabulary/bytes';
import { WAITING_FOR_CONNECTION } from '../../../vocabulary/chat/pendingRows';
import { useConnectionWait } from '../../controls/connectionWait';
import { createStyles } from '../../createStyles';
import { radius, space } from '../../theme';
import type { PendingThreadRow } from '../list/unsentRows';
import { albumGrid } from '../media/albumGrid';
import { UploadingFile } from '../media/FileCard';
import { ProgressTrack } from '../media/filePieces';
import { GridRow, mediaAlbum } from '../media/GridRow';
import { videoFrame } from '../media/VideoTile';
import { ItemChip, Thumbnail } from './ItemFace';
import { uploadPercent } from './uploadingRow';
import { useUploadProgress } from './useUpload';

/** The attachments of a message that is being uploaded, at their final places, with the progress. */
export function UploadingAlbum({ items, lastTs }: NonNullable<PendingThreadRow['upload']>) {
  const [lastTsBefore] = useState(lastTs);
  const images = items.filter(({ kind }) => kind === 'image');
  const others = items.filter(({ kind }) => kind !== 'image');
  const progress = useUploadProgress();
  const waiting = useConnectionWait();
  return (
    <View testID="uploading-album" style={[styles.album, lastTs > lastTsBefore && LOW]}>
      <View style={mediaAlbum}>
        {albumGrid(images).map((row) => (
          <GridRow key={row.tiles[0]!.item.id} row={row}>
            {({ id, file, name }, place) => <Thumbnail key={id} file={file} name={name} style={place} />}
          </GridRow>
        ))}
        {others.map((item) => {
          const { id, kind, name, bytes } = item;
          if (kind === 'file') return <UploadingFile key={id} name={name} bytes={bytes} />;
          const line = formatBytes(bytes);
          return <ItemChip key={id} icon="video" name={name} line={line} style={videoFrame(item)} />;
        })}
      </View>
      <View style={styles.track}>
        <ProgressTrack
          label={waiting ? WAITING_FOR_CONNECTION : 'Uploading'}
          fraction={uploadPercent(progress) / 100}
        />
      </View>
    </View>
  );
}

/**
 * Leaves room for two short texts above it, also over an open keyboard, once something was written meanwhile. What doesn't
 * fit is cropped.
 */
const LOW: object = {
  maxHeight: 'max(64px, 100vh - 210px - 100px * var(--letters, 1))',
  justifyContent: 'center',
};

const styles = createStyles({
  album: { marginTop: space.xs, overflow: 'hidden', borderRadius: radius.sm },
  track: { position: 'absolute', left: 0, right: 0, bottom: 0 },
});
