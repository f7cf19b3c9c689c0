import type { Gateway } from '../gateway/gatewaySyncs';
import type { GatewayConnection } from '../gateway/line/connection';
import type { Subsystem } from '../gateway/subsystem';
import type { ServiceOwner } from '../media/service/serviceOwner';
import type { DeviceEvents } from '../platform/deviceEvents';
import type { ForegroundService } from '../platform/foregroundService';
import type { SecureStore } from '../platform/storage/secureStore';
import type { Readable } from '../state/store';
import { subscribeToAll } from '../state/subscribeToAll';
import { type CallInvitesOptions, createCallInvites } from './callInvites';
import type { CallNotify } from './callNotify';
import { callTitle } from './callTitle';
import { type AudioHosts, createAudioSession } from './controller/audioSession';
import { type ControllerHosts, createCallController } from './controller/callController';
import { CallService, callServiceTypes } from './controller/callService';
import { LastTalk } from './controller/lastTalk';
import type { MobileCall } from './controller/types';
import { createRinging } from './ringing';
import { ScreenNews } from './screenNews';
import { callSends } from './sends';

export interface CallHosts
  extends Omit<ControllerHosts & AudioHosts, 'deviceEvents' | 'connection' | 'lastTalk'> {
  readonly secureStore: SecureStore;
  readonly deviceEvents: DeviceEvents;
  readonly connection: () => GatewayConnection;
  readonly ringer: CallNotify;
  readonly foregroundService: ForegroundService;
  readonly serviceOwner: ServiceOwner;
}

export function createCalls(gateway: Gateway, hosts: CallHosts) {
  const { sender, selfId, clock, syncs } = gateway;
  const told: CallInvitesOptions = { send: sender(callSends), selfId, clock };
  const invites = createCallInvites(told);
  const lastTalk = new LastTalk(hosts.secureStore);
  const controller = createCallController(gateway, invites, { ...hosts, lastTalk });
  // The invites and the controller need one another. The invites read these callbacks only when they call them, so they
  // can be added afterwards.
  Object.assign(told, controller.answers);
  const call: Readable<MobileCall> = controller.api;

  const title: Readable<string | null> = {
    get: () =>
      callTitle(call.get(), {
        selfId: selfId(),
        communities: syncs.communities.api,
        groups: syncs.groups.api,
        events: syncs.events.api,
      }),
    subscribe: subscribeToAll(call, syncs.communities, syncs.groups, syncs.events),
  };
  const audio = createAudioSession(call, hosts);
  const service = new CallService({ ...hosts, title: title.get });

  const rings = createRinging({
    ...hosts,
    invites,
    call,
    clock,
    isUpdateRequired: () => hosts.connection().updateRequired !== null,
  });

  const subsystem = {
    synchronisers: { calls: invites },
    restore: () => void lastTalk.restore(),
    forget: () => lastTalk.forget(),
    isAtWork: () => call.get().phase !== 'idle' || invites.api.incomingCall !== null,
  } satisfies Subsystem;
  const news = new ScreenNews(call, clock);
  return {
    ...subsystem,
    call: news.of(call),
    title: news.of(title),
    audio: news.of(audio.api),
    ringing: news.of(rings.ringing),
    isBusy: rings.isBusy,
    onEventRoom: controller.onEventRoom,
    /** Returns the function that ends it together with the call. */
    start(): () => void {
      const ends = [
        controller.start(),
        call.subscribe(() => service.follow(callServiceTypes(call.get()))),
        audio.start(),
        rings.start(),
      ];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}

/** What screens need to show calls, and to begin and end them. */
export type Calls = Pick<ReturnType<typeof createCalls>, 'call' | 'title' | 'audio' | 'ringing'>;
