import type { Gateway } from '../../gateway/gatewaySyncs';
import type { AppState } from '../../platform/appState';
import { batch } from '../../state/signal';
import { patch } from '../../state/store';
import { subscribeToAll } from '../../state/subscribeToAll';
import { canJoinEvent, eventRoomArrival, REJOIN_WHY } from '../../vocabulary/community/eventCalls';
import { createEventCallBinding } from '../eventCallBinding';
import type { Ask } from './ask';
import type { RunningCall } from './runningCall';
import type { CallActions } from './types';

interface EventRoomParts {
  readonly gateway: Pick<Gateway, 'clock' | 'syncs'>;
  readonly call: RunningCall;
  readonly appState: Pick<AppState, 'current'>;
  readonly notify: CallActions['notify'];
  readonly ask: Ask;
}

/** Lets the phone join the calls of events, and follows an event while its call runs. */
export function createEventRooms({ gateway, call, appState, notify, ask }: EventRoomParts) {
  const { clock, syncs } = gateway;
  const binding = createEventCallBinding({
    clock,
    gateway: {
      get events() {
        return syncs.events.api;
      },
      get communities() {
        return syncs.communities.api;
      },
      subscribe: subscribeToAll(syncs.events, syncs.communities),
    },
    leave: () => call.leave(),
    notify,
    askToRejoin: (onClick) => ask('The meeting moved', `${REJOIN_WHY}.`, { label: 'Rejoin', onClick }),
  });

  const canStillJoin = (communityId: string, eventId: string) => {
    const event = syncs.events.api.communityEvents.get(communityId)?.find(({ id }) => id === eventId);
    return !call.isOn && event !== undefined && canJoinEvent(event, clock.now());
  };

  return {
    subscribe: binding.subscribe,
    dispose: binding.dispose,
    /** `isAsked`: this phone has requested the room. */
    onEventRoom(communityId: string, eventId: string, roomId: string, isAsked: boolean): void {
      const appActive = appState.current() === 'active';
      const arrival = eventRoomArrival({
        appActive,
        inCall: call.isOn,
        room: call.roomId,
        boundEventId: call.state.eventCall?.eventId,
        eventId,
        roomId,
      });
      if (!roomId) return;
      if (arrival === 'same-room') {
        // The event's call has returned to this room, so the person is with the others again.
        if (call.state.eventCall?.eventId === eventId) binding.bind(communityId, eventId, roomId);
        return;
      }
      if (arrival === 'busy') {
        notify('You’re already in a call — leave it to join the meeting.');
        return;
      }
      // The microphone never opens for a meeting that the person hasn't just asked to join, and isn't in already.
      if (arrival === 'background' || (arrival === 'enter' && !isAsked)) {
        notify(
          appActive
            ? 'The meeting’s call is open — press Join to go in.'
            : 'The meeting’s call opened while Rozerivu was in the background — press Join to go in.',
          () => canStillJoin(communityId, eventId),
        );
        return;
      }
      batch(() => {
        if (arrival === 'switch') call.move(roomId);
        else call.begin({ roomId, about: {} });
        binding.bind(communityId, eventId, roomId);
      });
    },
    /** To be called after every change of the call. */
    follow(authEpoch: number): void {
      binding.follow({ inCall: call.isOn, room: call.roomId, authEpoch });
      patch(call.store, { eventCall: binding.get() });
    },
  };
}
