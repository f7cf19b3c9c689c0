import { type CallInvitesOptions, createCallInvites } from '../calls/callInvites';
import { type Clock, systemClock } from '../platform/clock';
import type { ChatMessage } from '../vocabulary/chat/messages';
import { type AiSyncOptions, createAiSync } from './ai/sync';
import { createBotSync } from './chats/botSync';
import { createCommandSync } from './chats/commandSync';
import { type ConversationSyncOptions, createConversationSync } from './chats/conversationSync';
import { createDmSync, type DmSyncOptions } from './chats/dmSync';
import { createGroupSync, type GroupSyncOptions } from './chats/groupSync';
import { createLongTextSync } from './chats/longTextSync';
import { createSearchSync } from './chats/searchSync';
import { createEventSync, type EventSyncOptions } from './community/eventSync';
import { type CommunitySyncOptions, createCommunitySync } from './community/sync';
import type {
  ConnectionSyncs,
  FrameHandler,
  GatewayChannel,
  Holder,
  OutboxEntry,
  Synchroniser,
} from './contracts';
import { audiences } from './dispatch';
import { createFriendSync, type FriendSyncOptions } from './people/friendSync';
import { createSessionSync } from './people/sessionSync';
import {
  createDirectSync,
  createFileSync,
  createMediaSync,
  createSecretDmSync,
  createSecretSync,
  createWorkLocationSync,
  type MediaSyncOptions,
  type SecretDmSyncOptions,
  type SecretSyncOptions,
} from './standIns';

/** What the hub itself gives the synchronisers. */
type Supplied =
  'send' | 'selfIdRef' | 'friendsRef' | 'blockedIdsRef' | 'quietRef' | 'isLive' | 'awaitLive' | 'clock';

/** Who is told of what happens, and the stores and hosts of the device. Read at the moment of use. */
export interface GatewaySyncOptions
  extends Omit<FriendSyncOptions, Supplied>,
    Omit<CallInvitesOptions, Supplied>,
    Omit<DmSyncOptions, Supplied | 'onReadElsewhere'>,
    Omit<GroupSyncOptions, Supplied>,
    Omit<CommunitySyncOptions, Supplied>,
    Omit<EventSyncOptions, Supplied>,
    Omit<MediaSyncOptions, Supplied>,
    Omit<ConversationSyncOptions, Supplied>,
    Omit<AiSyncOptions, Supplied> {
  readonly onDmReadElsewhere?: DmSyncOptions['onReadElsewhere'];
  readonly secretHost?: SecretSyncOptions['host'];
  readonly secretDevice?: SecretSyncOptions['device'];
  readonly secretHttpPost?: SecretSyncOptions['httpPost'];
  readonly secretOutbox?: SecretDmSyncOptions['outbox'];
  readonly secretYield?: SecretDmSyncOptions['yieldEvery'];
  readonly onSecretMessage?: SecretDmSyncOptions['onIncoming'];
  readonly onSecretReadElsewhere?: SecretDmSyncOptions['onReadElsewhere'];
}

type Sources = ReturnType<typeof createSources>['sources'];
type Apis = { readonly [Name in keyof Sources]: Sources[Name]['api'] };

/** Everything the app knows of the account: each member is what screens read and call of one area. */
export interface GatewaySyncs extends Apis, ConnectionSyncs {
  readonly secret: Sources['secret']['api'];
  readonly secretDms: Sources['secretDms']['api'];
  /** All of them, in their fixed order. */
  readonly handlers: readonly FrameHandler[];
  /** True once the connection is live, false when the time has passed first. */
  awaitLive(ms: number): Promise<boolean>;
  /** Tells of changes in any area, once a frame. */
  subscribe(listener: () => void): () => void;
  dispose(): void;
}

/** The synchronisers in their order: each frame reaches the friends first, whose lists the others read. */
function createSources(channel: GatewayChannel, options: GatewaySyncOptions, clock: Clock) {
  const { send, selfIdRef, gwRef } = channel;
  const isLive = () => gwRef.current?.isLive ?? false;
  const awaitLive = (ms: number) => gwRef.current?.awaitLive(ms) ?? Promise.resolve(false);
  /** Friends whose AI may write without an alert. */
  const quietRef: Holder<ReadonlySet<string>> = { current: new Set() };

  /** What the hub supplies, over the options as they stand at the moment of use. */
  const over = <T extends object>(supplied: T): GatewaySyncOptions & T =>
    Object.assign(Object.create(options), supplied);

  const base = { send, selfIdRef, clock, isLive, awaitLive };
  const friends = createFriendSync(over(base));
  const { friendsRef, blockedIdsRef } = friends;
  const isFocused = () => options.isFocused?.() ?? true;
  const chat = { ...base, friendsRef, blockedIdsRef, isFocused };
  const secret = createSecretSync({
    send,
    host: options.secretHost,
    device: options.secretDevice,
    httpPost: (path, fields) => options.secretHttpPost?.(path, fields) ?? Promise.resolve({ status: 0 }),
  });

  const sources = {
    friends,
    calls: createCallInvites(over(base)),
    dms: createDmSync(
      over({
        ...chat,
        onDirectMessage(message: ChatMessage, sender: string, isMention: boolean) {
          if (message.ai && quietRef.current.has(message.fromUserId)) return;
          options.onDirectMessage?.(message, sender, isMention);
        },
        onReadElsewhere: (id: string, upToTs: number) => options.onDmReadElsewhere?.(id, upToTs),
      }),
    ),
    groups: createGroupSync(over(chat)),
    communities: createCommunitySync(over(chat)),
    events: createEventSync(over(base)),
    files: createFileSync(base),
    media: createMediaSync(over(base)),
    direct: createDirectSync(base),
    conversations: createConversationSync(over(base)),
    sessions: createSessionSync(base),
    bots: createBotSync(base),
    ai: createAiSync(over({ ...base, friendsRef, quietRef })),
    search: createSearchSync(base),
    commands: createCommandSync(base),
    longText: createLongTextSync(base),
    workLocations: createWorkLocationSync(base),
    secret,
    secretDms: createSecretDmSync({
      send,
      identity: secret.api.controller,
      onIncoming: (peerId, message) => options.onSecretMessage?.(peerId, message),
      onReadElsewhere: (peerId, upToTs) => options.onSecretReadElsewhere?.(peerId, upToTs),
      yieldEvery: options.secretYield,
      outbox: options.secretOutbox,
    }),
  };
  return { sources, awaitLive };
}

export function createGatewaySyncs(
  channel: GatewayChannel,
  options: GatewaySyncOptions = {},
  clock: Clock = systemClock,
): GatewaySyncs {
  const { sources, awaitLive } = createSources(channel, options, clock);
  const named = Object.entries<Synchroniser<object>>(sources);
  const all = named.map(([, sync]) => sync);
  const sending = [sources.dms, sources.groups, sources.communities];
  const apis = Object.defineProperties(
    {} as Apis,
    Object.fromEntries(named.map(([name, sync]) => [name, { enumerable: true, get: () => sync.api }])),
  );
  const handlers = named.map(([name, sync]) => ({ name, handle: sync.handle }));
  return Object.assign(apis, {
    awaitLive,
    handlers,
    handlersOf: audiences(handlers),
    resets: named.map(([name, sync]) => ({ name, reset: sync.reset })),
    restoreOutbox(entries: readonly OutboxEntry[]) {
      for (const sync of sending) sync.restoreOutbox(entries);
    },
    outboxDropped(entries: readonly OutboxEntry[]) {
      for (const sync of sending) sync.outboxDropped(entries);
    },
    subscribe(listener: () => void) {
      const ends = all.map((sync) => sync.subscribe(listener));
      return () => {
        for (const end of ends) end();
      };
    },
    dispose() {
      for (const sync of all) sync.dispose();
    },
  });
}
