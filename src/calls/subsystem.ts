import type { Gateway } from '../gateway/gatewaySyncs';
import type { GatewayConnection } from '../gateway/line/connection';
import type { Subsystem } from '../gateway/subsystem';
import type { ServiceOwner } from '../media/service/serviceOwner';
import type { DeviceEvents } from '../platform/deviceEvents';
import type { ForegroundService } from '../platform/foregroundService';
import { derived } from '../state/live';
import { createStore, type Readable } from '../state/store';
import { subscribeToAll } from '../state/subscribeToAll';
import { type CallInvitesOptions, createCallInvites, type IncomingCall } from './callInvites';
import type { CallNotify } from './callNotify';
import { callTitle } from './callTitle';
import { type AudioHosts, createAudioSession } from './controller/audioSession';
import { type CallHosts as ControllerHosts, createCallController } from './controller/callController';
import { CallService, callServiceTypes } from './controller/callService';
import type { MobileCall } from './controller/types';
import { createIncomingRing, type RingInputs, ringingCall } from './incomingRing';

export interface CallHosts extends Omit<ControllerHosts & AudioHosts, 'deviceEvents' | 'connection'> {
  readonly deviceEvents: DeviceEvents;
  readonly connection: () => GatewayConnection;
  readonly ringer: CallNotify;
  readonly foregroundService: ForegroundService;
  readonly serviceOwner: ServiceOwner;
}

export function createCalls(gateway: Gateway, hosts: CallHosts) {
  const { send, selfIdRef, clock, syncs } = gateway;
  const { session, connection, ringer } = hosts;
  const told: CallInvitesOptions = { send, selfIdRef };
  const invites = createCallInvites(told);
  const controller = createCallController(gateway, invites, hosts);
  // They need one another, and who is told is read at the moment of use.
  Object.assign(told, controller.answers);
  const call: Readable<MobileCall> = controller.api;

  const title: Readable<string | null> = {
    get: () =>
      callTitle(call.get(), {
        communities: syncs.communities.api.communities,
        groups: syncs.groups.api.groups,
        events: syncs.events.api,
      }),
    subscribe: subscribeToAll(call, syncs.communities, syncs.groups, syncs.events),
  };
  const audio = createAudioSession(call, hosts);
  const service = new CallService({ ...hosts, title: title.get });

  const inputsOf = derived(
    (signedIn: boolean, updateRequired: boolean, incoming: IncomingCall | null, now: MobileCall) =>
      ({ signedIn, updateRequired, incoming, call: now }) satisfies RingInputs,
  );
  const ringInputs = () =>
    inputsOf(
      session.get().phase === 'signed-in',
      connection().updateRequired !== null,
      invites.api.incomingCall,
      call.get(),
    );
  const ringSources = [session, invites, call];
  const isBusy = createStore(false);

  const subsystem = {
    synchronisers: { calls: invites },
    isAtWork: () => call.get().phase !== 'idle' || invites.api.incomingCall !== null,
  } satisfies Subsystem;
  return {
    ...subsystem,
    call,
    title,
    audio: audio.api,
    /** The call that the person can answer now. */
    ringing: {
      get: () => ringingCall(ringInputs()),
      subscribe: subscribeToAll(...ringSources),
    } satisfies Readable<IncomingCall | null>,
    /** A call rings or runs on this phone, in the app or over the lock screen. */
    isBusy: isBusy as Readable<boolean>,
    onEventRoom: controller.onEventRoom,
    /** Gives the function that ends it, and the call with it. */
    start(): () => void {
      const ring = createIncomingRing(ringer, clock, ringInputs());
      const followRing = () => {
        ring.update(ringInputs());
        isBusy.set(
          call.get().phase !== 'idle' || ring.state.get().rings || ringingCall(ringInputs()) !== null,
        );
      };
      const ends = [
        controller.start(),
        call.subscribe(() => service.follow(callServiceTypes(call.get()))),
        audio.start(),
        subscribeToAll(...ringSources, ring.state)(followRing),
        ring.start(),
        ringer.addCallActionListener({
          onAnswer() {},
          onDecline() {},
          onRingStart() {
            if (call.get().phase !== 'idle') ringer.cancelIncomingCallNotification();
          },
        }),
      ];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}

/** What screens need to show calls, and to begin and end them. */
export type Calls = Pick<ReturnType<typeof createCalls>, 'call' | 'title' | 'audio' | 'ringing'>;
