import type { Frame } from '../../src/vocabulary/chat/outbox';
import { RING_TIMEOUT_MS } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { text } from '../fields';
import { json, withFields } from '../http/routes';
import type { Hub } from '../hub';
import { newId, newToken } from '../ids';
import { cardOf } from '../people/accounts';
import { sendPush } from '../people/pushMessages';
import { sessionsOf } from '../people/sessions';
import { type Call, callOf, enterCall, isNewCall, leaveCall } from '../rooms/callRooms';
import { dropCallback } from './callbacks';
import {
  type CallRecord,
  callsIn,
  concludeReported,
  directCallKey,
  isCallBetween,
  noteMissed,
  takeReport,
} from './callRecords';
import { friendOf } from './chatRecords';

/** How long a disconnected caller may take to come back before the ringing ends. */
const CALLER_GRACE_MS = 8000;
/** Android stops a browser some seconds after each push message, and the ring with it. */
const PUSH_EVERY_MS = 5000;

/** How a person can be rung at the moment. */
function reachOf(userId: string, hub: Hub): string {
  if (hub.isOnline(userId)) return 'online';
  return sessionsOf(userId, hub).some((s) => s.push) ? 'push' : 'none';
}

const invitation = (call: CallRecord, hub: Hub): Frame => ({
  type: 'call-invite-in',
  from: cardOf(hub.world.accounts.get(call.callerId)!),
  roomId: call.roomId,
  kind: call.kind,
  callTag: call.callTag,
});

const cancelled = ({ roomId, callerId }: CallRecord): Frame => ({
  type: 'call-cancelled',
  roomId,
  fromUserId: callerId,
});

/** Sent to the callee's other devices when one of them has answered or declined. */
const taken = ({ roomId }: CallRecord): Frame => ({ type: 'call-taken', roomId });

const declined = ({ roomId, calleeId }: CallRecord): Frame => ({
  type: 'call-declined',
  byUserId: calleeId,
  roomId,
});

/** The answer to a device that joins a call without knowing that it is over; undefined while the call goes on. */
function endFor(userId: string, call: CallRecord, hub: Hub): Frame | undefined {
  const { ring, roomId, calleeId } = call;
  const wasCalled = userId === calleeId;
  if (ring === 'declined') return wasCalled ? taken(call) : declined(call);
  if (wasCalled) return ring === 'given-up' ? cancelled(call) : undefined;
  const isOver = ring === 'given-up' || wasAwaitedInVain(call, hub);
  return isOver ? { type: 'call-no-answer', toUserId: calleeId, roomId } : undefined;
}

/** Whether the callee accepted while the caller was disconnected, and left before the caller came back. */
function wasAwaitedInVain({ ring, reports, callerId, calleeId, roomId }: CallRecord, hub: Hub): boolean {
  if (ring !== 'answered' || reports.size > 0) return false;
  const account = hub.world.accounts.get(calleeId)!;
  return isNewCall(directCallKey(callerId, calleeId, roomId), { account }, hub);
}

/** The call in this room, if it is one from this person to that one. */
function callFrom(callerId: string, calleeId: string, roomId: string, hub: Hub): CallRecord | undefined {
  const call = callsIn(hub.world).get(roomId);
  return call?.callerId === callerId && call.calleeId === calleeId ? call : undefined;
}

const directCall = (me: string, friend: string, roomId: string): Call => ({
  key: directCallKey(me, friend, roomId),
  roomId,
  audience: () => [me, friend],
  state: (reader, participantIds) => ({
    type: 'dm-call-state',
    withUserId: reader === me ? friend : me,
    roomId,
    participantIds,
  }),
});

function ringByPush(call: CallRecord, hub: Hub): void {
  call.pushedAt = hub.world.now();
  sendPush(call.calleeId, { t: 'call', c: call.callTag, d: call.declineNonce }, hub);
}

function ringOnByPush(call: CallRecord, now: number, hub: Hub): void {
  if (call.ring !== 'on' || now - call.startedAt >= RING_TIMEOUT_MS) return;
  if (now - call.pushedAt >= PUSH_EVERY_MS) ringByPush(call, hub);
}

/** Ends the ringing, also on phones that were rung by a push message. */
function endRing(call: CallRecord, how: Exclude<CallRecord['ring'], 'on'>, hub: Hub): void {
  call.ring = how;
  sendPush(call.calleeId, { t: 'dismiss', c: call.callTag }, hub);
}

/** Ends the ringing after the caller has closed the app, which no frame reports. */
function followCaller(call: CallRecord, passed: number, hub: Hub): void {
  const isThere = hub.clientsOf(call.callerId).some((client) => callOf(client)?.roomId === call.roomId);
  call.awayMs = isThere ? 0 : call.awayMs + passed;
  if (call.awayMs < CALLER_GRACE_MS) return;
  endRing(call, 'given-up', hub);
  noteMissed(call, hub.world.now());
  hub.push([call.calleeId], cancelled(call));
}

/** After two calls at once, whoever joins the friend's call no longer calls them, and nobody has missed one. */
function forgetCrossed(me: string, friend: string, hub: Hub): void {
  for (const call of callsIn(hub.world).values()) {
    if (call.ring !== 'on' || call.callerId !== me || call.calleeId !== friend) continue;
    endRing(call, 'answered', hub);
    callsIn(hub.world).delete(call.roomId);
    hub.push([friend], taken(call));
  }
}

export const calls: Concern = {
  routes: {
    /** From a phone that was rung by a push message, and whose person declined without opening the app. */
    'POST /call/decline': withFields(({ nonce }, hub) => {
      const call = [...callsIn(hub.world).values()].find(({ declineNonce }) => declineNonce === nonce);
      if (call?.ring !== 'on') return json({ ok: false }, 404);
      endRing(call, 'declined', hub);
      hub.push([call.callerId], declined(call));
      hub.push([call.calleeId], taken(call));
      return json({ ok: true });
    }),
  },
  frames: {
    'call-invite'(from, frame, hub) {
      const me = from.account;
      const roomId = text(frame, 'roomId');
      const toUserId = text(frame, 'toUserId');
      const them = friendOf(me, toUserId, hub.world);
      const isTaken = callsIn(hub.world).has(roomId) && !callFrom(me.id, toUserId, roomId, hub);
      if (!them || !roomId || isTaken) {
        return from.send({ type: 'call-invite-reach', toUserId, roomId, reach: 'none' });
      }
      const call: CallRecord = callsIn(hub.world).get(roomId) ?? {
        roomId,
        callerId: me.id,
        calleeId: them.id,
        kind: frame.kind === 'video' ? 'video' : 'voice',
        startedAt: hub.world.now(),
        callTag: newId(),
        declineNonce: newToken(),
        reports: new Map(),
        ring: 'on',
        pushedAt: 0,
        awayMs: 0,
      };
      call.ring = 'on';
      call.awayMs = 0;
      callsIn(hub.world).set(roomId, call);
      dropCallback(them.id, me, hub);
      hub.push([them.id], invitation(call, hub));
      ringByPush(call, hub);
      from.send({ type: 'call-invite-reach', toUserId, roomId, reach: reachOf(them.id, hub) });
    },
    'call-cancel'(from, frame, hub) {
      const call = callFrom(from.account.id, text(frame, 'toUserId'), text(frame, 'roomId'), hub);
      if (call?.ring !== 'on' && call?.ring !== 'answered') return;
      // Also sent after an answer: a callee who accepts at this very moment would otherwise wait for nobody.
      if (call.ring === 'on') endRing(call, 'given-up', hub);
      hub.push([call.calleeId], cancelled(call));
    },
    'call-decline'(from, frame, hub) {
      const call = callFrom(text(frame, 'toUserId'), from.account.id, text(frame, 'roomId'), hub);
      if (call?.ring !== 'on') return;
      endRing(call, 'declined', hub);
      hub.push([call.callerId], declined(call));
      hub.pushOthers(from, taken(call));
    },
    'call-log': takeReport,
    'dm-call-join'(from, frame, hub) {
      const me = from.account.id;
      const friend = friendOf(from.account, text(frame, 'withUserId'), hub.world)?.id;
      const roomId = text(frame, 'roomId');
      if (!friend || !roomId) return;
      const call = callFrom(friend, me, roomId, hub) ?? callFrom(me, friend, roomId, hub);
      const end = call && endFor(me, call, hub);
      if (end) return from.send(end);
      if (call?.ring === 'on' && call.calleeId === me) {
        endRing(call, 'answered', hub);
        hub.pushOthers(from, taken(call));
        forgetCrossed(me, friend, hub);
      }
      enterCall(from, directCall(me, friend, roomId), hub);
    },
    'dm-call-leave'(from, frame, hub) {
      const call = callOf(from);
      if (call && isCallBetween(call.key, from.account.id, text(frame, 'withUserId'))) leaveCall(from, hub);
    },
  },
  welcome(client, hub) {
    const me = client.account;
    const since = hub.world.now() - RING_TIMEOUT_MS;
    for (const call of callsIn(hub.world).values()) {
      if (call.calleeId === me.id && call.ring === 'on' && call.startedAt > since) {
        client.send(invitation(call, hub));
      }
    }
  },
  admits(roomId, userId, hub) {
    const call = callsIn(hub.world).get(roomId);
    return call && (userId === call.callerId || userId === call.calleeId);
  },
  tick(hub, since, now) {
    for (const call of callsIn(hub.world).values()) {
      // The caller enters the call just after the invitation, and a test may have moved the clock just before it.
      if (call.ring === 'on') followCaller(call, now - Math.max(since, call.startedAt), hub);
      ringOnByPush(call, now, hub);
    }
    concludeReported(hub);
  },
};
