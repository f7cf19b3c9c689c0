// The people and pictures of a call as this phone shows them.
import type { CallTile } from '../../calls/callTiles';
import type { CallParticipant } from '../../calls/controller/types';
import { type PeerAvatarSources, peerAvatar } from '../controls/peerAvatar';

/** The names are those of the accounts. What a device calls itself in the room may be anybody's name, and says so. */
export const withAccountNames = (
  participants: Iterable<CallParticipant>,
  sources: PeerAvatarSources,
): readonly CallParticipant[] =>
  Array.from(participants, (person) => {
    const { name = `Someone named ${person.name}` } = peerAvatar(person.userId, person.id, sources);
    return name === person.name ? person : { ...person, name };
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
