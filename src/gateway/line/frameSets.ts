// What becomes of frames that can't be written at once. Most wait in the outbox; each area names those of its
// own that don't.

/** Written whenever the socket is open. */
export const PRE_AUTH_TYPES: ReadonlySet<string> = new Set(['hello', 'ping']);

interface TeardownRule {
  readonly leave: string;
  readonly key: string;
}

export interface FrameSets {
  /** Never queued: what cannot be written now is dropped. Written from the hello on, unless claim-bound. */
  readonly ephemeral: ReadonlySet<string>;
  /** Those of them that the server takes only from an authenticated connection. */
  readonly claimBound: ReadonlySet<string>;
  /** Requests that are worth asking once, however often they were queued. */
  readonly dedupeOnFlush: ReadonlySet<string>;
  /** By join frame: the leave frame of the same target that it makes pointless. */
  readonly callTeardown: ReadonlyMap<string, TeardownRule>;
  /** Those that keep others out. They stay as long as texts do when the outbox has to make room. */
  readonly protective: ReadonlySet<string>;
  /**
   * Kept however long it takes, like texts, until somebody settles them. The field holds what they are known by
   * in `KeptSends`.
   */
  readonly mustArrive: ReadonlyMap<string, string>;
  /** Written again when the line broke before the server was known to have them: twice does no harm. */
  readonly repeatable: ReadonlySet<string>;
}

/** The sets that the frames of one area stand in. */
export interface SentFrames {
  readonly ephemeral?: readonly string[];
  readonly claimBound?: readonly string[];
  readonly dedupeOnFlush?: readonly string[];
  readonly callTeardown?: Readonly<Record<string, TeardownRule>>;
  readonly protective?: readonly string[];
  readonly mustArrive?: Readonly<Record<string, string>>;
  readonly repeatable?: readonly string[];
}

export const joinFrameSets = (areas: readonly SentFrames[]): FrameSets => ({
  ephemeral: new Set(areas.flatMap((area) => area.ephemeral ?? [])),
  claimBound: new Set(areas.flatMap((area) => area.claimBound ?? [])),
  dedupeOnFlush: new Set(areas.flatMap((area) => area.dedupeOnFlush ?? [])),
  callTeardown: new Map(areas.flatMap((area) => Object.entries(area.callTeardown ?? {}))),
  protective: new Set(areas.flatMap((area) => area.protective ?? [])),
  mustArrive: new Map(areas.flatMap((area) => Object.entries(area.mustArrive ?? {}))),
  repeatable: new Set(areas.flatMap((area) => area.repeatable ?? [])),
});

const PROTECTIVE = [
  'block-user',
  'set-read-receipts',
  'set-share-last-seen',
  'set-ai-allow-all',
  'ai-permission-set',
  'ai-permission-presence',
];

/** Those of the connection and of the chats. */
export const gatewaySends: SentFrames = {
  ephemeral: [
    'message-full-req',
    'bot-message-full-req',
    'ping',
    'hello',
    'set-presence',
    'dm-typing',
    'group-typing',
    'channel-typing',
    'group-call-join',
    'voice-join',
    'sessions-req',
    'session-revoke',
    'session-revoke-others',
    'session-token-ack',
    'profile-update',
    'bot-list-req',
    'ai-token-list-req',
    'ai-permission-list-req',
    'ai-token-create',
    'ai-activity-req',
    'ai-token-update',
    'set-ai-see-presence',
    'group-ai-set',
    'channel-ai-set',
    'ai-reach-req',
    'ai-permission-ask',
    'community-event-join',
    'community-events-req',
    'my-events-req',
    'command-invoke',
    'command-recents-req',
    'turn-request',
    'message-search-req',
  ],
  dedupeOnFlush: [
    'profile-request',
    'dm-history-req',
    'dm-pins-req',
    'group-history-req',
    'group-pins-req',
    'community-roster-req',
    'channel-history-req',
    'channel-pins-req',
    'channel-overrides-req',
    'community-overrides-req',
    'community-invite-list',
    'community-invite-peek',
    'community-audit-req',
    'community-bans-req',
    'bot-peek-req',
    'bot-history-req',
    'bot-members-req',
  ],
  // Settings written before the first list has come would carry limits that may have changed meanwhile.
  claimBound: ['ai-token-update', 'profile-update'],
  protective: PROTECTIVE,
  mustArrive: { 'ai-token-revoke': 'tokenId' },
  repeatable: [
    ...PROTECTIVE,
    // A block goes out again, and so must what followed it.
    'unblock-user',
    'friend-request',
    'friend-respond',
    'friend-remove',
    'report-user',
    'set-bio',
    'set-avatar-accent',
    'set-custom-status',
    'set-scheduling-zone',
    'community-invite-accept',
    'community-event-rsvp',
    'group-leave',
    'dm-edit',
    'dm-react',
    'dm-delete',
    'dm-pin',
    'group-edit',
    'group-react',
    'group-delete',
    'group-pin',
    'channel-edit',
    'channel-react',
    'channel-delete-msg',
    'channel-pin',
    'conversation-hide',
    'conversation-mute',
  ],
  callTeardown: {
    'group-call-join': { leave: 'group-call-leave', key: 'groupId' },
    'voice-join': { leave: 'voice-leave', key: 'channelId' },
  },
};
