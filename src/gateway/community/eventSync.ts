import { type Clock, systemClock } from '../../platform/clock';
import { apiOf, createStore, patch } from '../../state/store';
import { eventAudienceKey } from '../../vocabulary/chat/conversationState';
import { WAITER_TIMEOUT_MS } from '../../vocabulary/chat/timing';
import type { CommunityEvent, Rsvp } from '../../vocabulary/community/communities';
import { canJoinEvent, type EventJoinResult } from '../../vocabulary/community/eventCalls';
import { MY_EVENTS_RETRY_MAX } from '../../vocabulary/limits';
import { pruneKeys, pruneWhere, withKey, withoutKey } from '../../vocabulary/maps';
import { connectionFrames } from '../line/frames';
import { KeyedTimers } from '../line/keyedTimers';
import type { Send, SentBy } from '../line/sentFrames';
import { Waiters } from '../line/waiters';
import type { PendingChanges } from '../pendingChanges';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { communityFrames, communityFromFrame, type FramedCommunity } from './frames';
import type { eventSends } from './sends';

export interface MyEventsState {
  readonly state: 'idle' | 'loading' | 'ready' | 'failed';
  /** Communities whose events the server left out of its last answer. */
  readonly skipped: readonly string[];
}

export interface EventSyncOptions {
  readonly send: Send<typeof eventSends>;
  readonly pendingChanges: PendingChanges;
  readonly selfId: () => string | null;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  /** An event's call opened for this person; `isAsked` when a join from this device still waited for it. */
  readonly onEventRoom?:
    | ((communityId: string, eventId: string, roomId: string, isAsked: boolean) => void)
    | undefined;
  /** An event starts now ("start") or soon. */
  readonly onEventFire?: ((kind: string, event: CommunityEvent) => void) | undefined;
  readonly clock?: Clock;
}

type Fields = Readonly<Record<string, unknown>>;
type Events = readonly CommunityEvent[];

const inOrder = (events: Events): Events => [...events].sort((a, b) => a.startsAt - b.startsAt);

function withEvent(events: Events, event: CommunityEvent): Events {
  const at = events.findIndex(({ id }) => id === event.id);
  return inOrder(at < 0 ? [...events, event] : events.with(at, event));
}

/** The event as it is once the server has heard the member's answer. */
function withAnswer(event: CommunityEvent, userId: string, rsvp: Rsvp): CommunityEvent {
  const others = event.attendees?.filter((attendee) => attendee.userId !== userId) ?? [];
  return { ...event, attendees: [...others, { userId, rsvp }] };
}

const audienceOf = (community: FramedCommunity) => eventAudienceKey(communityFromFrame(community));

interface EventState {
  /** By community id, in the order of their start. */
  readonly communityEvents: ReadonlyMap<string, Events>;
  /** The events whose call is being joined. */
  readonly joiningEvents: ReadonlyMap<string, true>;
  readonly myEvents: MyEventsState;
}

const NOTHING: EventState = {
  communityEvents: new Map(),
  joiningEvents: new Map(),
  myEvents: { state: 'idle', skipped: [] },
};

/** The events of the communities that somebody looks at, the member's own events, and joins of their calls. */
export function createEventSync(options: EventSyncOptions) {
  const { send, clock = systemClock } = options;
  const store = createStore(NOTHING);
  const state = store.get;
  const set = (fields: Partial<EventState>) => patch(store, fields);

  /** The community whose events are on screen, and (`pinned`) the one of the running event call. */
  let viewed: string | null = null;
  let pinned: string | null = null;
  /** The event in whose call this phone is, unless the person has stayed behind in an earlier room of it. */
  let attended: string | null = null;
  let wantsMine = false;
  let lastRequest = 0;
  const requests = new Map<string, 'full' | 'subset'>();
  const timers = new KeyedTimers(clock);
  const skipped = new Set<string>();
  /** By community id: a key for what decides which of its events the member sees. */
  const audiences = new Map<string, string>();
  /** Communities whose events may be out of date. */
  const stale = new Set<string>();

  const joins = new Waiters<EventJoinResult, SentBy<typeof eventSends>>({
    send,
    clock,
    awaitLive: options.awaitLive,
    onEnd: (eventId) => set({ joiningEvents: withoutKey(state().joiningEvents, eventId) }),
  });

  const ask = (communityId: string) => send({ type: 'community-events-req', communityId });

  /** Adds the member's answers that the server may not have yet: a list may be older. */
  function withOwnAnswers(events: Events): Events {
    const userId = options.selfId();
    const answers = options.pendingChanges.of('community-event-rsvp');
    if (userId === null || answers.length === 0) return events;
    return events.map((event) => {
      const answer = answers.find(({ eventId }) => eventId === event.id);
      return answer ? withAnswer(event, userId, answer.rsvp) : event;
    });
  }

  const setEvents = (communityId: string, events: Events) =>
    set({ communityEvents: withKey(state().communityEvents, communityId, withOwnAnswers(events)) });

  const isLookedAt = (communityId: string) => communityId === viewed || communityId === pinned;

  const setMine = (mine: MyEventsState['state']) => set({ myEvents: { state: mine, skipped: [...skipped] } });

  function forgetRequests(): void {
    requests.clear();
    timers.stopAll();
  }

  /** Ends a request; true if it was still waiting, and was the last one to do so. */
  function endRequest(reqId: string): boolean {
    timers.stop(reqId);
    return requests.delete(reqId) && requests.size === 0;
  }

  /** Events that may be wrong are hidden rather than shown as if they were right. */
  const dropStale = (isMeant: (communityId: string) => boolean = () => true) =>
    set({ communityEvents: pruneWhere(state().communityEvents, (_, id) => stale.has(id) && isMeant(id)) });

  function askMine(communityIds?: readonly string[]): void {
    const reqId = `me${++lastRequest}`;
    if (!communityIds) skipped.clear();
    requests.set(reqId, communityIds ? 'subset' : 'full');
    timers.start(reqId, WAITER_TIMEOUT_MS, () => {
      if (!endRequest(reqId)) return;
      dropStale();
      setMine('failed');
    });
    set({ myEvents: { ...state().myEvents, state: 'loading' } });
    send({
      type: 'my-events-req',
      ...(communityIds ? { communityIds: communityIds.slice(0, MY_EVENTS_RETRY_MAX) } : {}),
      reqId,
    });
  }

  const actions = {
    requestCommunityEvents(communityId: string) {
      viewed = communityId;
      return ask(communityId);
    },
    createCommunityEvent: (communityId: string, fields: Fields) =>
      send({ type: 'community-event-create', communityId, ...fields }),
    updateCommunityEvent: (communityId: string, eventId: string, changes: Fields) =>
      send({ type: 'community-event-update', communityId, eventId, ...changes }),
    /** Puts an occurrence that was moved on its own back into its series. */
    reattachCommunityEvent: (communityId: string, eventId: string) =>
      send({ type: 'community-event-update', communityId, eventId, reattach: true }),
    deleteCommunityEvent: (communityId: string, eventId: string, scope?: string) =>
      send({ type: 'community-event-delete', communityId, eventId, ...(scope ? { scope } : {}) }),
    rsvpCommunityEvent(communityId: string, eventId: string, rsvp: Rsvp) {
      const isWritten = send({ type: 'community-event-rsvp', communityId, eventId, rsvp });
      const held = state().communityEvents.get(communityId);
      if (held) setEvents(communityId, held);
      return isWritten;
    },
    inviteToCommunityEvent: (communityId: string, eventId: string, invitation: Fields) =>
      send({ type: 'community-event-invite', communityId, eventId, ...invitation }),
    joinCommunityEvent(communityId: string, eventId: string): Promise<EventJoinResult> {
      const answer = joins.ask(eventId, {
        frame: { type: 'community-event-join', communityId, eventId },
        offline: { ok: false, reason: 'offline' },
        noReply: { ok: false, reason: 'no-reply' },
      });
      set({ joiningEvents: withKey(state().joiningEvents, eventId, true) });
      return answer;
    },
    /** Takes back the joins that still wait, without a notice. A room that is named later counts as not asked for. */
    withdrawJoins: () => joins.endAll({ ok: false, reason: 'refused' }),
    /** Asks for the room of the event's call without a wish to join it: `onEventRoom` tells it as one not asked for. */
    findEventRoom: (communityId: string, eventId: string) =>
      send({ type: 'community-event-join', communityId, eventId }),
    /**
     * Keeps a community's events current while its call runs, whatever screen is open. `eventId` names the event in
     * whose call this phone wants to stay: after each break of the line, it asks in which room that goes on.
     */
    pinCommunityEvents(communityId: string | null, eventId: string | null = null) {
      pinned = communityId;
      attended = eventId;
    },
    /** Asks for the member's events in all their communities, or again in some. */
    requestMyEvents(communityIds?: readonly string[]) {
      wantsMine = true;
      const waiting = [...requests.values()];
      if (communityIds) {
        if (communityIds.length > 0 && waiting.length === 0) askMine(communityIds);
      } else if (!waiting.includes('full')) askMine();
    },
    releaseMyEvents() {
      wantsMine = false;
    },
  };

  const frames = { ...connectionFrames, ...communityFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      joins.endSent({ ok: false, reason: 'dropped' });
      forgetRequests();
      for (const id of new Set([viewed, pinned])) {
        if (id === null) continue;
        stale.add(id);
        ask(id);
      }
      if (!wantsMine) {
        // The events of the other communities go: a screen that needs them asks for them anew.
        set({ communityEvents: pruneWhere(state().communityEvents, (_, id) => !isLookedAt(id)) });
        return;
      }
      for (const id of audiences.keys()) stale.add(id);
      askMine();
    },
    'community-events'({ communityId, events }) {
      const isBack = stale.delete(communityId) && communityId === pinned;
      const own = events.find(({ id }) => id === attended);
      setEvents(communityId, inOrder(events));
      if (skipped.delete(communityId)) setMine(state().myEvents.state);
      // A server that was started again may have opened another room to those who came before this phone was back.
      if (isBack && own?.live && canJoinEvent(own, clock.now())) actions.findEventRoom(communityId, own.id);
    },
    'my-events-done'(frame) {
      for (const id of frame.skipped) skipped.add(id);
      dropStale((id) => frame.skipped.includes(id));
      if (frame.reqId !== undefined && endRequest(frame.reqId)) setMine('ready');
    },
    'community-event-upsert'({ communityId, event }) {
      const held = state().communityEvents.get(communityId);
      if (held) setEvents(communityId, withEvent(held, event));
    },
    'community-event-removed'({ communityId, eventId }) {
      const held = state().communityEvents.get(communityId);
      if (!held?.some(({ id }) => id === eventId)) return;
      const left = held.filter(({ id }) => id !== eventId);
      set({ communityEvents: withKey(state().communityEvents, communityId, left) });
    },
    'community-event-room'(frame) {
      const isAsked = state().joiningEvents.has(frame.eventId);
      joins.end(frame.eventId, { ok: true });
      options.onEventRoom?.(frame.communityId, frame.eventId, frame.roomId, isAsked);
    },
    'community-event-reminder': ({ kind, event }) => options.onEventFire?.(kind, event),
    'community-removed'({ communityId }) {
      if (viewed === communityId) viewed = null;
      if (pinned === communityId) pinned = null;
      audiences.delete(communityId);
      stale.delete(communityId);
      set({ communityEvents: withoutKey(state().communityEvents, communityId) });
    },
    'community-list'({ communities }) {
      audiences.clear();
      for (const community of communities) audiences.set(community.id, audienceOf(community));
      if (viewed !== null && !audiences.has(viewed)) viewed = null;
      if (pinned !== null && !audiences.has(pinned)) pinned = null;
      for (const id of stale) if (!audiences.has(id)) stale.delete(id);
      set({ communityEvents: pruneKeys(state().communityEvents, audiences) });
    },
    'community-upsert'({ community }) {
      const { id } = community;
      const audience = audienceOf(community);
      if (audiences.get(id) !== audience) stale.add(id);
      audiences.set(id, audience);
      if (!stale.has(id)) return;
      if (wantsMine || isLookedAt(id)) ask(id);
      else set({ communityEvents: withoutKey(state().communityEvents, id) });
    },
    // An error doesn't name the join that it ends; the community synchroniser tells the member why.
    'community-error'(frame) {
      joins.endSent({ ok: false, reason: 'refused' });
      if (frame.for === 'community-event-rsvp' && viewed !== null) ask(viewed);
    },
  };

  function reset(): void {
    viewed = null;
    pinned = null;
    wantsMine = false;
    forgetRequests();
    skipped.clear();
    audiences.clear();
    stale.clear();
    joins.endAll({ ok: false, reason: 'offline' });
    store.reset();
  }

  const api = apiOf(store, actions, store.get);

  return createSynchroniser({ api, frames, handlers, reset, dispose: reset });
}

export type EventSync = ReturnType<typeof createEventSync>;
export type EventApi = EventSync['api'];
