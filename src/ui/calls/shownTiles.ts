// The people and pictures of a call as this phone shows them.
import type { CallTile } from '../../calls/callTiles';
import type { CallParticipant } from '../../calls/controller/types';
import { type PeerAvatarSources, peerAvatar } from '../controls/peerAvatar';

/** An account's own name wins over what its device says in the room. */
export const withAccountNames = (
  participants: Iterable<CallParticipant>,
  sources: PeerAvatarSources,
): readonly CallParticipant[] =>
  Array.from(participants, (person) => {
    const { name } = peerAvatar(person.userId, person.id, sources);
    return name && name !== person.name ? { ...person, name } : person;
  });

/** Takes the pictures away that the person doesn't want to see. The own one always stays. */
export const applyHiddenVideo = (
  tiles: readonly CallTile[],
  hiddenIds: ReadonlySet<string>,
): readonly CallTile[] =>
  hiddenIds.size === 0
    ? tiles
    : tiles.map((tile) =>
        tile.isSelf || !tile.stream || !hiddenIds.has(tile.lastingId)
          ? tile
          : { ...tile, stream: null, trackId: null, videoHidden: true },
      );
