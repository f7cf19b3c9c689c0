// The people and pictures of a call as this phone shows them.
import type { CallTile } from '../../calls/callTiles';
import type { CallParticipant } from '../../calls/controller/types';
import { type PeerAvatarSources, peerAvatar } from '../controls/peerAvatar';

/** Whether somebody who is called so would be taken for a friend, or for the person themselves. */
const isKnownName = (name: string, { self, friends }: PeerAvatarSources) =>
  [...(self ? [self] : []), ...friends].some(
    ({ displayName }) => displayName.toLowerCase() === name.trim().toLowerCase(),
  );

/** An account's own name wins over what its device says in the room, which nobody may use to pass for a friend. */
export const withAccountNames = (
  participants: Iterable<CallParticipant>,
  sources: PeerAvatarSources,
): readonly CallParticipant[] =>
  Array.from(participants, (person) => {
    const { name: known } = peerAvatar(person.userId, person.id, sources);
    const claimed = isKnownName(person.name, sources) ? `Someone named ${person.name.trim()}` : person.name;
    const name = known ?? claimed;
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
