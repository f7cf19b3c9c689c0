import type { EventApi } from '../gateway/community/eventSync';
import { type Clock, systemClock } from '../platform/clock';
import { createStore } from '../state/store';
import {
  canJoinEvent,
  type EventCallPhase,
  eventJoinFailureMessage,
  nextEventCallPhase,
} from '../vocabulary/community/eventCalls';
import { REJOINED_BY_MS } from './controller/aloneRule';

export interface EventCallBinding {
  readonly communityId: string;
  readonly eventId: string;
  readonly roomId: string;
  readonly phase: EventCallPhase;
}

interface EventCallGateway {
  readonly events: Pick<
    EventApi,
    'communityEvents' | 'joinCommunityEvent' | 'findEventRoom' | 'pinCommunityEvents'
  >;
  readonly communities: {
    readonly all: { has(communityId: string): boolean };
    readonly isLoaded: boolean;
    readonly rosters: { has(communityId: string): boolean };
    requestRoster(communityId: string): void;
  };
  subscribe(listener: () => void): () => void;
}

interface EventCallBindingOptions {
  readonly gateway: EventCallGateway;
  readonly notify: (text: string) => void;
  /** Asks the person whether to follow the meeting into its new room. */
  readonly askToRejoin: (rejoin: () => void) => void;
  /** Ends the running call. */
  readonly leave: () => void;
  readonly clock?: Pick<Clock, 'now' | 'monotonic'>;
}

interface FollowedCall {
  readonly inCall: boolean;
  /** Empty without a call. */
  readonly room: string;
  readonly authEpoch: number;
}

const LEFT_COMMUNITY = "That meeting's call ended — you're no longer in that community.";

/** Ties the running call to the community event that it belongs to. */
export function createEventCallBinding(options: EventCallBindingOptions) {
  const { gateway, clock = systemClock } = options;
  const store = createStore<EventCallBinding | null>(null);
  let call: FollowedCall | null = null;
  /** Kept after its call, but valid only in its own room. */
  let binding: EventCallBinding | null = null;
  /** When the server last said that the event's call is over, in the clock's monotonic time. */
  let releasedAt = 0;

  function publish(): EventCallBinding | null {
    const bound = call?.inCall && call.room === binding?.roomId ? binding : null;
    if (bound !== store.get()) {
      store.set(bound);
      // Pinned, so that the events are requested again after each reconnect.
      const isWithOthers = bound?.phase === 'pending' || bound?.phase === 'live';
      gateway.events.pinCommunityEvents(bound?.communityId ?? null, isWithOthers ? bound.eventId : null);
    }
    return bound;
  }

  function bind(next: EventCallBinding | null): void {
    binding = next;
    check();
  }

  async function rejoin({ communityId, eventId }: EventCallBinding): Promise<void> {
    const result = await gateway.events.joinCommunityEvent(communityId, eventId);
    const problem = result.ok ? null : eventJoinFailureMessage(result.reason);
    if (problem) options.notify(problem);
  }

  function check(): void {
    const bound = publish();
    if (!bound) return;
    const { all: communities, isLoaded, rosters, requestRoster } = gateway.communities;
    // Signing out empties the list too, and says nothing about the community.
    if (isLoaded && !communities.has(bound.communityId)) {
      bind(null);
      options.leave();
      options.notify(LEFT_COMMUNITY);
      return;
    }
    // The member list names the people in the call. It isn't loaded yet if the person came through a notification.
    if (!rosters.has(bound.communityId)) requestRoster(bound.communityId);
    const now = clock.now();
    const events = gateway.events.communityEvents.get(bound.communityId) ?? [];
    const event = events.find(({ id }) => id === bound.eventId);
    const phase = nextEventCallPhase(bound.phase, event?.live);
    if (phase === bound.phase) return;
    if (phase === 'released') releasedAt = clock.monotonic();
    const isNews = phase === 'moved' && bound.phase !== 'moved' && event && canJoinEvent(event, now);
    // A server that was started again hears only from the returning phones that the call goes on. It is asked where.
    if (isNews && clock.monotonic() - releasedAt < REJOINED_BY_MS) {
      bind({ ...bound, phase: 'live' });
      gateway.events.findEventRoom(bound.communityId, event.id);
      return;
    }
    bind({ ...bound, phase });
    if (isNews) options.askToRejoin(() => void rejoin(bound));
  }

  const stopListening = gateway.subscribe(check);

  return {
    /** The event of the running call. */
    get: store.get,
    subscribe: store.subscribe,
    bind: (communityId: string, eventId: string, roomId: string) =>
      bind({ communityId, eventId, roomId, phase: 'pending' }),
    /** To be called after every change of the call and of the account. */
    follow(next: FollowedCall) {
      if (call && call.authEpoch !== next.authEpoch) binding = null;
      call = next;
      check();
    },
    dispose() {
      stopListening();
      binding = null;
      publish();
    },
  };
}

export type EventCallBindingEngine = ReturnType<typeof createEventCallBinding>;
