import { AI_CAP, type AiActivityKind, aiReachStatusText } from '../../src/vocabulary/aiTexts';
import type { Hub } from '../hub';
import { type Account, handleOf } from '../people/accounts';
import { setPresence } from '../people/presence';
import { aiOf, holderOf, reachOf, record } from './aiRecords';

interface Deed {
  readonly label: string;
  readonly needs: number;
  readonly kind: AiActivityKind;
  /** Returns the lines that the tool gets to read. */
  run(owner: Account, tokenName: string, hub: Hub): readonly string[];
}

const friendsOf = (owner: Account, { world }: Hub): readonly Account[] =>
  [...owner.friends].flatMap((id) => world.accounts.get(id) ?? []);

const showsPresence = (friend: Account, owner: Account): boolean => {
  const given = aiOf(friend).permissions.get(owner.id);
  return given?.state === 'allowed' && given.seePresence !== false;
};

/** What an AI tool can do besides writing, by name. */
export const AI_DEEDS: ReadonlyMap<string, Deed> = new Map([
  [
    'friends',
    {
      label: 'Look at the friend list',
      needs: AI_CAP.SEE_FRIENDS,
      kind: 'saw-friends',
      run: (owner, _tokenName, hub) =>
        friendsOf(owner, hub).map((f) => `${handleOf(f)}: ${aiReachStatusText(reachOf(owner, f))}`),
    },
  ],
  [
    'presence',
    {
      label: 'Look who’s online',
      needs: AI_CAP.SEE_PRESENCE,
      kind: 'saw-presence',
      run: (owner, _tokenName, hub) =>
        friendsOf(owner, hub)
          .filter((friend) => showsPresence(friend, owner))
          .map((friend) => `${handleOf(friend)}: ${friend.status}`),
    },
  ],
  [
    'busy',
    {
      label: 'Set the status to busy',
      needs: AI_CAP.SET_STATUS,
      kind: 'status-set',
      run(owner, tokenName, hub) {
        setPresence(owner, 'busy', hub);
        hub.push([owner.id], { type: 'ai-status', presence: 'busy', tokenName });
        return [];
      },
    },
  ],
]);

/** Undefined when the token doesn't allow it. */
export function actAsAi(secret: string, name: string, hub: Hub): readonly string[] | undefined {
  const holder = holderOf(secret, hub.world);
  const deed = AI_DEEDS.get(name);
  if (!holder || !deed || !(holder.token.caps & deed.needs)) return undefined;
  const read = deed.run(holder.owner, holder.token.name, hub);
  record(holder.owner, holder.token, deed.kind, '', hub);
  return read;
}
