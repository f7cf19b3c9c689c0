import { beforeEach, describe, expect, test, vi } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import type { Frame } from '../vocabulary/chat/outbox';
import { type CallInvites, createCallInvites } from './callInvites';
import {
  callLogRosterUpdate,
  concludedCallLog,
  type LiveCallLog,
  remoteDeclinedCallLog,
  ringToAutoDecline,
  ringToTimeOut,
} from './callLog';

const ME = 'me';
let sent: Frame[];
let calls: CallInvites;
const onCallCancelled = vi.fn();
const onCallbackRequested = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  sent = [];
  calls = createCallInvites({
    send: (frame) => sent.push(frame) > 0,
    selfId: () => ME,
    clock: createFakeClock(),
    onCallCancelled,
    onCallbackRequested,
  });
});

const receive = (frame: Frame) => calls.handle(calls.frames[frame.type]!(frame) as Frame);
const ring = (userId: string, roomId: string, more: object = {}) =>
  receive({ type: 'call-invite-in', from: { userId }, roomId, ...more });
const ringing = () => calls.api.incomingCall;

describe('a ring', () => {
  test('is a voice call by default, and is replaced only by a new ring of the same caller', () => {
    ring('ann', 'r1', { callTag: '' });
    expect(ringing()).toMatchObject({ from: { userId: 'ann' }, roomId: 'r1', kind: 'voice' });
    expect(ringing()).not.toHaveProperty('callTag');
    ring('ben', 'r2', { kind: 'video' });
    const log = { direction: 'incoming', kind: 'video', outcome: 'missed', durationSec: 0 };
    expect(sent).toEqual([
      { type: 'call-decline', toUserId: 'ben', roomId: 'r2' },
      { type: 'call-log', withUserId: 'ben', roomId: 'r2', ...log },
    ]);
    ring('ann', 'r3');
    expect([ringing()?.roomId, sent.length]).toEqual(['r3', 2]);
  });

  test('is ignored when it belongs to the call that already runs here', () => {
    ring('ann', 'r1');
    calls.api.sendDmCallJoin('ann', 'r1');
    ring('ann', 'r1');
    expect([ringing(), sent.length]).toEqual([null, 1]);
  });

  test('ends when its caller gives up or another device answers', () => {
    ring('ann', 'r1');
    calls.handle({ type: 'call-cancelled', roomId: 'r1', fromUserId: 'ben' });
    calls.handle({ type: 'call-taken', roomId: 'r2' });
    expect(ringing()).not.toBeNull();
    calls.handle({ type: 'call-cancelled', roomId: 'r1', fromUserId: 'ann' });
    expect([ringing(), onCallCancelled.mock.calls]).toEqual([null, [['ann', 'r1', 'voice']]]);
  });
});

test('a running call is joined again on each connection, until the person leaves it', () => {
  const joins = () => sent.filter((f) => f.type === 'dm-call-join').length;
  calls.api.sendDmCallJoin('ann', 'r1');
  calls.api.sendDmCallLeave('ben');
  calls.handle({ type: 'auth-ok' });
  calls.api.sendDmCallLeave('ann');
  calls.handle({ type: 'auth-ok' });
  expect(joins()).toBe(2);
});

test('the history of calls is in order, with each call once', () => {
  const event = (id: string, ts: number, outcome = 'missed') => ({
    id,
    ts,
    callerId: ME,
    calleeId: 'ann',
    outcome,
  });
  calls.handle({ type: 'call-event', event: event('b', 2) });
  calls.handle({ type: 'call-event', event: event('b', 9) });
  calls.handle({ type: 'call-event', event: event('a', 1) });
  const before = calls.api;
  calls.handle({ type: 'dm-history', withUserId: 'ann', callEvents: [] });
  expect(calls.api).toBe(before);
  calls.handle({ type: 'dm-history', withUserId: 'ann', callEvents: [event('b', 2, 'answered')] });
  expect(calls.api.callEvents.get('ann')).toEqual([event('a', 1), event('b', 2, 'answered')]);
});

test('calls and requests to call back go with the friendship', () => {
  const state = (withUserId: string, participantIds: string[]) =>
    calls.handle({ type: 'dm-call-state', withUserId, roomId: 'r', participantIds });
  state('ann', ['ann']);
  state('ben', ['ben']);
  calls.handle({ type: 'callback-requests', requests: [{ fromUserId: 'ben', at: 1 }], fresh: ['ben', 'x'] });
  expect(onCallbackRequested.mock.calls).toEqual([['ben']]);
  calls.handle({ type: 'friend-list', friends: [{ userId: 'ann' }] });
  const { dmCalls, callbackRequests } = calls.api;
  expect([[...dmCalls.keys()], callbackRequests]).toEqual([['ann'], []]);
  state('ben', []);
  expect(calls.api.dmCalls).toBe(dmCalls);
});

test('a friend’s call is over once nobody is in it, whether or not the server names its room', () => {
  const inCall = (roomId: unknown, participantIds: readonly string[] = []) => {
    receive({ type: 'dm-call-state', withUserId: 'ann', roomId, participantIds });
    return calls.api.dmCalls.has('ann');
  };
  for (const roomId of ['r', '', null, undefined]) {
    inCall('r', ['ann']);
    expect([inCall('earlier'), inCall(roomId)]).toEqual([true, false]);
  }
  // Whoever joined it would meet strangers in the room without a name.
  expect(inCall('', ['ann'])).toBe(false);
});

describe('the record of a call', () => {
  const log: LiveCallLog = {
    withUserId: 'ann',
    roomId: 'r',
    direction: 'outgoing',
    kind: 'voice',
    metAt: null,
    talkingSince: null,
    group: false,
  };
  test.each([
    ['an answered call, rounded up', { metAt: 1, talkingSince: 500 }, ['answered', 60]],
    ['a clock that was set back', { metAt: 1, talkingSince: 90_000 }, ['answered', 0]],
    ['devices that could not be connected', { metAt: 1 }, ['answered', 0]],
    ['nobody came', {}, ['missed', 0]],
    ['joined a call that others had left', { joined: true }, null],
    ['an invitation that never connected', { direction: 'incoming' }, null],
    ['a call that became a group’s', { metAt: 1, group: true }, null],
  ] as const)('%s', (_, change, expected) => {
    const record = concludedCallLog({ ...log, ...change }, 60_000);
    expect(record && [record.outcome, record.durationSec]).toEqual(expected);
  });

  test('follows who is in the room', () => {
    expect(callLogRosterUpdate(log, 0, 7)).toBeNull();
    expect(callLogRosterUpdate(log, 1, 7)).toEqual({ metAt: 7, group: false });
    expect(callLogRosterUpdate({ metAt: 7, group: false }, 2, 9)).toEqual({
      metAt: 7,
      group: true,
    });
  });

  test('says declined only for the call that rang', () => {
    expect(remoteDeclinedCallLog(log, 'r')?.outcome).toBe('declined');
    expect(remoteDeclinedCallLog(log, 'other')).toBeNull();
    expect(remoteDeclinedCallLog({ ...log, metAt: 1 }, 'r')).toBeNull();
  });
});

test('a ring during a call is declined at once; without a call it runs out', () => {
  const call = { from: { userId: 'ann' }, roomId: 'r', kind: 'voice' } as const;
  expect([ringToAutoDecline(call, true), ringToAutoDecline(call, false)]).toEqual([call, null]);
  expect([ringToTimeOut(call, true), ringToTimeOut(call, false)]).toEqual([null, call]);
});
