import { useEffect, useState } from 'react';
import { useWindowDimensions, View } from 'react-native';
import { buildCallTiles, type CallTile } from '../../calls/callTiles';
import type { AudioSession, MobileCall } from '../../calls/controller/types';
import { systemClock } from '../../platform/clock';
import { useStore } from '../../state/hooks/useStore';
import { IconButton } from '../controls/IconButton';
import type { PeerAvatarSources } from '../controls/peerAvatar';
import { createStyles } from '../createStyles';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, iconSize, space, typeScale } from '../theme';
import { CallControls } from './CallControls';
import { CallRoster } from './CallRoster';
import { CallStage } from './CallStage';
import { absenceLine, statusLine } from './callTexts';
import type { CallView } from './callView';
import { FullTileBar } from './FullTileBar';
import { applyHiddenVideo, withAccountNames } from './shownTiles';
import { TileActionsSheet } from './TileActionsSheet';

interface InCallScreenProps {
  readonly call: MobileCall;
  readonly audio: AudioSession;
  readonly title: string | null;
  readonly avatars: PeerAvatarSources;
  readonly view: CallView;
  /** Absent while there is no app beneath to go back to. */
  readonly onMinimise?: () => void;
}

export function InCallScreen({ call, audio, title, avatars, view, onMinimise }: InCallScreenProps) {
  const { width, height } = useWindowDimensions();
  const landscape = width > height;
  const { top, right, bottom, left } = useSafeInsets();
  const { fullId, chromeHidden, hiddenIds, hadPeople } = useStore(view);
  const people = withAccountNames(call.participants.values(), avatars);
  const tiles = applyHiddenVideo(buildCallTiles(people, ownTile(call, avatars)), hiddenIds);
  const hasPictures = tiles.some(({ stream, videoHidden }) => stream !== null || videoHidden);
  const fullTile = tiles.find(({ id, stream }) => id === fullId && stream !== null);

  const hasPeople = people.length > 0;
  useEffect(() => {
    if (hasPeople) view.notePeople();
  }, [hasPeople, view]);

  // The full-screen video has ended or was hidden.
  const isGone = fullId !== null && !fullTile;
  useEffect(() => {
    if (isGone) view.leaveFull();
  }, [isGone, view]);

  // `CallRoster` says why the friend is absent. While the own video replaces it, the header does.
  const absence = call.withFriend && !hasPeople ? absenceLine(call, call.withFriend.displayName) : null;

  const controls = <CallControls call={call} audio={audio} vertical={landscape} />;
  return (
    <View
      style={[styles.screen, !fullTile && { paddingRight: right, paddingBottom: bottom, paddingLeft: left }]}
    >
      {!fullTile && (
        <View style={[styles.header, landscape && styles.headerInLine, { paddingTop: top + space.md }]}>
          {onMinimise && (
            <View style={[styles.minimise, { top: top + space.sm }]}>
              <IconButton
                name="chevronDown"
                variant="plain"
                glyphSize={iconSize.lg}
                accessibilityLabel="Back to the app, the call goes on"
                onPress={onMinimise}
              />
            </View>
          )}
          <Text role="heading" numberOfLines={1} style={styles.title}>
            {title ?? 'Call'}
          </Text>
          <CallStatusLine call={call} title={title} absence={hasPictures ? absence : null} />
        </View>
      )}
      <View style={[styles.body, landscape && !fullTile && styles.bodyInLine]}>
        {hasPictures ? (
          <CallStage
            tiles={tiles}
            fullTile={fullTile}
            view={view}
            avatars={avatars}
            onFlipCamera={call.flipCamera}
          />
        ) : (
          <CallRoster call={call} title={title} people={people} hadPeople={hadPeople} avatars={avatars} />
        )}
        {!fullTile && controls}
      </View>
      {fullTile && <FullTileBar tile={fullTile} chromeHidden={chromeHidden} onLeave={view.leaveFull} />}
      {fullTile && !chromeHidden && <CallControls call={call} audio={audio} floatsAt={bottom + space.lg} />}
      <OpenTileSheet tiles={tiles} view={view} />
    </View>
  );
}

const ownTile = (
  { cameraStream, cameraTrackId, micOn, cameraFacing }: MobileCall,
  { self }: PeerAvatarSources,
) => ({
  name: 'You',
  stream: cameraStream,
  trackId: cameraTrackId,
  micOff: !micOn,
  mirror: cameraFacing === 'user',
  ...(self ? { userId: self.id } : {}),
});

interface CallStatusLineProps extends Pick<InCallScreenProps, 'call' | 'title'> {
  readonly absence: string | null;
}

function CallStatusLine({ call, title, absence }: CallStatusLineProps) {
  const [now, setNow] = useState(systemClock.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(systemClock.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <Text style={styles.status}>
      {(call.connStatus === 'connected' && absence) || statusLine(call, title, now)}
    </Text>
  );
}

function OpenTileSheet({ tiles, view }: { readonly tiles: readonly CallTile[]; readonly view: CallView }) {
  const sheetId = useStore(view, (now) => now.sheetId);
  const tile = tiles.find(
    ({ id, stream, videoHidden }) => id === sheetId && (stream !== null || videoHidden),
  );
  const isStale = sheetId !== null && !tile;
  useEffect(() => {
    if (isStale) view.setSheet(null);
  }, [isStale, view]);
  return (
    tile && (
      <TileActionsSheet
        name={tile.name}
        videoHidden={tile.videoHidden === true}
        onToggleHideVideo={() => view.toggleHidden(tile.lastingId)}
        onClose={() => view.setSheet(null)}
      />
    )
  );
}

const styles = createStyles({
  screen: { flex: 1, backgroundColor: colors.bg },
  header: { alignItems: 'center', gap: 2, paddingHorizontal: 56, paddingBottom: space.md },
  headerInLine: { flexDirection: 'row', justifyContent: 'center', gap: space.md, paddingBottom: space.sm },
  minimise: { position: 'absolute', left: space.sm },
  title: { flexShrink: 1, color: colors.text, fontSize: 20, fontWeight: '700' },
  status: { color: colors.textDim, fontSize: typeScale.bodyLg, fontVariant: ['tabular-nums'] },
  body: { flex: 1, minHeight: 0 },
  bodyInLine: { flexDirection: 'row', paddingBottom: space.sm },
});
