import { type Clock, systemClock } from '../../platform/clock';
import { derived, LiveMap } from '../../state/live';
import { apiOf, patched } from '../../state/store';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { Channel, ChannelRef, Community } from '../../vocabulary/community/communities';
import {
  type CommunityKind,
  isCompanyCommunity,
  parseCommunityKind,
} from '../../vocabulary/community/communityKinds';
import type { Friend } from '../../vocabulary/people/people';
import type { Belated } from '../chats/belatedAlerts';
import { messageFrames } from '../chats/frames';
import type { NotificationHost } from '../chats/threads';
import type { KeptSends } from '../contracts';
import { connectionFrames } from '../line/frames';
import type { Send } from '../line/sentFrames';
import { peopleFrames } from '../people/frames';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { createChannels } from './channels';
import { communityFrames, communityFromFrame } from './frames';
import { InvitePreviews } from './invitePreviews';
import { createCommunityManagement } from './management';
import { NameWaits } from './nameWaits';
import { Rosters } from './rosters';
import type { communitySends } from './sends';

export interface CommunitySyncOptions extends NotificationHost {
  readonly send: Send<typeof communitySends>;
  readonly sends: KeptSends;
  readonly selfId: () => string | null;
  readonly blockedIds: () => ReadonlySet<string>;
  readonly friends?: () => readonly Friend[];
  readonly isLive: () => boolean;
  readonly onChannelMessage?:
    | ((
        message: ChatMessage,
        community: Community,
        authorName: string,
        isMention: boolean,
        belated?: Belated,
      ) => void)
    | undefined;
  readonly onChannelReadElsewhere?:
    | ((communityId: string, channelId: string, upToTs: number) => void)
    | undefined;
  /** `created`: by this device, not joined by an invite. `isPrompt`: it came soon after it was asked for. */
  readonly onCommunityCreated?:
    | ((community: Community, created: boolean, isPrompt: boolean) => void)
    | undefined;
  readonly onCommunityError?: ((error: string) => void) | undefined;
  readonly clock?: Clock;
}

export const KIND_NOT_SUPPORTED =
  "This server doesn't support company communities yet, so this was created as a regular community. A community’s kind cannot be changed — delete it and try again once the server is updated.";

/** A community that was asked for opens by itself if it appears within this time; later, only a notice tells of it. */
const PROMPT_MS = 5000;

/** A request that a new community may answer. */
interface Awaited {
  readonly at: number;
  /** Set where a new one is created. */
  readonly kind?: CommunityKind | undefined;
}

const CREATE = 'community-create';
const ACCEPT = 'community-invite-accept';

/** Everything about the account's communities: who is in them, what they may do, and what is said there. */
export function createCommunitySync(options: CommunitySyncOptions) {
  const { send, clock = systemClock } = options;
  const channels = createChannels({
    ...options,
    clock,
    selfId: options.selfId,
    isBlocked: (id) => options.blockedIds().has(id),
    onAlert(message, channelId, isMention, belated) {
      const community = communities.get(message.communityId ?? '') ?? holderOf(channelId);
      if (!community) return;
      nameWaits.onceNamed(message, community, (author) =>
        options.onChannelMessage?.({ ...message, channelId }, community, author, isMention, belated),
      );
    },
    communityOf: (channelId) => holderOf(channelId)?.id ?? '',
    onEnter: ({ communityId = '' }) => rosters.onEnter(communityId),
    onReadElsewhere: (...read) => options.onChannelReadElsewhere?.(...read),
  });
  const { threads } = channels;
  const { signal } = threads;

  const communities = new LiveMap<string, Community>(signal);
  /** What this member may do, by community id. */
  const permsOf = derived(
    (all: ReadonlyMap<string, Community>) => new Map([...all].map(([id, { myPerms }]) => [id, myPerms])),
  );
  const rosters = new Rosters(signal, clock, send);
  const nameWaits = new NameWaits(clock, rosters, () => options.friends?.() ?? []);
  const previews = new InvitePreviews(signal, clock, send);
  const management = createCommunityManagement(signal, clock, send);
  /** Who is in each voice room; an empty room has no entry. */
  const voice = new LiveMap<string, readonly string[]>(signal);
  /** The voice room that this device is in. */
  let joinedVoice: ChannelRef | null = null;
  /** Whether the server's first list has come. */
  let loaded = false;
  /** Who waits for the next refusal of a frame, by its type and what it was about. */
  const claims = new Map<string, (error: string) => void>();
  const claimKey = (kind = '', ref: string | null = '') => `${kind}|${ref ?? ''}`;
  /** The last requests that a new community may answer, by their type. */
  const awaited = new Map<string, Awaited>();

  const setLoaded = (next: boolean) => {
    if (loaded === next) return;
    loaded = next;
    signal.changed();
  };

  const actions = {
    ...management.actions,
    createCommunity(name: string, kind?: CommunityKind) {
      awaited.set(CREATE, { at: clock.now(), kind });
      send({ type: CREATE, name, ...(kind ? { kind } : {}) });
    },
    acceptCommunityInvite(code: string) {
      awaited.set(ACCEPT, { at: clock.now() });
      send({ type: ACCEPT, code });
    },
    peekInvite: (code: string) => previews.renew(code),
    ensureInvitePreview: (code: string) => previews.ensure(code),
    requestRoster: (communityId: string) => rosters.request(communityId),
    sendVoiceJoin(communityId: string, channelId: string) {
      joinedVoice = { communityId, channelId };
      send({ type: 'voice-join', communityId, channelId });
    },
    sendVoiceLeave(communityId: string, channelId: string) {
      if (joinedVoice?.channelId === channelId) joinedVoice = null;
      send({ type: 'voice-leave', communityId, channelId });
    },
    /** Sends the next refusal of such a frame to `handler` alone. Returns the function that drops the claim. */
    claimError(kind: string, ref: string | null | undefined, handler: (error: string) => void): () => void {
      const key = claimKey(kind, ref);
      claims.set(key, handler);
      return () => {
        if (claims.get(key) === handler) claims.delete(key);
      };
    },
    /** Shows an error as a notice when the screen that it belongs to is closed. After a sign-out, it does nothing. */
    tellError(error: string): void {
      if (loaded) options.onCommunityError?.(error);
    },
  };

  const api = apiOf(signal, actions, threads.lists, management.lists, () => ({
    all: communities.snapshot,
    isLoaded: loaded,
    perms: permsOf(communities.snapshot),
    rosters: rosters.known.snapshot,
    voiceStates: voice.snapshot,
    inviteInfoByCode: previews.known.snapshot,
  }));

  /** The community of a channel: messages on a page, and some frames, don't name it. */
  function holderOf(channelId: string): Community | undefined {
    return [...communities.snapshot.values()].find((c) => c.channels.some(({ id }) => id === channelId));
  }

  function keepChannels(isKept: (channelId: string) => boolean): void {
    voice.keep(isKept);
    management.keepChannels(isKept);
    if (joinedVoice && !isKept(joinedVoice.channelId)) joinedVoice = null;
  }

  /** Forgets channels that others took away, and reports texts that were on their way there. */
  function loseChannels(isKept: (channelId: string) => boolean): void {
    threads.lose(isKept);
    keepChannels(isKept);
  }

  /** Forgets the channels that the community had, except for those that are `left`. */
  function loseChannelsOf(before: Community | undefined, left: readonly Channel[] = []): void {
    const gone = new Set(before?.channels.map(({ id }) => id));
    for (const { id } of left) gone.delete(id);
    if (gone.size > 0) loseChannels((id) => !gone.has(id));
  }

  function keepCommunities(isKept: (communityId: string) => boolean): void {
    rosters.keep(isKept);
    management.keepCommunities(isKept);
  }

  function welcome(community: Community): void {
    const isOwn = community.ownerId === options.selfId();
    const type = (isOwn ? [CREATE, ACCEPT] : [ACCEPT, CREATE]).find((request) => awaited.has(request));
    if (!type) return;
    const { at, kind } = awaited.get(type)!;
    awaited.delete(type);
    if (kind && parseCommunityKind(community.kind) !== kind) options.onCommunityError?.(KIND_NOT_SUPPORTED);
    options.onCommunityCreated?.(community, type === CREATE, clock.now() - at < PROMPT_MS);
  }

  function reviseCommunity(communityId: string, changes: (community: Community) => Partial<Community>): void {
    const community = communities.get(communityId);
    if (community) communities.set(communityId, patched(community, changes(community)));
  }

  const frames = { ...connectionFrames, ...peopleFrames, ...messageFrames, ...communityFrames };
  const handlers: Handlers<typeof frames> = {
    ...channels.handlers,
    ...management.handlers,
    'channel-deleted'(frame) {
      nameWaits.drop(frame.messageId);
      channels.handlers['channel-deleted']?.(frame);
    },

    'auth-ok'({ features }) {
      voice.clear();
      if (joinedVoice) send({ type: 'voice-join', ...joinedVoice });
      threads.onAuthOk(features);
      previews.onConnected();
      management.onConnected();
      const last = threads.lastActive;
      // In a company, people's roles also decide whose requests this member can approve.
      rosters.onConnected((id) => id === last?.communityId || isCompanyCommunity(communities.get(id)?.kind));
    },
    'features-update': ({ features }) => threads.windows.allowJumps(features.jumpToMessage === true),
    presence: (frame) => rosters.onPresence(frame),

    'community-list'(frame) {
      const all = frame.communities.map(communityFromFrame);
      // A community that was asked for just before the connection broke comes with this list.
      const missed = loaded && all.find((c) => !communities.has(c.id));
      const before = communities.snapshot;
      communities.replace(new Map(all.map((c) => [c.id, c])));
      setLoaded(true);
      for (const community of all) channels.expire(community);
      keepCommunities((id) => communities.has(id));
      previews.onLost((id) => before.has(id) && !communities.has(id));
      const ids = new Set(all.flatMap((c) => c.channels.map((channel) => channel.id)));
      loseChannels((id) => ids.has(id));
      channels.recount(all);
      if (missed) welcome(missed);
    },
    'community-upsert'(frame) {
      const community = communityFromFrame(frame.community);
      const before = communities.get(community.id);
      communities.set(community.id, community);
      loseChannelsOf(before, community.channels);
      channels.expire(community);
      if (!before) welcome(community);
    },
    'community-removed'({ communityId }) {
      loseChannelsOf(communities.get(communityId));
      communities.delete(communityId);
      keepCommunities((id) => id !== communityId);
      previews.onLost((id) => id === communityId);
    },
    'community-role-upsert': ({ communityId, role }) =>
      reviseCommunity(communityId, ({ roles }) => {
        const at = roles.findIndex(({ id }) => id === role.id);
        return { roles: at < 0 ? [...roles, role] : roles.with(at, role) };
      }),
    'community-role-removed'({ communityId, roleId }) {
      reviseCommunity(communityId, ({ roles }) => ({ roles: roles.filter((r) => r.id !== roleId) }));
      rosters.onRoleRemoved(communityId, roleId);
    },
    'community-bot-status': ({ communityId, botId, online }) =>
      reviseCommunity(communityId, ({ bots = [] }) => {
        const at = bots.findIndex((bot) => bot.botId === botId && bot.online !== online);
        return at < 0 ? {} : { bots: bots.with(at, { ...bots[at]!, online }) };
      }),

    'community-roster'({ communityId, members }) {
      rosters.onRoster(communityId, members);
      nameWaits.end(communityId);
    },
    'community-member-delta': (frame) => rosters.onDelta(frame.communityId, frame.added, frame.removedIds),

    'voice-state'({ channelId, participantIds }) {
      if (participantIds.length > 0) voice.set(channelId, participantIds);
      else voice.delete(channelId);
    },
    'community-invite-info': (frame) => previews.onPreview(frame),

    'community-error'({ error, for: type, ref = '' }) {
      if (type === ACCEPT) {
        // An invite may be accepted twice when the connection breaks; the refusal of the second time is no news.
        if (communities.has(previews.known.get(ref)?.communityId ?? '')) return;
        // Asks for the invite again, so that its cards stop offering it.
        if (ref) previews.request(ref);
      }
      if (type === undefined) awaited.clear();
      else awaited.delete(type);
      const key = claimKey(type, ref);
      const tell = claims.get(key) ?? options.onCommunityError;
      claims.delete(key);
      tell?.(error);
    },
  };

  const sync = createSynchroniser({
    api,
    frames,
    handlers,
    /** The error claims stay: each belongs to the screen that made it. */
    reset() {
      const none = () => false;
      nameWaits.dropAll();
      threads.reset();
      keepChannels(none);
      keepCommunities(none);
      communities.clear();
      previews.reset();
      management.forgetBots();
      setLoaded(false);
      awaited.clear();
      joinedVoice = null;
    },
    dispose() {
      nameWaits.dropAll();
      threads.dispose();
    },
  });
  return Object.assign(sync, threads.outbox, { threads });
}

export type CommunitySync = ReturnType<typeof createCommunitySync>;
export type CommunityApi = CommunitySync['api'];
