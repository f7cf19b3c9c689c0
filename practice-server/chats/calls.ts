import type { CallEvent } from '../../src/vocabulary/callRows';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { RING_TIMEOUT_MS } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import { type Account, cardOf } from '../people/accounts';
import { sessionsOf } from '../people/sessions';
import { type Call, enterCall, leaveCall, runningCall } from '../rooms/callRooms';
import { part, type World } from '../world';
import { dmKey } from './chatRecords';
import type { TimeSpan } from './threads';

/** What one of the two says of a call. */
interface Report {
  readonly outcome: CallEvent['outcome'];
  /** From when to when they were connected. */
  readonly from: number;
  readonly until: number;
}

/** One invitation to a call between two friends, and what became of it. */
interface CallRecord {
  readonly roomId: string;
  readonly callerId: string;
  readonly calleeId: string;
  readonly kind: CallEvent['kind'];
  readonly startedAt: number;
  /** Names the ring on the phone it rings at, whichever way it came there. */
  readonly callTag: string;
  ringing: boolean;
  /** By who gave them. */
  readonly reports: Map<string, Report>;
  /** As both people were told. */
  event?: CallEvent;
}

/** By room. */
const callsIn = part((_: World) => new Map<string, CallRecord>());
/** Who wants to be called back, and by whom. */
const callbacksIn = part((_: World): { fromUserId: string; toUserId: string; at: number }[] => []);

/** How long the word of one side waits for that of the other, who may know better. */
const SETTLE_MS = 1000;
const OUTCOMES: readonly CallEvent['outcome'][] = ['missed', 'declined', 'answered'];

/** The calls between two people that fall into a page of their conversation. */
export function callEvents(world: World, people: readonly string[], { from, until }: TimeSpan): CallEvent[] {
  return [...callsIn(world).values()].flatMap(({ callerId, calleeId, event }) =>
    event && people.includes(callerId) && people.includes(calleeId) && from <= event.ts && event.ts < until
      ? [event]
      : [],
  );
}

const friendOf = (me: Account, id: string, hub: Hub): Account | undefined =>
  me.friends.has(id) ? hub.world.accounts.get(id) : undefined;

/** How a person can be rung at the moment. */
function reachOf(userId: string, hub: Hub): string {
  if (hub.isOnline(userId)) return 'online';
  return sessionsOf(userId, hub).some((s) => s.push) ? 'push' : 'none';
}

const ring = (call: CallRecord, hub: Hub): Frame => ({
  type: 'call-invite-in',
  from: cardOf(hub.world.accounts.get(call.callerId)!),
  roomId: call.roomId,
  kind: call.kind,
  callTag: call.callTag,
});

/** Ends the ringing; false when this room was not ringing for these two. */
function stopRinging(roomId: string, callerId: string, calleeId: string, hub: Hub): boolean {
  const call = callsIn(hub.world).get(roomId);
  if (!call?.ringing || call.callerId !== callerId || call.calleeId !== calleeId) return false;
  call.ringing = false;
  return true;
}

const directCall = (me: string, friend: string, roomId: string): Call => ({
  key: dmKey(me, friend),
  roomId,
  audience: () => [me, friend],
  state: (reader, participantIds) => ({
    type: 'dm-call-state',
    withUserId: reader === me ? friend : me,
    roomId,
    participantIds,
  }),
});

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
  const { callerId, calleeId, roomId, reports } = call;
  const event = eventOf(call);
  if (event.outcome === call.event?.outcome) return;
  // Whoever has left may come back as long as the other is there.
  const isOn = runningCall(dmKey(callerId, calleeId), hub)?.roomId === roomId;
  if (event.outcome === 'answered' && isOn) return;
  const reportedAt = Math.max(...Array.from(reports.values(), ({ until }) => until));
  if (reports.size < 2 && hub.world.now() - reportedAt < SETTLE_MS) return;
  call.event = event;
  hub.push([callerId, calleeId], { type: 'call-event', event });
}

/** Both sides report how a call went, each time that they leave it. */
function log(from: Client, frame: Frame, hub: Hub): void {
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

function callbackList(me: Account, hub: Hub, fresh: string[] = []): Frame {
  const requests = callbacksIn(hub.world)
    .filter((r) => r.toUserId === me.id && me.friends.has(r.fromUserId))
    .map(({ fromUserId, at }) => ({ fromUserId, at }));
  return { type: 'callback-requests', requests, fresh };
}

function dropCallback(fromUserId: string, me: Account, hub: Hub): void {
  const callbacks = callbacksIn(hub.world);
  const at = callbacks.findIndex((r) => r.fromUserId === fromUserId && r.toUserId === me.id);
  if (at < 0) return;
  callbacks.splice(at, 1);
  hub.push([me.id], callbackList(me, hub));
}

export const calls: Concern = {
  features: { callbackRequests: true },
  frames: {
    'call-invite'(from, frame, hub) {
      const me = from.account;
      const roomId = text(frame, 'roomId');
      const toUserId = text(frame, 'toUserId');
      const them = friendOf(me, toUserId, hub);
      const known = callsIn(hub.world).get(roomId);
      if (!them || !roomId || (known && (known.callerId !== me.id || known.calleeId !== them.id))) {
        return from.send({ type: 'call-invite-reach', toUserId, roomId, reach: 'none' });
      }
      const call: CallRecord = known ?? {
        roomId,
        callerId: me.id,
        calleeId: them.id,
        kind: frame.kind === 'video' ? 'video' : 'voice',
        startedAt: hub.world.now(),
        callTag: newId(),
        reports: new Map(),
        ringing: true,
      };
      call.ringing = true;
      callsIn(hub.world).set(roomId, call);
      dropCallback(them.id, me, hub);
      hub.push([them.id], ring(call, hub));
      from.send({ type: 'call-invite-reach', toUserId, roomId, reach: reachOf(them.id, hub) });
    },
    'call-cancel'(from, frame, hub) {
      const fromUserId = from.account.id;
      const [roomId, callee] = [text(frame, 'roomId'), text(frame, 'toUserId')];
      if (stopRinging(roomId, fromUserId, callee, hub)) {
        hub.push([callee], { type: 'call-cancelled', roomId, fromUserId });
      }
    },
    'call-decline'(from, frame, hub) {
      const byUserId = from.account.id;
      const [roomId, caller] = [text(frame, 'roomId'), text(frame, 'toUserId')];
      if (!stopRinging(roomId, caller, byUserId, hub)) return;
      hub.push([caller], { type: 'call-declined', byUserId, roomId });
      hub.pushOthers(from, { type: 'call-taken', roomId });
    },
    'call-log': log,
    'dm-call-join'(from, frame, hub) {
      const me = from.account.id;
      const friend = friendOf(from.account, text(frame, 'withUserId'), hub)?.id;
      const roomId = text(frame, 'roomId');
      if (!friend || !roomId) return;
      if (stopRinging(roomId, friend, me, hub)) hub.pushOthers(from, { type: 'call-taken', roomId });
      const call = runningCall(dmKey(me, friend), hub) ?? directCall(me, friend, roomId);
      enterCall(from, call, hub);
    },
    'dm-call-leave'(from, frame, hub) {
      leaveCall(from, hub, dmKey(from.account.id, text(frame, 'withUserId')));
    },
    'callback-request'(from, frame, hub) {
      const fromUserId = from.account.id;
      const them = friendOf(from.account, text(frame, 'toUserId'), hub);
      if (!them) return;
      dropCallback(fromUserId, them, hub);
      callbacksIn(hub.world).push({ fromUserId, toUserId: them.id, at: hub.world.now() });
      hub.push([them.id], callbackList(them, hub, [fromUserId]));
      from.send({ type: 'callback-request-sent', toUserId: them.id });
    },
    'callback-dismiss': (from, frame, hub) => dropCallback(text(frame, 'fromUserId'), from.account, hub),
  },
  welcome(client, hub) {
    const me = client.account;
    client.send(callbackList(me, hub));
    const since = hub.world.now() - RING_TIMEOUT_MS;
    for (const call of callsIn(hub.world).values()) {
      if (call.calleeId === me.id && call.ringing && call.startedAt > since) client.send(ring(call, hub));
    }
  },
  tick(hub) {
    for (const call of callsIn(hub.world).values()) if (call.reports.size > 0) conclude(call, hub);
  },
};
