// Adjusts the people and tiles of a call to what this phone knows and the person wants to see.
import type { CallTile } from '../../calls/callTiles';
import type { CallParticipant } from '../../calls/controller/types';
import { type PeerAvatarSources, peerAvatar } from '../controls/peerAvatar';

/** Whether somebody with this name would be taken for a friend, or for the person themselves. */
const isKnownName = (name: string, { self, friends }: PeerAvatarSources) =>
  [...(self ? [self] : []), ...friends].some(
    ({ displayName }) => displayName.toLowerCase() === name.trim().toLowerCase(),
  );

/**
 * Replaces the names that devices claim in a call by those of their accounts. Where no account is known, a name that is
 * also a friend's gets a mark, so that nobody can pass for them.
 */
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

/** Removes the streams of hidden videos. The person's own video always stays. */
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
