import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Practice, startPractice } from '../practiceDevice';
import { calls } from './calls';
import { groupsIn } from './chatRecords';

let practice: Practice;
beforeEach(async () => {
  practice = await startPractice();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await practice.end();
});

const log = (withUserId: string, direction: string, outcome: string, durationSec = 0) => ({
  withUserId,
  roomId: 'room',
  direction,
  kind: 'voice',
  outcome,
  durationSec,
});

test('a call rings on every device of the other person, and stops on all when one answers', async () => {
  const [ada, phone, tablet] = [
    await practice.join('ada'),
    await practice.join('ben'),
    await practice.join('ben'),
  ];
  ada.send('call-invite', { toUserId: phone.id, roomId: 'room', kind: 'video' });
  expect(await ada.next('call-invite-reach')).toMatchObject({ reach: 'online' });
  expect(await tablet.next('call-invite-in')).toMatchObject({ kind: 'video', from: { userId: ada.id } });
  ada.send('dm-call-join', { withUserId: phone.id, roomId: 'room' });
  phone.send('dm-call-join', { withUserId: ada.id, roomId: 'room' });
  expect(await tablet.next('call-taken')).toMatchObject({ roomId: 'room' });
  const both = [ada.id, phone.id];
  await expect.poll(async () => (await ada.next('dm-call-state')).participantIds).toEqual(both);
  phone.close();
  expect((await ada.next('dm-call-state')).participantIds).toEqual([ada.id]);
  ada.send('call-invite', { toUserId: practice.userId('noor'), roomId: 'other', kind: 'voice' });
  expect(await ada.next('call-invite-reach')).toMatchObject({ reach: 'none' });
});

/** Ada rings at Ben's two devices. */
async function ringing() {
  const ada = await practice.join('ada');
  const [phone, tablet] = [await practice.join('ben'), await practice.join('ben')];
  ada.send('call-invite', { toUserId: phone.id, roomId: 'room', kind: 'voice' });
  ada.send('dm-call-join', { withUserId: phone.id, roomId: 'room' });
  await Promise.all([phone, tablet].map((device) => device.next('call-invite-in')));
  const accept = { withUserId: ada.id, roomId: 'room' };
  const decline = { toUserId: ada.id, roomId: 'room' };
  return { ada, phone, tablet, accept, decline };
}

test.each([
  { who: 'another device has declined', told: 'call-taken' },
  { who: 'the caller has given up', told: 'call-cancelled' },
])(
  'a device that accepts after $who is told so at once, and the caller hears nothing of it',
  async ({ told }) => {
    const { ada, phone, tablet, accept, decline } = await ringing();
    if (told === 'call-taken') tablet.send('call-decline', decline);
    else ada.send('call-cancel', { toUserId: phone.id, roomId: 'room' });
    await phone.next(told);
    await ada.settle();
    phone.send('dm-call-join', accept);
    expect(await phone.next(told)).toMatchObject({ roomId: 'room' });
    expect((await ada.settle()).map(({ type }) => type)).toEqual(['pong']);
  },
);

test.each([
  { how: 'has waited and gone', told: 'call-no-answer' },
  { how: 'has lost the line, too', told: 'dm-call-state' },
  { how: 'has hung up after they talked', told: 'dm-call-state' },
])('a disconnected caller returns to a friend who $how: $told', async ({ how, told }) => {
  const { ada, phone, tablet, accept } = await ringing();
  ada.breakLine();
  await tablet.next('dm-call-state', (f) => !f.participantIds.length);
  phone.send('dm-call-join', accept);
  await tablet.next('dm-call-state', (f) => f.participantIds.length);
  if (how.includes('line')) phone.breakLine();
  else phone.send('dm-call-leave', { withUserId: ada.id });
  if (how.includes('talked')) phone.send('call-log', log(ada.id, 'incoming', 'answered', 9));
  await tablet.next('dm-call-state', (f) => !f.participantIds.length);
  const back = await practice.join('ada');
  back.send('dm-call-join', { withUserId: phone.id, roomId: 'room' });
  const heard = (await back.settle()).map(({ type }) => type);
  expect(heard.filter((type) => ['call-no-answer', 'dm-call-state'].includes(type))).toEqual([told]);
});

test('when two people call each other at once, neither has missed a call', async () => {
  const { ada, phone, tablet, accept } = await ringing();
  phone.send('call-invite', { toUserId: ada.id, roomId: 'other', kind: 'voice' });
  phone.send('dm-call-join', { withUserId: ada.id, roomId: 'other' });
  await ada.next('call-invite-in');
  phone.send('dm-call-join', accept);
  expect(await ada.next('call-taken')).toMatchObject({ roomId: 'other' });
  expect(await ada.next('dm-call-state', (f) => f.roomId === 'room')).toMatchObject({
    participantIds: [ada.id, phone.id],
  });
  // Ada's phone was busy when it heard of the ring.
  ada.send('call-log', { ...log(phone.id, 'incoming', 'missed'), roomId: 'other' });
  ada.send('call-log', log(phone.id, 'outgoing', 'answered', 9));
  phone.send('dm-call-leave', { withUserId: ada.id });
  ada.send('dm-call-leave', { withUserId: phone.id });
  phone.send('call-log', log(ada.id, 'incoming', 'answered', 9));
  const { event } = await tablet.next('call-event');
  tablet.send('dm-history-req', { withUserId: ada.id });
  expect((await tablet.next('dm-history')).callEvents).toEqual([event]);
});

test('a device that declines what another has accepted changes nothing', async () => {
  const { ada, phone, tablet, accept, decline } = await ringing();
  const passTime = holdTicks();
  phone.send('dm-call-join', accept);
  await tablet.next('call-taken');
  tablet.send('call-decline', decline);
  tablet.send('call-log', log(ada.id, 'incoming', 'declined'));
  await tablet.settle();
  passTime(5000);
  const heard = (await ada.settle()).map(({ type }) => type);
  expect(heard).not.toContain('call-declined');
  expect(heard).not.toContain('call-event');
  // The caller hangs up before the two are connected.
  ada.send('call-cancel', { toUserId: phone.id, roomId: 'room' });
  await phone.next('call-cancelled');
});

/** Stops the clock of the calls; it then advances only through the returned function. */
function holdTicks() {
  const { tick } = calls;
  vi.spyOn(calls, 'tick').mockImplementation(() => {});
  return (ms: number, since = practice.world.now()) => {
    practice.pass(ms);
    tick?.(practice.server.hub, since, practice.world.now());
  };
}

test('a ring survives a short disconnect of the caller, ends when the caller stays away, and leaves a missed call', async () => {
  const passTime = holdTicks();
  const [emil, noor] = [await practice.join('emil'), await practice.join('noor')];
  const join = { withUserId: noor.id, roomId: 'room' };
  const longAgo = practice.world.now() - 10_000;
  emil.send('call-invite', { toUserId: noor.id, roomId: 'room', kind: 'voice' });
  await noor.next('call-invite-in');
  passTime(0, longAgo);
  emil.send('dm-call-join', join);
  await noor.next('dm-call-state', (f) => f.participantIds.length);
  emil.breakLine();
  await noor.next('dm-call-state', (f) => !f.participantIds.length);
  passTime(5000);
  const back = await practice.join('emil');
  back.send('dm-call-join', join);
  await noor.next('dm-call-state', (f) => f.participantIds.length);
  passTime(5000);
  expect((await noor.settle()).some((f) => f.type === 'call-cancelled')).toBe(false);

  back.close();
  await noor.next('dm-call-state', (f) => !f.participantIds.length);
  noor.close();
  passTime(9000);
  passTime(1000);
  const late = await practice.join('emil');
  late.send('dm-call-join', join);
  expect(await late.next('call-no-answer')).toMatchObject({ toUserId: noor.id, roomId: 'room' });
  const next = await practice.join('noor');
  const { conversations } = await next.next('conversation-list');
  expect(conversations).toMatchObject([{ kind: 'dm', id: emil.id, unread: 0 }]);
  expect(conversations[0]).not.toHaveProperty('lastMessage');
  next.send('dm-history-req', { withUserId: emil.id });
  expect((await next.next('dm-history')).callEvents).toMatchObject([{ outcome: 'missed' }]);
});

test('the first to join a group call announces it, and leaving the group also leaves its call', async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  const groupId = [...groupsIn(practice.world).keys()][0];
  ben.send('group-call-join', { groupId });
  expect((await ada.next('group-message')).message).toMatchObject({ kind: 'call', fromUserId: ben.id });
  ada.send('group-call-join', { groupId });
  await ada.next('group-call-state', (f) => f.participantIds.length === 2);
  ben.send('group-leave', { groupId });
  await ada.next('group-call-state', (f) => f.participantIds.length === 1);
  expect((await ada.settle()).some((f) => f.type === 'group-message')).toBe(false);
});

test('an empty group call is announced again after somebody hung up or stayed away long, but not after a short disconnect', async () => {
  const cleo = await practice.join('cleo');
  const groupId = [...groupsIn(practice.world).keys()][0];
  const announced = async () => (await cleo.settle()).filter((f) => f.type === 'group-message').length;
  const enter = async () => {
    const ben = await practice.join('ben');
    ben.send('group-call-join', { groupId });
    await ben.settle();
    return ben;
  };
  const breakLine = async ({ breakLine }: Awaited<ReturnType<typeof enter>>) => {
    await cleo.settle();
    breakLine();
    await cleo.next('group-call-state', (f) => !f.participantIds.length);
  };
  await breakLine(await enter());
  const ben = await enter();
  expect(await announced()).toBe(0);
  ben.send('group-call-leave', { groupId });
  ben.send('group-call-join', { groupId });
  await ben.settle();
  expect(await announced()).toBe(1);
  await breakLine(ben);
  practice.pass(121_000);
  await enter();
  expect(await announced()).toBe(1);
});

test.each([
  { caller: 'missed', callee: 'missed', told: 'missed' },
  { caller: 'declined', callee: 'missed', told: 'missed' },
  { caller: 'declined', callee: 'declined', told: 'declined' },
  { caller: 'missed', callee: 'answered', told: 'answered' },
  { caller: 'answered', callee: 'answered', told: 'answered' },
])(
  'a call that the caller reports as $caller and the callee as $callee appears as "$told" in the conversation',
  async (c) => {
    const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
    ada.send('call-invite', { toUserId: ben.id, roomId: 'room', kind: 'voice' });
    await ben.next('call-invite-in');
    ben.send('call-log', log(ada.id, 'incoming', c.callee, 30));
    await ben.settle();
    ada.send('call-log', log(ben.id, 'outgoing', c.caller, 31));
    const { event } = await ada.next('call-event');
    expect(event).toMatchObject({ callerId: ada.id, calleeId: ben.id, outcome: c.told });
    ben.send('dm-history-req', { withUserId: ada.id });
    expect((await ben.next('dm-history')).callEvents).toEqual([event]);
    expect((await ada.settle()).some((f) => f.type === 'call-event')).toBe(false);
  },
);

test('at sign-in the last call is sent, unless messages came after it or the conversation is hidden', async () => {
  const ada = await practice.join('ada');
  const withUserId = practice.userId('ben');
  const write = async () => {
    ada.send('dm-send', { toUserId: withUserId, body: 'Hi', clientNonce: 'n' });
    await ada.next('dm');
  };
  const called = async () => {
    const frames = await (await practice.join('ben')).settle();
    return frames.flatMap((frame) => (frame.type === 'call-event' ? [frame.event] : []));
  };
  await write();
  ada.send('call-invite', { toUserId: withUserId, roomId: 'room', kind: 'voice' });
  ada.send('call-cancel', { toUserId: withUserId, roomId: 'room' });
  ada.send('call-log', log(withUserId, 'outgoing', 'missed'));
  const { event } = await ada.next('call-event');
  expect(await called()).toEqual([event]);
  const ben = await practice.join('ben');
  ben.send('conversation-hide', { convoId: ada.id, hidden: true });
  await ben.settle();
  expect(await called()).toEqual([]);
  await write();
  expect(await called()).toEqual([]);
});

test('leaving a call and coming back gives one entry, with the time that the two were connected', async () => {
  const [ada, ben] = [await practice.join('ada'), await practice.join('ben')];
  const [toAda, toBen] = [{ withUserId: ada.id }, { withUserId: ben.id }];
  const hangUp = async (seconds: number) => {
    practice.pass(seconds * 1000);
    ben.send('dm-call-leave', toAda);
    ben.send('call-log', log(ada.id, 'incoming', 'answered', seconds));
    await ben.settle();
  };
  ada.send('call-invite', { toUserId: ben.id, roomId: 'room', kind: 'voice' });
  ada.send('dm-call-join', { ...toBen, roomId: 'room' });
  await ben.next('call-invite-in');
  for (const seconds of [90, 30]) {
    ben.send('dm-call-join', { ...toAda, roomId: 'room' });
    await ben.settle();
    await hangUp(seconds);
  }
  practice.pass(60_000);
  expect((await ada.settle()).some((f) => f.type === 'call-event')).toBe(false);
  ada.send('dm-call-leave', toBen);
  ada.send('call-log', log(ben.id, 'outgoing', 'answered', 180));
  expect((await ben.next('call-event')).event).toMatchObject({ outcome: 'answered', durationSec: 120 });
});

test('a request to be called back waits until it is met', async () => {
  const ada = await practice.join('ada');
  const fromUserId = ada.id;
  ada.send('callback-request', { toUserId: practice.userId('ben') });
  await ada.next('callback-request-sent');
  const ben = await practice.join('ben');
  const requests = [{ fromUserId }];
  expect(await ben.next('callback-requests')).toMatchObject({ requests, fresh: [fromUserId] });
  const tablet = await practice.join('ben');
  expect(await tablet.next('callback-requests')).toMatchObject({ requests, fresh: [] });
  ben.send('call-invite', { toUserId: ada.id, roomId: 'room' });
  expect(await ben.next('callback-requests')).toMatchObject({ requests: [] });
});
