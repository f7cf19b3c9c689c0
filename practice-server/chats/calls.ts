import type { Frame } from '../../src/vocabulary/chat/outbox';
import { RING_TIMEOUT_MS } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import { cardOf } from '../people/accounts';
import { sessionsOf } from '../people/sessions';
import { type Call, callOf, enterCall, leaveCall } from '../rooms/callRooms';
import { dropCallback } from './callbacks';
import { type CallRecord, callsIn, concludeReported, directCallKey, log, noteMissed } from './callRecords';
import { friendOf } from './chatRecords';

/** For how long a caller whose line broke is expected back before the ringing ends. */
const CALLER_GRACE_MS = 8000;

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

/** The ringing ends when the caller has closed the app, which says nothing of it. */
function followCaller(call: CallRecord, passed: number, hub: Hub): void {
  const isThere = hub.clientsOf(call.callerId).some((client) => callOf(client)?.roomId === call.roomId);
  call.awayMs = isThere ? 0 : call.awayMs + passed;
  if (call.awayMs < CALLER_GRACE_MS) return;
  call.ring = 'over';
  noteMissed(call, hub.world.now());
  hub.push([call.calleeId], cancelled(call));
}

export const calls: Concern = {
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
        reports: new Map(),
        ring: 'on',
        awayMs: 0,
      };
      call.ring = 'on';
      call.awayMs = 0;
      callsIn(hub.world).set(roomId, call);
      dropCallback(them.id, me, hub);
      hub.push([them.id], invitation(call, hub));
      from.send({ type: 'call-invite-reach', toUserId, roomId, reach: reachOf(them.id, hub) });
    },
    'call-cancel'(from, frame, hub) {
      const call = callFrom(from.account.id, text(frame, 'toUserId'), text(frame, 'roomId'), hub);
      if (!call || call.ring === 'over') return;
      // Who accepts at this very moment waits for nobody.
      if (call.ring === 'on') call.ring = 'over';
      hub.push([call.calleeId], cancelled(call));
    },
    'call-decline'(from, frame, hub) {
      const byUserId = from.account.id;
      const call = callFrom(text(frame, 'toUserId'), byUserId, text(frame, 'roomId'), hub);
      if (call?.ring !== 'on') return;
      call.ring = 'over';
      const { callerId, roomId } = call;
      hub.push([callerId], { type: 'call-declined', byUserId, roomId });
      hub.pushOthers(from, { type: 'call-taken', roomId });
    },
    'call-log': log,
    'dm-call-join'(from, frame, hub) {
      const me = from.account.id;
      const friend = friendOf(from.account, text(frame, 'withUserId'), hub.world)?.id;
      const roomId = text(frame, 'roomId');
      if (!friend || !roomId) return;
      const call = callFrom(friend, me, roomId, hub);
      // Another device has declined, or the caller has given up, and this one hadn't heard of it.
      if (call?.ring === 'over') return from.send(cancelled(call));
      if (callFrom(me, friend, roomId, hub)?.ring === 'over') {
        return from.send({ type: 'call-no-answer', toUserId: friend, roomId });
      }
      if (call?.ring === 'on') {
        call.ring = 'answered';
        hub.pushOthers(from, { type: 'call-taken', roomId });
      }
      enterCall(from, directCall(me, friend, roomId), hub);
    },
    'dm-call-leave'(from, frame, hub) {
      const isWith = directCallKey(from.account.id, text(frame, 'withUserId'));
      if (callOf(from)?.key.startsWith(isWith)) leaveCall(from, hub);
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
      if (call.ring === 'on') followCaller(call, now - since, hub);
    }
    concludeReported(hub);
  },
};
