// Puts the gateway together: the connection, the synchronisers, and what this device gives them.
import { type RefObject, useEffect, useMemo, useState } from 'react';
import { muteSink } from '../account/notices/mutes';
import { dmTag, groupTag, type NotificationTag } from '../account/notices/notificationTags';
import { loadPersistedOutbox, savePersistedOutbox } from '../account/outboxFiles';
import type { CallHosts } from '../calls/subsystem';
import type { GatewayAdapter, OnGatewayAuth } from '../gateway/contracts';
import { createGatewaySyncs, type GatewaySyncOptions } from '../gateway/gatewaySyncs';
import { useGatewayChannel, useGatewayConnection, useHub } from '../gateway/hooks';
import type { GatewayConnection } from '../gateway/line/connection';
import { appState } from '../platform/appState';
import { ota } from '../platform/ota';
import { useLatest } from '../state/hooks/useLatest';
import type { TimeHosts } from '../time/subsystem';
import type { Community } from '../vocabulary/community/communities';
import { JOIN_TOKEN, STUN_SERVERS, version } from '../vocabulary/config';
import { MEDIA_DIRECT_CLAIM, MOBILE_DRAWN_KINDS } from '../vocabulary/files/media';
import { type AreaApis, joinAreas } from './areas';
import type { MobileGateway } from './mobileGateway';

/** The call controller's part in the gateway. It is built later, so it is looked up at each event. */
export type CallCallbacks = CallHosts & Pick<GatewaySyncOptions, 'onEventRoom'>;

export interface GatewayHosts {
  /** Keeps the app alive while files are under way. */
  readonly transfers?: {
    start(): void;
    keepsAlive(): boolean;
    subscribe(listener: () => void): () => void;
  };
}

export interface MobileGatewayOptions
  extends Pick<
      GatewaySyncOptions,
      | 'onDirectMessage'
      | 'onGroupMessage'
      | 'onChannelMessage'
      | 'onEventFire'
      | 'onFriendRequest'
      | 'onFriendAccepted'
      | 'onCommunityError'
    >,
    TimeHosts {
  /** Null until the stored session has been read. */
  readonly serverUrl: string | null;
  readonly authEpoch: number;
  getSessionToken(serverUrl: string): Promise<string | null>;
  storeRotatedToken(token: string, serverUrl: string): Promise<boolean>;
  readonly onAuth: OnGatewayAuth;
  readonly callCallbacksRef?: Readonly<RefObject<CallCallbacks>>;
  onUpdateAvailable?(): void;
  /** A friend's AI asks to write; `held` counts the messages that wait for the answer. */
  onAiRequest?(userId: string, displayName: string, held: number | undefined): void;
  onConversationReadElsewhere?(tag: NotificationTag): void;
  onCommunityJoined?(community: Community): void;
  readonly hosts?: GatewayHosts;
}

const NO_HOSTS: GatewayHosts = {};

const presenceNow = () => (appState.current() === 'active' ? 'online' : 'background');

/** Bound to one server, so that a connection on its way out never gets the token of the next one. */
function createAdapter(
  serverUrl: string | null,
  session: Pick<MobileGatewayOptions, 'getSessionToken' | 'storeRotatedToken'>,
  onUpdateAvailable: () => void,
): GatewayAdapter {
  return {
    getSessionToken: async () => (serverUrl ? session.getSessionToken(serverUrl) : null),
    onSessionToken: async (token) => (serverUrl ? session.storeRotatedToken(token, serverUrl) : false),
    getAppVersion: async () => `${version}-android`,
    getAppBuild: () => (ota.embedded ? null : ota.updateId),
    mediaKinds: [...MOBILE_DRAWN_KINDS, MEDIA_DIRECT_CLAIM],
    drawsLongText: true,
    onUpdateAvailable,
    joinToken: JOIN_TOKEN || undefined,
    stunServers: STUN_SERVERS,
    getPresence: presenceNow,
    platform: 'android',
    outbox: { load: loadPersistedOutbox, save: savePersistedOutbox },
  };
}

const SPREAD = ['friends', 'calls', 'dms', 'groups', 'communities', 'conversations'] as const;
const NAMED = ['sessions', 'ai', 'search', 'commands', 'longText', 'events', 'time'] as const;

/** Members that read the synchronisers at the moment of use. */
function liveMembers(syncs: AreaApis): PropertyDescriptorMap {
  const members: PropertyDescriptorMap = {};
  const add = (name: string, get: () => unknown) => {
    members[name] = { enumerable: true, get };
  };
  for (const area of SPREAD) {
    for (const name of Object.keys(syncs[area])) add(name, () => syncs[area][name as never]);
  }
  for (const area of NAMED) add(area, () => syncs[area]);
  return members;
}

function usePresence(syncs: AreaApis, connection: GatewayConnection, hosts: GatewayHosts): void {
  const latest = useLatest(connection);
  const { transfers } = hosts;
  useEffect(() => {
    transfers?.start();
    const sayBackground = () =>
      syncs.friends.setPresence('background', undefined, transfers?.keepsAlive() ?? false);
    const stopPhases = appState.onChange((phase) => {
      if (phase === 'background') sayBackground();
      if (phase !== 'active') return;
      syncs.friends.setPresence('online');
      latest.current.verifyLiveness();
    });
    const stopTransfers = transfers?.subscribe(() => {
      if (appState.current() === 'background') sayBackground();
    });
    return () => {
      stopPhases();
      stopTransfers?.();
    };
  }, [syncs, latest, transfers]);
}

/** Called once, by the root screen. */
export function useMobileGateway(options: MobileGatewayOptions): MobileGateway {
  const { serverUrl, authEpoch, getSessionToken, storeRotatedToken, onAuth, hosts = NO_HOSTS } = options;
  const latest = useLatest(options);
  const channel = useGatewayChannel();

  const [ownOptions] = useState((): GatewaySyncOptions & CallHosts => {
    const calls = () => latest.current.callCallbacksRef?.current;
    const readElsewhere = (tag: NotificationTag) => latest.current.onConversationReadElsewhere?.(tag);
    return {
      onCallDeclined: (...event) => calls()?.onCallDeclined?.(...event),
      onCallReach: (...event) => calls()?.onCallReach?.(...event),
      onCallNoAnswer: (...event) => calls()?.onCallNoAnswer?.(...event),
      onCallCancelled: (...event) => calls()?.onCallCancelled?.(...event),
      onCallbackRequested: (...event) => calls()?.onCallbackRequested?.(...event),
      onCallbackSent: (...event) => calls()?.onCallbackSent?.(...event),
      onEventRoom: (...event) => calls()?.onEventRoom?.(...event),
      onDmReadElsewhere: (userId) => readElsewhere(dmTag(userId)),
      onGroupReadElsewhere: (groupId) => readElsewhere(groupTag(groupId)),
      onCommunityCreated: (community) => latest.current.onCommunityJoined?.(community),
      // What waited already when the connection came up is no news.
      onAiRequest: (userId, name, _requestedAt, first, held) =>
        first ? undefined : latest.current.onAiRequest?.(userId, name, held),
      muteSink,
    };
  });

  const newest = {
    ...ownOptions,
    onDirectMessage: options.onDirectMessage,
    onGroupMessage: options.onGroupMessage,
    onChannelMessage: options.onChannelMessage,
    onEventFire: options.onEventFire,
    onTimeNotice: options.onTimeNotice,
    onFriendRequest: options.onFriendRequest,
    onFriendAccepted: options.onFriendAccepted,
    onCommunityError: options.onCommunityError,
  };
  const [{ held, gateway }] = useState(() => {
    const held = { ...newest };
    return { held, gateway: createGatewaySyncs(channel, held) };
  });
  useEffect(() => {
    Object.assign(held, newest);
  });
  const hub = useHub(() => joinAreas(gateway, held));
  const syncs = hub.apis;

  const adapter = useMemo(
    () =>
      createAdapter(serverUrl, { getSessionToken, storeRotatedToken }, () =>
        latest.current.onUpdateAvailable?.(),
      ),
    [serverUrl, getSessionToken, storeRotatedToken, latest],
  );
  const connection = useGatewayConnection({ channel, serverUrl, authEpoch, adapter, syncs: hub, onAuth });
  usePresence(syncs, connection, hosts);

  const live = useMemo(() => liveMembers(syncs), [syncs]);
  // They stay the same through reconnections, after which nothing has to be registered again.
  const push = useMemo((): Pick<MobileGateway, 'registerPushToken' | 'unregisterPushToken'> => {
    const { send } = channel;
    return {
      registerPushToken: (token, deviceId, notifKey) =>
        send({ type: 'push-register', token, platform: 'android', deviceId, notifKey }),
      unregisterPushToken: (token) => send({ type: 'push-unregister', token }),
    };
  }, [channel]);
  return useMemo(() => {
    const { verifyLiveness: _, ...shown } = connection;
    const fixed: Partial<MobileGateway> = {
      ...shown,
      ...push,
      authEpoch,
      awaitLive: gateway.awaitLive,
      subscribe: hub.subscribe,
    };
    return Object.defineProperties(fixed, live) as MobileGateway;
  }, [connection, push, authEpoch, gateway, hub, live]);
}
