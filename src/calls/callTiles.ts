// The tiles of a call's screen: one for each camera, and one for each screen that is shared beside it.
import type { MediaTracks } from '../platform/capture/mediaStreams';
import type { CallParticipant } from './controller/types';
import { supportsTwoVideo } from './mesh/protocol';
import { screenTileId, screenTileName } from './mesh/screenNames';
import type { ConnectionState } from './mesh/types';

const SELF_TILE_ID = 'self';

export interface CallTile {
  readonly id: string;
  /** Stays the same when the person reconnects, which gives them a new `id`. */
  readonly lastingId: string;
  readonly peerId: string;
  readonly name: string;
  /** Gives the avatar its colour when no account is known. */
  readonly avatarId: string;
  readonly userId?: string;
  readonly kind: 'camera' | 'screen';
  /** Null when the avatar is shown instead. */
  readonly stream: MediaTracks | null;
  readonly trackId: string | null;
  readonly micOff: boolean;
  readonly connState: ConnectionState;
  readonly isSelf?: boolean;
  readonly mirror?: boolean;
  /** This phone hides the picture. */
  readonly videoHidden?: boolean;
}

export interface CallSelfTile extends Pick<CallTile, 'name' | 'stream' | 'trackId' | 'micOff' | 'userId'> {
  readonly mirror: boolean;
}

export const hasLiveVideo = (stream: MediaTracks | null): boolean =>
  stream?.getVideoTracks().some(({ readyState }) => readyState === 'live') ?? false;

export const firstVideoTrackId = (stream: MediaTracks | null): string | null =>
  stream?.getVideoTracks()[0]?.id ?? null;

function tilesOf(person: CallParticipant): CallTile[] {
  const { id, clientId = id, name, userId, stream, screenStream, micOff, connState } = person;
  const shares = person.sharing !== null;
  const sharesApart = shares && screenStream !== null && person.hasScreenVideo;
  // An older client sends its screen in the place of its camera.
  const sharesAsCamera = shares && !sharesApart && !supportsTwoVideo(person.protocol);
  const shown = person.hasVideo && (sharesAsCamera || !person.videoOff);
  const both = { peerId: id, avatarId: id, ...(userId ? { userId } : {}), connState };
  const camera: CallTile = {
    ...both,
    id,
    lastingId: clientId,
    name,
    kind: 'camera',
    stream: shown ? stream : null,
    trackId: shown ? person.videoTrackId : null,
    micOff,
  };
  if (!sharesApart) return [camera];
  const screen: CallTile = {
    ...both,
    id: screenTileId(id),
    lastingId: screenTileId(clientId),
    name: screenTileName(name),
    kind: 'screen',
    stream: screenStream,
    trackId: person.screenTrackId,
    micOff: false,
  };
  return [camera, screen];
}

/** One's own camera first, then a tile for each person and one for each screen that is shared beside a camera. */
export function buildCallTiles(participants: Iterable<CallParticipant>, self?: CallSelfTile): CallTile[] {
  const own: CallTile[] = self?.stream
    ? [
        {
          ...self,
          id: SELF_TILE_ID,
          lastingId: SELF_TILE_ID,
          peerId: SELF_TILE_ID,
          avatarId: SELF_TILE_ID,
          kind: 'camera',
          connState: 'connected',
          isSelf: true,
        },
      ]
    : [];
  return [...own, ...Array.from(participants).flatMap(tilesOf)];
}
