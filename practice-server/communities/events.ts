import { eventTag } from '../../src/account/notifications/notificationTags';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { CommunityEvent, EventRepeat, Rsvp } from '../../src/vocabulary/community/communities';
import { allDayInstants, allDaySpanError, canJoinEvent } from '../../src/vocabulary/community/eventCalls';
import { hasPerm, PERM } from '../../src/vocabulary/community/permissions';
import { DAY_MS, MINUTE_MS } from '../../src/vocabulary/dates/calendar';
import { dayKeyInZone, isValidTimeZone, weeklyOccurrences } from '../../src/vocabulary/dates/zones';
import {
  MAX_EVENT_DESCRIPTION_LEN,
  MAX_EVENT_INVITEES,
  MAX_EVENT_SPAN_DAYS,
  MAX_EVENT_TITLE_LEN,
} from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { number, text, texts } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import { sendPush } from '../people/pushMessages';
import { roomsInUse } from '../rooms/signalling';
import { part, type World } from '../world';
import { change, NOT_ALLOWED, question, request } from './communityFrames';
import { type CommunityRecord, communitiesIn, type EventRecord, rightsOf } from './communityRecords';

/** How far ahead the occurrences of a series are created. */
const SERIES_AHEAD_MS = 56 * DAY_MS;
/** The first reminder comes this long before the start, a second one at the start. */
const SOON_MS = 10 * MINUTE_MS;
const RSVPS: readonly Rsvp[] = ['yes', 'maybe', 'no'];
const GONE = 'That event is no longer on the calendar.';

const seesEvent = ({ event, createdBy, invitees }: EventRecord, userId: string): boolean =>
  event.visibility !== 'invitees' || createdBy === userId || invitees.has(userId);

const audienceOf = (community: CommunityRecord, record: EventRecord): string[] =>
  [...community.members.keys()].filter((id) => seesEvent(record, id));

/**
 * Rooms of event calls, by id. A call is live while somebody is in its room and others may join; no frame reports
 * joining or leaving.
 */
const roomsIn = part((_: World) => new Map<string, EventRoom>());

interface EventRoom {
  readonly communityId: string;
  readonly eventId: string;
  /** When the room was last named to somebody. */
  toldAt: number;
  /** The event's next call gets another room. */
  isReleased?: boolean;
}

/** An empty room is kept this long for a person who was just told of it. */
const ON_THE_WAY_MS = 10_000;

const isCurrent = (room: EventRoom, eventId: string): boolean => room.eventId === eventId && !room.isReleased;

const runningRoom = (eventId: string, hub: Hub): boolean =>
  [...roomsIn(hub.world)].some(([id, room]) => roomsInUse(hub).has(id) && isCurrent(room, eventId));

/** Each call of an event gets a new room: people who stayed in an earlier one are told that the call has moved. */
function roomOf({ id: eventId, communityId }: CommunityEvent, hub: Hub): string {
  const rooms = roomsIn(hub.world);
  const [roomId] = [...rooms].find(([, held]) => isCurrent(held, eventId)) ?? [newId()];
  rooms.set(roomId, { communityId, eventId, toldAt: hub.world.now() });
  return roomId;
}

const view = ({ event }: EventRecord, hub: Hub): CommunityEvent => ({
  ...event,
  live: runningRoom(event.id, hub),
});

function tell(community: CommunityRecord, record: EventRecord, hub: Hub): void {
  const { id: communityId } = community;
  const event = view(record, hub);
  hub.push(audienceOf(community, record), { type: 'community-event-upsert', communityId, event });
}

function sendEvents(community: CommunityRecord, to: Client, hub: Hub): void {
  const events = [...community.events.values()]
    .filter((record) => seesEvent(record, to.account.id))
    .map((record) => view(record, hub))
    .sort((a, b) => a.startsAt - b.startsAt);
  to.send({ type: 'community-events', communityId: community.id, events });
}

/** The event with the changes of the frame, or a text that says what is wrong with them. */
function edited(event: CommunityEvent, frame: Frame): CommunityEvent | string {
  const given = <K extends string, T>(field: K, read: (value: string) => T) =>
    frame[field] === undefined ? {} : { [field]: read(text(frame, field)) };
  const next: CommunityEvent = {
    ...event,
    ...given('title', (t) => t.trim().slice(0, MAX_EVENT_TITLE_LEN)),
    ...given('description', (t) => t.slice(0, MAX_EVENT_DESCRIPTION_LEN)),
    ...given('timezone', (t) => t),
    ...given('startDay', (t) => t),
    ...given('endDay', (t) => t),
    ...given('visibility', (t) => t),
    ...(frame.allDay === undefined ? {} : { allDay: frame.allDay === true }),
    ...(frame.ringing === undefined ? {} : { ringing: frame.ringing === true }),
    startsAt: number(frame, 'startsAt') ?? event.startsAt,
    endsAt: number(frame, 'endsAt') ?? event.endsAt,
  };
  if (!next.title) return 'Give the event a title.';
  if (next.allDay) {
    const [first, last] = [next.startDay ?? '', next.endDay ?? ''];
    return allDaySpanError(first, last) ?? { ...next, ...allDayInstants(first, last) };
  }
  if (!(next.startsAt < next.endsAt)) return 'It has to end after it starts.';
  const tooLong = next.endsAt - next.startsAt > MAX_EVENT_SPAN_DAYS * DAY_MS;
  return tooLong ? `An event cannot run longer than ${MAX_EVENT_SPAN_DAYS} days.` : next;
}

function readRepeat(value: unknown): EventRepeat | undefined {
  const rule = value as EventRepeat | undefined;
  const sound =
    Number.isInteger(rule?.daysOfWeek) &&
    Number.isInteger(rule?.startMinute) &&
    Number(rule?.durationSec) > 0 &&
    typeof rule?.zone === 'string' &&
    isValidTimeZone(rule.zone);
  return sound ? rule : undefined;
}

/** Puts an event on the calendar; one that repeats gets an occurrence for each of the coming weeks. */
export function addEvent(
  community: CommunityRecord,
  createdBy: string,
  event: Omit<CommunityEvent, 'id' | 'communityId'>,
  invitees: readonly string[] = [],
): EventRecord[] {
  const { repeat, startsAt } = event;
  const starts = repeat
    ? weeklyOccurrences(
        { ...repeat, daysMask: repeat.daysOfWeek, firstDayKey: dayKeyInZone(startsAt, repeat.zone) },
        startsAt,
        startsAt + SERIES_AHEAD_MS,
      )
    : [startsAt];
  const series = repeat ? { seriesId: newId(), recurrence: repeat.freq } : { recurrence: 'none' };
  return starts.map((start) => {
    const slot = { startsAt: start, endsAt: repeat ? start + repeat.durationSec * 1000 : event.endsAt };
    const record: EventRecord = {
      event: { ...event, ...series, ...slot, id: newId(), communityId: community.id },
      createdBy,
      invitees: new Set(invitees.slice(0, MAX_EVENT_INVITEES)),
      slot,
    };
    community.events.set(record.event.id, record);
    return record;
  });
}

type EventAct = (
  community: CommunityRecord,
  record: EventRecord,
  from: Client,
  frame: Frame,
  hub: Hub,
) => string | undefined;

const onEvent =
  (act: EventAct) =>
  (community: CommunityRecord, from: Client, frame: Frame, hub: Hub): string | undefined => {
    const record = community.events.get(text(frame, 'eventId'));
    return record && seesEvent(record, from.account.id) ? act(community, record, from, frame, hub) : GONE;
  };

/** An event can be changed by its creator and by members who manage events. */
const onOwnEvent = (act: EventAct) =>
  change(
    0,
    onEvent((community, record, from, frame, hub) => {
      const me = from.account.id;
      const may = record.createdBy === me || hasPerm(rightsOf(community, me), PERM.MANAGE_EVENTS);
      return may ? act(community, record, from, frame, hub) : NOT_ALLOWED;
    }),
  );

function keep(community: CommunityRecord, record: EventRecord, hub: Hub): undefined {
  community.events.set(record.event.id, record);
  tell(community, record, hub);
  return undefined;
}

/** Ends the calls that nobody can join any more. Who is still in their rooms may stay. */
function releaseRooms(hub: Hub, now: number): void {
  for (const room of roomsIn(hub.world).values()) {
    const community = communitiesIn(hub.world).get(room.communityId);
    const record = community?.events.get(room.eventId);
    if (room.isReleased || !community || !record || canJoinEvent(record.event, now)) continue;
    room.isReleased = true;
    tell(community, record, hub);
  }
}

function remind(
  community: CommunityRecord,
  record: EventRecord,
  due: (at: number) => boolean,
  hub: Hub,
): void {
  const { event } = record;
  const kind = due(event.startsAt) ? 'start' : due(event.startsAt - SOON_MS) ? 'soon' : undefined;
  if (!kind || event.allDay) return;
  const declined = new Set(event.attendees?.filter((a) => a.rsvp === 'no').map((a) => a.userId));
  const readers = audienceOf(community, record).filter((id) => !declined.has(id));
  hub.push(readers, { type: 'community-event-reminder', kind, event: view(record, hub) });
  if (kind !== 'start' || !event.ringing) return;
  const news = { tag: eventTag(community.id, event.id), title: event.title, body: 'Starting now' };
  for (const id of readers) sendPush(id, { t: 'event' }, hub, news);
}

export const events: Concern = {
  frames: {
    'community-events-req': question(0, (community, from, _frame, hub) => sendEvents(community, from, hub)),
    'my-events-req'(from, frame, hub) {
      const wanted = Array.isArray(frame.communityIds) ? texts(frame, 'communityIds') : undefined;
      for (const community of communitiesIn(hub.world).values()) {
        if (!community.members.has(from.account.id)) continue;
        if (!wanted || wanted.includes(community.id)) sendEvents(community, from, hub);
      }
      from.send({ type: 'my-events-done', reqId: text(frame, 'reqId'), skipped: [] });
    },
    'community-event-create': change(PERM.MANAGE_EVENTS, (community, from, frame, hub) => {
      const blank = { id: '', communityId: community.id, title: '', description: '', startsAt: 0, endsAt: 0 };
      const event = edited(blank, frame);
      if (typeof event === 'string') return event;
      const repeat = readRepeat(frame.repeat);
      if (frame.repeat && !repeat) return 'That way to repeat is not known.';
      const invitees = texts(frame, 'userIds');
      const added = addEvent(
        community,
        from.account.id,
        { ...event, ...(repeat ? { repeat } : {}) },
        invitees,
      );
      for (const record of added) tell(community, record, hub);
      return undefined;
    }),
    'community-event-update': onOwnEvent((community, record, _from, frame, hub) => {
      if (frame.reattach === true) {
        const { detached: _apart, ...event } = record.event;
        return keep(community, { ...record, event: { ...event, ...record.slot } }, hub);
      }
      const event = edited(record.event, frame);
      if (typeof event === 'string') return event;
      const moved = event.startsAt !== record.slot.startsAt || event.endsAt !== record.slot.endsAt;
      return keep(
        community,
        { ...record, event: event.seriesId && moved ? { ...event, detached: true } : event },
        hub,
      );
    }),
    'community-event-delete': onOwnEvent((community, record, _from, frame, hub) => {
      const { seriesId } = record.event;
      const whole = frame.scope === 'series' && seriesId;
      const removed = whole
        ? [...community.events.values()].filter((r) => r.event.seriesId === seriesId)
        : [record];
      for (const gone of removed) {
        const eventId = gone.event.id;
        community.events.delete(eventId);
        const readers = audienceOf(community, gone);
        hub.push(readers, { type: 'community-event-removed', communityId: community.id, eventId });
      }
      return undefined;
    }),
    'community-event-invite': onOwnEvent((community, record, _from, frame, hub) => {
      const invitees = new Set([...record.invitees, ...texts(frame, 'userIds')]);
      if (invitees.size > MAX_EVENT_INVITEES) return 'That is more people than an event can invite.';
      return keep(community, { ...record, invitees }, hub);
    }),
    'community-event-rsvp': request(
      0,
      onEvent((community, record, from, frame, hub) => {
        const rsvp = RSVPS.find((r) => r === frame.rsvp);
        if (!rsvp) return NOT_ALLOWED;
        const userId = from.account.id;
        const others = record.event.attendees?.filter((a) => a.userId !== userId) ?? [];
        const event = { ...record.event, attendees: [...others, { userId, rsvp }] };
        return keep(community, { ...record, event }, hub);
      }),
    ),
    'community-event-join': request(
      PERM.JOIN_CALL,
      onEvent((community, record, from, _frame, hub) => {
        if (!canJoinEvent(record.event, hub.world.now())) return "This event's call isn't open now.";
        const eventId = record.event.id;
        const roomId = roomOf(record.event, hub);
        from.send({ type: 'community-event-room', communityId: community.id, eventId, roomId });
        return undefined;
      }),
    ),
  },
  admits(roomId, userId = '', hub) {
    const room = roomsIn(hub.world).get(roomId);
    if (!room) return undefined;
    const community = communitiesIn(hub.world).get(room.communityId);
    const record = community?.events.get(room.eventId);
    // A running call may go on after its event was deleted.
    const isInvited = !record || seesEvent(record, userId);
    return isInvited && !!community && hasPerm(rightsOf(community, userId), PERM.JOIN_CALL);
  },
  roomChanged(roomId, isInUse, hub) {
    const room = roomsIn(hub.world).get(roomId);
    if (!room) return;
    if (!isInUse && hub.world.now() - room.toldAt > ON_THE_WAY_MS) roomsIn(hub.world).delete(roomId);
    const community = communitiesIn(hub.world).get(room.communityId);
    const record = community?.events.get(room.eventId);
    if (community && record) tell(community, record, hub);
  },
  tick(hub, since, now) {
    const due = (at: number) => since < at && at <= now;
    for (const community of communitiesIn(hub.world).values()) {
      for (const record of community.events.values()) remind(community, record, due, hub);
    }
    releaseRooms(hub, now);
  },
};
