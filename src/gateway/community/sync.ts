import { type Clock, systemClock } from '../../platform/clock';
import { LiveMap, LiveMaps } from '../../state/live';
import { apiOf } from '../../state/store';
import { lockoutAnswerExpired, withoutMemberPreviews } from '../../vocabulary/chat/conversationState';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import { peekRequestBlocks, wasJustRequested } from '../../vocabulary/chat/timing';
import type {
  ChannelRef,
  Community,
  CommunityMember,
  InvitePreview,
} from '../../vocabulary/community/communities';
import {
  type CommunityKind,
  isCompanyCommunity,
  parseCommunityKind,
} from '../../vocabulary/community/communityKinds';
import type { ChannelOverride, MyPerms } from '../../vocabulary/community/permissions';
import type { Friend } from '../../vocabulary/people/people';
import type { Belated } from '../chats/belatedAlerts';
import { messageFrames } from '../chats/frames';
import type { NotificationHost } from '../chats/threads';
import type { Holder, KeptSends } from '../contracts';
import { connectionFrames } from '../line/frames';
import type { Send } from '../line/sentFrames';
import { peopleFrames } from '../people/frames';
import { withPresence } from '../people/presence';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { createCommunityActions } from './actions';
import { createChannels } from './channels';
import { communityFrames } from './frames';
import { createNameWaits } from './nameWaits';
import {
  type AuditPage,
  applyBotStatus,
  applyCommunityAudit,
  type CommunityErrorFrame,
  channelAuthorName,
  channelsGone,
  communityFromFrame,
  type ErrorHandler,
  errorClaimKey,
  previewFromFrame,
  type Roster,
  rosterOf,
  takeErrorClaimant,
  UNKNOWN_AUTHOR,
  withoutMemberRole,
  withRole,
  withRosterDelta,
} from './records';
import type { communitySends } from './sends';

export interface CommunitySyncOptions extends NotificationHost {
  readonly send: Send<typeof communitySends>;
  readonly sends: KeptSends;
  readonly selfIdRef: Holder<string | null>;
  readonly blockedIdsRef: Holder<ReadonlySet<string>>;
  readonly friendsRef?: Holder<readonly Friend[]>;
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

interface Awaited {
  readonly created: boolean;
  readonly kind?: CommunityKind | undefined;
  readonly at: number;
}

/** Records whose content is the server's own; the screens show them as they came. */
type ServerRecord = Readonly<Record<string, unknown>>;

/** Everything about the account's communities: who is in them, what they may do, and what is said there. */
export function createCommunitySync(options: CommunitySyncOptions) {
  const { send, clock = systemClock } = options;

  /** The community of a channel: messages on a page, and some frames, don't name it. */
  const holderOf = (channelId: string): Community | undefined =>
    [...communities.snapshot.values()].find(({ channels }) => channels.some(({ id }) => id === channelId));

  const nameWaits = createNameWaits(clock);
  const channels = createChannels({
    ...options,
    clock,
    selfId: () => options.selfIdRef.current,
    isBlocked: (id) => options.blockedIdsRef.current.has(id),
    onAlert(message, channelId, isMention, belated) {
      const community = communities.get(message.communityId ?? '') ?? holderOf(channelId);
      if (!community) return;
      const { id } = community;
      const nameNow = () =>
        channelAuthorName(message, community, rosters.get(id), options.friendsRef?.current);
      const tell = (author: string) =>
        options.onChannelMessage?.({ ...message, channelId }, community, author, isMention, belated);
      const name = nameNow();
      if (name !== UNKNOWN_AUTHOR || rosters.has(id)) {
        tell(name);
        return;
      }
      actions.requestRoster(id);
      nameWaits.wait(id, message.id, () => tell(nameNow()));
    },
    communityOf: (channelId) => holderOf(channelId)?.id ?? '',
    onEnter({ communityId = '' }) {
      if (staleRosters.has(communityId)) askRoster(communityId);
    },
    onReadElsewhere: (...read) => options.onChannelReadElsewhere?.(...read),
  });
  const { threads } = channels;
  const { signal } = threads;

  const communities = new LiveMap<string, Community>(signal);
  const perms = new LiveMap<string, MyPerms>(signal);
  const rosters = new LiveMaps<string, string, CommunityMember>(signal);
  const overridesAt = new LiveMap<string, number>(signal);
  const overridesAskedAt = new LiveMap<string, number>(signal);
  const invites = new LiveMap<string, readonly ServerRecord[]>(signal);
  const bans = new LiveMap<string, readonly ServerRecord[]>(signal);
  const audit = new LiveMap<string, ReadonlyMap<string, AuditPage>>(signal);
  const ofCommunities = [perms, rosters, overridesAt, overridesAskedAt, invites, bans, audit];
  /** Who is in each voice room; an empty room has no entry. */
  const voice = new LiveMap<string, readonly string[]>(signal);
  const overrides = new LiveMap<string, readonly ChannelOverride[]>(signal);
  const previews = new LiveMap<string, InvitePreview>(signal);
  const bots = new LiveMap<string, ServerRecord>(signal);
  let loaded = false;

  /** Rosters from before a break of the connection; they are asked for again when next needed. */
  const staleRosters = new Set<string>();
  const rosterAsks = new Map<string, number>();
  const overridesAsks = new Map<string, number>();
  const peeks = new Map<string, number>();
  const claims = new Map<string, ErrorHandler>();
  /** Requests that a new community may answer: a create, with the kind it asked for, or an accepted invite. */
  let awaited: readonly Awaited[] = [];
  let joinedVoice: ChannelRef | null = null;

  const setLoaded = (next: boolean) => {
    if (loaded === next) return;
    loaded = next;
    signal.changed();
  };

  const askRoster = (communityId: string) => send({ type: 'community-roster-req', communityId });

  const peek = (code: string) => {
    peeks.set(code, clock.now());
    send({ type: 'community-invite-peek', code });
  };

  const actions = {
    ...createCommunityActions(send),
    createCommunity(name: string, kind?: CommunityKind) {
      awaited = [...awaited, { created: true, kind, at: clock.now() }];
      send({ type: 'community-create', name, ...(kind ? { kind } : {}) });
    },
    acceptCommunityInvite(code: string) {
      awaited = [...awaited, { created: false, at: clock.now() }];
      send({ type: 'community-invite-accept', code });
    },
    peekInvite(code: string) {
      previews.delete(code);
      peek(code);
    },
    ensureInvitePreview(code: string) {
      const now = clock.now();
      const preview = previews.get(code);
      // Only these answers still hold: somebody who was refused for another reason may be let in by now.
      const stands =
        preview?.valid || preview?.reason === 'already-member' || preview?.reason === 'locked-out';
      if (preview && stands && !lockoutAnswerExpired(preview, now)) return;
      if (!peekRequestBlocks(peeks.get(code), now)) peek(code);
    },
    requestRoster(communityId: string) {
      const now = clock.now();
      if (wasJustRequested(rosterAsks.get(communityId), now)) return;
      rosterAsks.set(communityId, now);
      askRoster(communityId);
    },
    requestCommunityOverrides(communityId: string) {
      const now = clock.now();
      if (wasJustRequested(overridesAsks.get(communityId), now)) return;
      overridesAsks.set(communityId, now);
      overridesAskedAt.set(communityId, now);
      send({ type: 'community-overrides-req', communityId });
    },
    peekBot(botId: string) {
      bots.delete(botId);
      send({ type: 'bot-peek-req', botId });
    },
    sendVoiceJoin(communityId: string, channelId: string) {
      joinedVoice = { communityId, channelId };
      send({ type: 'voice-join', communityId, channelId });
    },
    sendVoiceLeave(communityId: string, channelId: string) {
      if (joinedVoice?.channelId === channelId) joinedVoice = null;
      send({ type: 'voice-leave', communityId, channelId });
    },
    /** Sends the next refusal of such a frame to `handler` alone. Returns the function that drops the claim. */
    claimError(kind: string, ref: string | null | undefined, handler: ErrorHandler): () => void {
      const key = errorClaimKey(kind, ref);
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

  const api = apiOf(signal, actions, threads.lists, () => ({
    all: communities.snapshot,
    /** The server's first list has come. */
    isLoaded: loaded,
    perms: perms.snapshot,
    rosters: rosters.snapshot,
    voiceStates: voice.snapshot,
    overrides: overrides.snapshot,
    overridesAt: overridesAt.snapshot,
    overridesAskedAt: overridesAskedAt.snapshot,
    invites: invites.snapshot,
    bans: bans.snapshot,
    inviteInfoByCode: previews.snapshot,
    botInfoById: bots.snapshot,
    audit: audit.snapshot,
  }));

  function keepChannels(isKept: (channelId: string) => boolean): void {
    voice.keep(isKept);
    overrides.keep(isKept);
    if (joinedVoice && !isKept(joinedVoice.channelId)) joinedVoice = null;
  }

  /** Forgets channels that others took away, and reports texts that were on their way there. */
  function loseChannels(isKept: (channelId: string) => boolean): void {
    threads.lose(isKept);
    keepChannels(isKept);
  }

  function dropChannels(gone: ReadonlySet<string>): void {
    if (gone.size > 0) loseChannels((id) => !gone.has(id));
  }

  function keepCommunities(isKept: (communityId: string) => boolean): void {
    for (const map of ofCommunities) map.keep(isKept);
    for (const ids of [staleRosters, rosterAsks, overridesAsks]) {
      for (const id of ids.keys()) if (!isKept(id)) ids.delete(id);
    }
  }

  const forgetInvites = (isLost: (communityId: string) => boolean) =>
    previews.replace(withoutMemberPreviews(previews.snapshot, isLost));

  function welcome(community: Community): void {
    const isOwn = community.ownerId === options.selfIdRef.current;
    const answered = awaited.findLast(({ created }) => created === isOwn) ?? awaited.at(-1);
    if (!answered) return;
    const { created, kind, at } = answered;
    stopAwaiting(created);
    if (created && kind && parseCommunityKind(community.kind) !== kind) {
      options.onCommunityError?.(KIND_NOT_SUPPORTED);
    }
    options.onCommunityCreated?.(community, created, clock.now() - at < PROMPT_MS);
  }

  function stopAwaiting(isCreate: boolean): void {
    awaited = awaited.filter(({ created }) => created !== isCreate);
  }

  /** An invite may be accepted twice when the connection breaks; the refusal of the second time is no news. */
  const isJoined = ({ for: kind, ref = '' }: CommunityErrorFrame): boolean =>
    kind === 'community-invite-accept' && communities.has(previews.get(ref)?.communityId ?? '');

  /** Changes a roster that is loaded; one that isn't stays so. */
  function reviseRoster(communityId: string, change: (roster: Roster) => Roster): void {
    const roster = rosters.get(communityId);
    if (roster) rosters.set(communityId, change(roster));
  }

  function reviseCommunity(communityId: string, changes: (community: Community) => Partial<Community>): void {
    const community = communities.get(communityId);
    if (community) communities.set(communityId, { ...community, ...changes(community) });
  }

  const frames = { ...connectionFrames, ...peopleFrames, ...messageFrames, ...communityFrames };
  const handlers: Handlers<typeof frames> = {
    ...channels.handlers,
    'channel-deleted'(frame) {
      nameWaits.drop(frame.messageId);
      channels.handlers['channel-deleted']?.(frame);
    },

    'auth-ok'({ features }) {
      voice.clear();
      if (joinedVoice) send({ type: 'voice-join', ...joinedVoice });
      threads.onAuthOk(features);
      // The answers to these requests were lost with the connection, and somebody still waits for them.
      for (const code of [...peeks.keys()]) peek(code);
      const rostersToAsk = new Set(rosterAsks.keys());
      overridesAsks.clear();
      const last = channels.lastActive();
      for (const id of rosters.keys()) {
        staleRosters.add(id);
        // In a company, people's roles also decide whose requests this member can approve.
        if (id === last?.communityId || isCompanyCommunity(communities.get(id)?.kind)) rostersToAsk.add(id);
      }
      for (const id of rostersToAsk) askRoster(id);
    },
    'features-update': ({ features }) => threads.windows.allowJumps(features.jumpToMessage === true),
    presence(frame) {
      for (const [id, roster] of rosters.entries()) {
        const member = roster.get(frame.userId);
        if (member) rosters.setIn(id, frame.userId, withPresence(member, frame));
      }
    },

    'community-list'(frame) {
      const all = frame.communities.map(communityFromFrame);
      // A community that was asked for just before the connection broke comes with this list.
      const missed = loaded && all.find((c) => !communities.has(c.id));
      const before = communities.snapshot;
      communities.replace(new Map(all.map((c) => [c.id, c])));
      perms.replace(new Map(all.map((c) => [c.id, c.myPerms])));
      setLoaded(true);
      for (const community of all) channels.expire(community);
      keepCommunities((id) => communities.has(id));
      forgetInvites((id) => before.has(id) && !communities.has(id));
      const ids = new Set(all.flatMap((c) => c.channels.map((channel) => channel.id)));
      loseChannels((id) => ids.has(id));
      channels.recount(all);
      if (missed) welcome(missed);
    },
    'community-upsert'(frame) {
      const community = communityFromFrame(frame.community);
      const before = communities.get(community.id);
      communities.set(community.id, community);
      perms.set(community.id, community.myPerms);
      if (before) dropChannels(channelsGone(before, community));
      channels.expire(community);
      if (!before) welcome(community);
    },
    'community-removed'({ communityId }) {
      dropChannels(new Set(communities.get(communityId)?.channels.map((c) => c.id)));
      communities.delete(communityId);
      keepCommunities((id) => id !== communityId);
      forgetInvites((id) => id === communityId);
    },
    'community-role-upsert': ({ communityId, role }) =>
      reviseCommunity(communityId, ({ roles }) => ({ roles: withRole(roles, role) })),
    'community-role-removed'({ communityId, roleId }) {
      reviseCommunity(communityId, ({ roles }) => ({ roles: roles.filter((r) => r.id !== roleId) }));
      reviseRoster(communityId, (roster) => withoutMemberRole(roster, roleId));
    },
    'community-bot-status'(frame) {
      const held = communities.get(frame.communityId)?.bots;
      const next = applyBotStatus(held, frame.botId, frame.online);
      if (next && next !== held) reviseCommunity(frame.communityId, () => ({ bots: next }));
    },

    'community-roster'({ communityId, members }) {
      rosters.set(communityId, rosterOf(members));
      staleRosters.delete(communityId);
      rosterAsks.delete(communityId);
      nameWaits.end(communityId);
    },
    'community-member-delta'({ communityId, added, removedIds }) {
      reviseRoster(communityId, (roster) => withRosterDelta(roster, added, removedIds));
    },

    'voice-state'({ channelId, participantIds }) {
      if (participantIds.length > 0) voice.set(channelId, participantIds);
      else voice.delete(channelId);
    },
    'channel-overrides': (frame) => overrides.set(frame.channelId, frame.overrides),
    'community-overrides'(frame) {
      for (const channel of frame.channels) overrides.set(channel.channelId, channel.overrides);
      overridesAt.set(frame.communityId, clock.now());
      overridesAsks.delete(frame.communityId);
    },
    'bot-peek': ({ botId, bot }) => bots.set(botId, bot),
    'community-invites': (frame) => invites.set(frame.communityId, frame.invites),
    'community-bans': (frame) => bans.set(frame.communityId, frame.bans),
    'community-invite-info'(frame) {
      previews.set(frame.code, previewFromFrame(frame));
      peeks.delete(frame.code);
    },
    'community-audit': (frame) => audit.replace(applyCommunityAudit(audit.snapshot, frame)),

    'community-error'(frame) {
      if (isJoined(frame)) return;
      const about = frame.for ?? 'all';
      if (about === 'community-create' || about === 'all') stopAwaiting(true);
      if (about === 'community-invite-accept' || about === 'all') stopAwaiting(false);
      // Asks for the invite again, so that its cards stop offering it.
      if (frame.for === 'community-invite-accept' && frame.ref) peek(frame.ref);
      const claimant = takeErrorClaimant(claims, frame);
      if (claimant) claimant(frame.error);
      else options.onCommunityError?.(frame.error);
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
      previews.clear();
      bots.clear();
      setLoaded(false);
      peeks.clear();
      awaited = [];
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
