// The calls between two friends, and the entry that each call leaves in their conversation.
import type { CallEvent } from '../../src/vocabulary/callRows';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { number, text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import { runningCall } from '../rooms/callRooms';
import { part, type World } from '../world';
import { dmKey, shelfOf } from './chatRecords';
import type { TimeSpan } from './threads';

/** One person's report on a call. */
interface Report {
  readonly outcome: CallEvent['outcome'];
  /** When the two were connected. */
  readonly from: number;
  readonly until: number;
}

/** One invitation to a call between two friends, and what became of it. */
export interface CallRecord {
  readonly roomId: string;
  readonly callerId: string;
  readonly calleeId: string;
  readonly kind: CallEvent['kind'];
  readonly startedAt: number;
  /** Identifies the ring on the callee's phone, whether it came over the socket or as a push. */
  readonly callTag: string;
  /** With it, a phone declines the call without being signed in. */
  readonly declineNonce: string;
  /** The first answer ends the ringing; later ones don't count. */
  ring: 'on' | 'answered' | 'declined' | 'given-up';
  /** When the last push message for it was sent. */
  pushedAt: number;
  /** How long the caller has been gone while it rings. */
  awayMs: number;
  /** By user id. */
  readonly reports: Map<string, Report>;
  /** The entry as last sent to both people. */
  event?: CallEvent;
}

/** Calls between two friends, by room id. */
export const callsIn = part((_: World) => new Map<string, CallRecord>());

/** How long the report of one side waits for that of the other, which may know better. */
const SETTLE_MS = 1000;
const OUTCOMES: readonly CallEvent['outcome'][] = ['missed', 'declined', 'answered'];

/** Contains the room, as two people who call each other at once are in two. */
export const directCallKey = (me: string, friend: string, roomId: string): string =>
  `${dmKey(me, friend)}:${roomId}`;

export const isCallBetween = (key: string, me: string, friend: string): boolean =>
  key.startsWith(`${dmKey(me, friend)}:`);

/** The calls between two people that fall into a page of their conversation. */
export function callEvents(world: World, people: readonly string[], { from, until }: TimeSpan): CallEvent[] {
  return [...callsIn(world).values()].flatMap(({ callerId, calleeId, event }) =>
    event && people.includes(callerId) && people.includes(calleeId) && from <= event.ts && event.ts < until
      ? [event]
      : [],
  );
}

/** For an unanswered call the callee's report counts first: only they know if it was declined or never seen. */
function eventOf({ callerId, calleeId, kind, startedAt, reports, event }: CallRecord): CallEvent {
  const talked = [...reports.values()].filter(({ outcome }) => outcome === 'answered');
  const unanswered = (reports.get(calleeId) ?? reports.get(callerId))?.outcome ?? 'missed';
  // The two were connected only until the first of them left.
  const until = Math.min(...talked.map((report) => report.until));
  const from = Math.min(...talked.map((report) => report.from));
  return {
    id: event?.id ?? newId(),
    ts: startedAt,
    callerId,
    calleeId,
    kind,
    ...(talked.length
      ? { outcome: 'answered', durationSec: Math.round((until - from) / 1000) }
      : { outcome: unanswered, durationSec: 0 }),
  };
}

/** Sends both people the result of a call once it is certain. */
function conclude(call: CallRecord, hub: Hub): void {
  const { callerId, calleeId, roomId, ring, reports } = call;
  const event = eventOf(call);
  if (event.outcome === call.event?.outcome) return;
  // An answered call isn't over while one person is still in it: the other may come back. The report of a device that
  // declined too late doesn't end it either.
  const isOn = runningCall(directCallKey(callerId, calleeId, roomId), hub) !== undefined;
  if ((ring === 'answered' || event.outcome === 'answered') && isOn) return;
  const reportedAt = Math.max(...Array.from(reports.values(), ({ until }) => until));
  if (reports.size < 2 && hub.world.now() - reportedAt < SETTLE_MS) return;
  call.event = event;
  shelfOf(hub.world.accounts.get(callerId)!).hidden.delete(calleeId);
  shelfOf(hub.world.accounts.get(calleeId)!).hidden.delete(callerId);
  hub.push([callerId, calleeId], { type: 'call-event', event });
}

/** Concludes the calls that only one side has reported, as the other may never do so. */
export function concludeReported(hub: Hub): void {
  for (const call of callsIn(hub.world).values()) if (call.reports.size > 0) conclude(call, hub);
}

/** Reports a missed call in place of a caller who is gone. */
export function noteMissed({ callerId, reports }: CallRecord, now: number): void {
  if (!reports.has(callerId)) reports.set(callerId, { outcome: 'missed', from: now, until: now });
}

/** Each side reports how the call went every time it leaves. */
export function takeReport(from: Client, frame: Frame, hub: Hub): void {
  const me = from.account.id;
  const call = callsIn(hub.world).get(text(frame, 'roomId'));
  const outcome = OUTCOMES.find((o) => o === frame.outcome);
  const both = [me, text(frame, 'withUserId')];
  if (!call || !outcome || !both.includes(call.callerId) || !both.includes(call.calleeId)) return;
  const until = hub.world.now();
  const start = until - 1000 * Math.max(0, number(frame, 'durationSec') ?? 0);
  const before = call.reports.get(me);
  if (before?.outcome !== 'answered') call.reports.set(me, { outcome, from: start, until });
  // A second device, or an app that was restarted, knows only the last part of the call.
  else if (outcome === 'answered') {
    call.reports.set(me, { outcome, from: Math.min(before.from, start), until });
  }
  conclude(call, hub);
}
