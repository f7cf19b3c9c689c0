import { type Clock, systemClock } from '../../platform/clock';
import { apiOf, createStore, patch } from '../../state/store';
import { pruneWhere, withKey } from '../../vocabulary/maps';
import type {
  CustomStatus,
  Friend,
  PresenceStatus,
  RequestEntry,
  UserProfile,
} from '../../vocabulary/people/people';
import type { Frame } from '../contracts';
import { connectionFrames } from '../line/frames';
import type { Send, SentBy } from '../line/sentFrames';
import type { PendingChanges } from '../pendingChanges';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { peopleFrames } from './frames';
import { type PresenceFrame, withPresence } from './presence';
import type { friendSends } from './sends';

/** Besides a person's presence, a device reports that its app is in the background. */
export type DevicePresence = PresenceStatus | 'background';

/** The presence that this device reports for the person. */
interface OwnPresence {
  readonly status: DevicePresence;
  readonly busyUntil?: number | undefined;
  /** A file transfer keeps the app alive out of sight. */
  readonly transfers?: boolean | undefined;
}

export interface FriendSyncOptions {
  readonly send: Send<typeof friendSends>;
  readonly pendingChanges: PendingChanges;
  readonly onFriendRequest?: ((from: RequestEntry) => void) | undefined;
  readonly onFriendOnline?: ((friend: Friend) => void) | undefined;
  readonly onFriendAccepted?: ((friend: Friend) => void) | undefined;
  /** Called with a text for the person when their answer has had no effect. */
  readonly onTooLate?: ((text: string) => void) | undefined;
  readonly clock?: Pick<Clock, 'now'>;
}

interface FriendState {
  readonly friends: readonly Friend[];
  readonly incoming: readonly RequestEntry[];
  readonly outgoing: readonly RequestEntry[];
  readonly blocked: readonly RequestEntry[];
  /** The ids in `blocked`: the very same set until it changes. */
  readonly blockedIds: ReadonlySet<string>;
  /** The profiles looked at, by user id. */
  readonly profiles: ReadonlyMap<string, UserProfile>;
  /** Why the last friend or profile action was refused. */
  readonly friendError: string | null;
}

/** Always current: the synchronisers that handle a frame after this one already see what it changed. */
interface FriendViews {
  readonly friends: () => readonly Friend[];
  readonly blockedIds: () => ReadonlySet<string>;
}

const ONLINE: OwnPresence = { status: 'online' };
/** Refusals that say that things are already as the person wanted them. */
const MOOT: ReadonlySet<string> = new Set(['already-friends', 'request-pending', 'no-request']);
/** Shown when the person has accepted a request that no longer exists. */
export const REQUEST_GONE =
  'That friend request no longer exists. To become friends, one of you sends a new one.';
const NOBODY: readonly never[] = [];

const idsOf = (people: readonly RequestEntry[]): ReadonlySet<string> => new Set(people.map((p) => p.userId));

function idsAmong(people: readonly RequestEntry[], before: ReadonlySet<string>): ReadonlySet<string> {
  const ids = idsOf(people);
  return ids.size === before.size && people.every((p) => before.has(p.userId)) ? before : ids;
}

/** The person as the frame says, and whether they are on their phone. */
function asSeen<P extends Friend | UserProfile>(person: P, frame: PresenceFrame): P {
  const seen = withPresence(person, frame);
  return seen.mobile === frame.mobile ? seen : { ...seen, mobile: frame.mobile };
}

/** The presence as it stands now: a Busy state that has ended is over. */
function presenceAt({ status, busyUntil, transfers }: OwnPresence, now: number): OwnPresence {
  if (status === 'background' && transfers) return { status, transfers };
  if (status !== 'busy' || busyUntil === undefined || !(busyUntil > 0)) return { status };
  if (busyUntil <= now) return ONLINE;
  return Number.isFinite(busyUntil) ? { status, busyUntil } : { status };
}

export const presenceFrame = (
  status: DevicePresence,
  busyUntil?: number,
  now = systemClock.now(),
  transfers = false,
): Frame => ({ type: 'set-presence', ...presenceAt({ status, busyUntil, transfers }, now) });

/** Friends with their presence, requests both ways, who is blocked, and what this device says of itself. */
export function createFriendSync(options: FriendSyncOptions) {
  const { send, pendingChanges, clock = systemClock } = options;
  const store = createStore<FriendState>({
    friends: NOBODY,
    incoming: NOBODY,
    outgoing: NOBODY,
    blocked: NOBODY,
    blockedIds: new Set(),
    profiles: new Map(),
    friendError: null,
  });
  const state = store.get;
  let askedIds: ReadonlySet<string> = new Set();
  /** Each friend's index in `friends`, which would have to be searched at each presence frame. */
  let places: ReadonlyMap<string, number> = new Map();
  let lastStatus = new Map<string, PresenceStatus>();
  /** False until the person does something on this connection: errors before that are about repeated frames. */
  let hasAsked = false;
  /** The presence that the app has set. It belongs to the device, and so outlasts the account. */
  let ofDevice = ONLINE;
  /** The presence that an AI tool of this account has set since then. */
  let ofAccount: OwnPresence | null = null;

  /** Sends an action of the person, and clears the error of the one before. */
  const act = (frame: SentBy<typeof friendSends>): boolean => {
    patch(store, { friendError: null });
    hasAsked = true;
    return send(frame);
  };

  /** Requests that the person has accepted, as long as the server isn't known to have the answer. */
  const accepted = () => pendingChanges.of('friend-respond').filter(({ accept }) => accept);

  /** Whether the person has removed them, or taken back their own request, and the server may not know yet. */
  const isRemoved = (id: string) => pendingChanges.of('friend-remove').some(({ userId }) => userId === id);

  /** Whether an accepted request is gone: taken back, or declined by an earlier answer that arrived unnoticed. */
  function hasAcceptedInVain(): boolean {
    const { friends, incoming } = state();
    const known = idsOf([...friends, ...incoming]);
    return accepted().some(({ userId }) => !known.has(userId));
  }

  const actions = {
    addFriend: (username: string) => act({ type: 'friend-request', username }),
    respondFriend(userId: string, accept: boolean) {
      // The two may be friends by now, as an earlier accept may have arrived unnoticed. A removal that still waits is
      // replaced by this answer, so it has to follow again.
      const mayBeFriends = isRemoved(userId) || accepted().some((of) => of.userId === userId);
      act({ type: 'friend-respond', userId, accept });
      if (mayBeFriends && !accept) act({ type: 'friend-remove', userId });
    },
    removeFriend: (userId: string) => act({ type: 'friend-remove', userId }),
    /**
     * False when it can't be sent now. It never waits for the connection: a name change blocks the next one for a
     * while, so a late one would make the person's newer choice fail.
     */
    updateProfile: (displayName: string, discriminator?: string): boolean =>
      act({ type: 'profile-update', displayName, ...(discriminator ? { discriminator } : {}) }),
    setBio: (bio: string) => void send({ type: 'set-bio', bio }),
    setShareLastSeen: (enabled: boolean) => void send({ type: 'set-share-last-seen', enabled }),
    setAiAllowAll: (on: boolean) => void send({ type: 'set-ai-allow-all', on }),
    setSchedulingZone: (zone: string) => void send({ type: 'set-scheduling-zone', zone }),
    requestProfile: (userId: string, communityId?: string) =>
      void send({ type: 'profile-request', userId, ...(communityId ? { communityId } : {}) }),
    blockUser: (userId: string) => act({ type: 'block-user', userId }),
    unblockUser: (userId: string) => act({ type: 'unblock-user', userId }),
    reportUser: (userId: string, reason: string) => void send({ type: 'report-user', userId, reason }),
    setPresence(status: DevicePresence, busyUntil?: number, transfers = false) {
      ofDevice = presenceAt({ status, busyUntil, transfers }, clock.now());
      ofAccount = null;
      send({ type: 'set-presence', ...ofDevice });
    },
    clearFriendError: () => patch(store, { friendError: null }),
    setAvatarAccent: (accent: string) => void send({ type: 'set-avatar-accent', accent }),
    setCustomStatus: (status: CustomStatus | null) =>
      void send({ type: 'set-custom-status', status: status && { ...status } }),
  };

  const frames = { ...connectionFrames, ...peopleFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      hasAsked = false;
      const own = ofAccount ?? ofDevice;
      if (own.status === 'online') return;
      const now = presenceAt(own, clock.now());
      if (ofAccount) ofAccount = now;
      else ofDevice = now;
      send({ type: 'set-presence', ...now });
    },
    'ai-status'({ presence }) {
      ofAccount = { status: presence };
    },
    'friend-list'({ friends, incoming, outgoing, blocked }) {
      const befriended = friends.filter((f) => askedIds.has(f.userId) && !isRemoved(f.userId));
      askedIds = idsOf(outgoing);
      const blockedIds = idsAmong(blocked, state().blockedIds);
      const before = places;
      places = new Map(friends.map((f, at) => [f.userId, at]));
      // The server reports the presence of former friends no longer, so their profiles would be out of date.
      const parted = [...state().profiles.keys()].filter((id) => before.has(id) && !places.has(id));
      const profiles = pruneWhere(state().profiles, (_, id) => parted.includes(id));
      lastStatus = new Map(friends.map((f) => [f.userId, f.status]));
      patch(store, { friends, incoming, outgoing, blocked, blockedIds, profiles, friendError: null });
      // The person may still see these profiles through a common group or community.
      for (const userId of parted) send({ type: 'profile-request', userId });
      for (const friend of befriended) options.onFriendAccepted?.(friend);
    },
    'profile-data'({ profile }) {
      patch(store, { profiles: withKey(state().profiles, profile.userId, profile) });
    },
    presence(frame) {
      const { userId, status, mobile } = frame;
      const cameOnline = lastStatus.get(userId) === 'offline' && status === 'online';
      lastStatus.set(userId, status);
      const { profiles } = state();
      const profile = profiles.get(userId);
      if (profile) patch(store, { profiles: withKey(profiles, userId, asSeen(profile, frame)) });
      const at = places.get(userId);
      const friend = at === undefined ? undefined : state().friends[at];
      if (at === undefined || !friend) return;
      const next = asSeen(friend, frame);
      if (next !== friend) patch(store, { friends: state().friends.with(at, next) });
      if (cameOnline && !mobile) options.onFriendOnline?.(next);
    },
    'friend-request-in': ({ from }) => options.onFriendRequest?.(from),
    'friend-error'({ error }) {
      if (hasAsked || !MOOT.has(error)) patch(store, { friendError: error });
      if (error === 'no-request' && hasAcceptedInVain()) options.onTooLate?.(REQUEST_GONE);
    },
  };

  const api = apiOf(store, actions, store.get);

  const views: FriendViews = {
    friends: () => state().friends,
    blockedIds: () => state().blockedIds,
  };
  const sync = createSynchroniser({
    api,
    frames,
    handlers,
    reset() {
      store.reset();
      askedIds = new Set();
      places = new Map();
      lastStatus = new Map();
      ofAccount = null;
    },
  });
  return Object.assign(sync, views);
}

export type FriendSync = ReturnType<typeof createFriendSync>;
