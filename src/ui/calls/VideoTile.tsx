import { View } from 'react-native';
import type { CallTile } from '../../calls/callTiles';
import { Avatar } from '../controls/Avatar';
import type { PeerAvatar } from '../controls/peerAvatar';
import { createStyles } from '../createStyles';
import { LiveView } from '../device/LiveView';
import { Icon } from '../Icon';
import { Text } from '../Text';
import { colors, radius, space, typeScale } from '../theme';
import { ConnectionNote, MicOffMark } from './PersonMarks';

interface VideoTileProps {
  readonly tile: CallTile;
  readonly avatar: PeerAvatar;
  /** False while nobody can see the tile; its video is not drawn then. */
  readonly render: boolean;
  readonly large: boolean;
  /** The tile fills the screen. */
  readonly full: boolean;
  readonly showExpand: boolean;
  readonly onFrameSize: (width: number, height: number) => void;
}

/** A person's video or shared screen, or their avatar while there is none. */
export function VideoTile({ tile, avatar, render, large, full, showExpand, onFrameSize }: VideoTileProps) {
  const { id, name, stream, trackId, mirror = false } = tile;
  const isDrawn = render && stream !== null;
  return (
    <View
      testID={`tile-${id}-${isDrawn ? 'video' : 'avatar'}`}
      style={[styles.tile, full ? styles.full : styles.rounded]}
    >
      {isDrawn ? (
        <LiveView key={trackId} whole stream={stream} mirrored={mirror} onFrameSize={onFrameSize} />
      ) : (
        <Avatar
          size={large ? 72 : 44}
          name={name}
          userId={avatar.seed}
          accent={avatar.accent}
          avatarUrl={avatar.avatarUrl}
        />
      )}
      {showExpand && isDrawn && (
        <View style={styles.expand}>
          <Icon name="expand" size={14} color={colors.onAccent} />
        </View>
      )}
      {!full && <TileLabel tile={tile} />}
    </View>
  );
}

const TileLabel = ({ tile: { name, videoHidden, micOff, connState } }: { readonly tile: CallTile }) => (
  <View style={styles.labelPlace}>
    <View style={styles.label}>
      <View style={styles.nameLine}>
        <Text numberOfLines={1} style={styles.name}>
          {name}
        </Text>
        {micOff && <MicOffMark />}
      </View>
      {videoHidden && <Text style={styles.hidden}>video hidden</Text>}
      <ConnectionNote state={connState} />
    </View>
  </View>
);

const styles = createStyles({
  tile: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    overflow: 'hidden',
    backgroundColor: colors.bgElevated,
  },
  rounded: { borderRadius: radius.md },
  full: { backgroundColor: '#000000' },
  expand: {
    position: 'absolute',
    top: 6,
    left: 6,
    width: 26,
    height: 26,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 13,
    backgroundColor: colors.mediaPlate,
  },
  labelPlace: { position: 'absolute', left: 6, right: 6, bottom: 6, alignItems: 'flex-start' },
  label: {
    // In a narrow tile the marks go below the name.
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    columnGap: space.xs,
    maxWidth: '100%',
    paddingHorizontal: space.sm,
    paddingVertical: 3,
    borderRadius: radius.sm,
    backgroundColor: colors.mediaPlate,
  },
  nameLine: { maxWidth: '100%', flexDirection: 'row', alignItems: 'center', gap: space.xs },
  name: { flexShrink: 1, color: colors.onAccent, fontSize: typeScale.meta, fontWeight: '600' },
  hidden: { flexShrink: 0, color: colors.textDim, fontSize: typeScale.meta },
});
