// The calls between two friends, and what is left of each in their conversation.
import type { CallEvent } from '../../src/vocabulary/callRows';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { number, text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import { runningCall } from '../rooms/callRooms';
import { part, type World } from '../world';
import { dmKey, shelfOf } from './chatRecords';
import type { TimeSpan } from './threads';

/** What one of the two says of a call. */
interface Report {
  readonly outcome: CallEvent['outcome'];
  /** From when to when they were connected. */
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
  /** Names the ring on the phone it rings at, whichever way it came there. */
  readonly callTag: string;
  /** Whatever was heard first ends the ringing, and holds. */
  ring: 'on' | 'answered' | 'declined' | 'given-up';
  /** For how long the caller has not been there while it rings. */
  awayMs: number;
  /** By who gave them. */
  readonly reports: Map<string, Report>;
  /** As both people were told. */
  event?: CallEvent;
}

/** By room. */
export const callsIn = part((_: World) => new Map<string, CallRecord>());

/** How long the word of one side waits for that of the other, who may know better. */
const SETTLE_MS = 1000;
const OUTCOMES: readonly CallEvent['outcome'][] = ['missed', 'declined', 'answered'];

/** Two people may be in two rooms at once, when each has called the other. Without a room it begins all their keys. */
export const directCallKey = (me: string, friend: string, roomId = ''): string =>
  `${dmKey(me, friend)}:${roomId}`;

/** The calls between two people that fall into a page of their conversation. */
export function callEvents(world: World, people: readonly string[], { from, until }: TimeSpan): CallEvent[] {
  return [...callsIn(world).values()].flatMap(({ callerId, calleeId, event }) =>
    event && people.includes(callerId) && people.includes(calleeId) && from <= event.ts && event.ts < until
      ? [event]
      : [],
  );
}

/** Who was called knows best whether they declined or never saw it. */
function eventOf({ callerId, calleeId, kind, startedAt, reports, event }: CallRecord): CallEvent {
  const talked = [...reports.values()].filter(({ outcome }) => outcome === 'answered');
  const unanswered = (reports.get(calleeId) ?? reports.get(callerId))?.outcome ?? 'missed';
  // Who stays behind when the other has gone talks to nobody.
  const until = Math.min(...talked.map((report) => report.until));
  const from = Math.min(...talked.map((report) => report.from));
  return {
    ...{ id: event?.id ?? newId(), ts: startedAt, callerId, calleeId, kind },
    ...(talked.length
      ? { outcome: 'answered', durationSec: Math.round((until - from) / 1000) }
      : { outcome: unanswered, durationSec: 0 }),
  };
}

/** Tells both people how a call went, once that is certain. */
function conclude(call: CallRecord, hub: Hub): void {
  const { callerId, calleeId, roomId, ring, reports } = call;
  const event = eventOf(call);
  if (event.outcome === call.event?.outcome) return;
  // Whoever has left may come back as long as the other is there, and a device that declined too late says nothing.
  const isOn = runningCall(directCallKey(callerId, calleeId, roomId), hub) !== undefined;
  if ((ring === 'answered' || event.outcome === 'answered') && isOn) return;
  const reportedAt = Math.max(...Array.from(reports.values(), ({ until }) => until));
  if (reports.size < 2 && hub.world.now() - reportedAt < SETTLE_MS) return;
  call.event = event;
  shelfOf(hub.world.accounts.get(callerId)!).hidden.delete(calleeId);
  shelfOf(hub.world.accounts.get(calleeId)!).hidden.delete(callerId);
  hub.push([callerId, calleeId], { type: 'call-event', event });
}

/** For calls of which one side has spoken, and the other may never do so. */
export function concludeReported(hub: Hub): void {
  for (const call of callsIn(hub.world).values()) if (call.reports.size > 0) conclude(call, hub);
}

/** Stands for the word of a caller who is gone. */
export function noteMissed({ callerId, reports }: CallRecord, now: number): void {
  if (!reports.has(callerId)) reports.set(callerId, { outcome: 'missed', from: now, until: now });
}

/** Both sides report how a call went, each time that they leave it. */
export function log(from: Client, frame: Frame, hub: Hub): void {
  const me = from.account.id;
  const call = callsIn(hub.world).get(text(frame, 'roomId'));
  const outcome = OUTCOMES.find((o) => o === frame.outcome);
  const both = [me, text(frame, 'withUserId')];
  if (!call || !outcome || !both.includes(call.callerId) || !both.includes(call.calleeId)) return;
  const until = hub.world.now();
  const start = until - 1000 * Math.max(0, number(frame, 'durationSec') ?? 0);
  const before = call.reports.get(me);
  if (before?.outcome !== 'answered') call.reports.set(me, { outcome, from: start, until });
  // On a second device, or after a new start, they know of the last part only.
  else if (outcome === 'answered') {
    call.reports.set(me, { outcome, from: Math.min(before.from, start), until });
  }
  conclude(call, hub);
}
