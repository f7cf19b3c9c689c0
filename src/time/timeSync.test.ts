import { beforeEach, expect, test, vi } from 'vitest';
import type { Roster } from '../gateway/community/rosters';
import type { Frame } from '../gateway/contracts';
import { createFakeClock } from '../platform/doubles/clock';
import { createTimeSync } from './timeSync';

const sent: Frame[] = [];
const rosters = new Map<string, Roster>();
const clock = createFakeClock();
const onTimeNotice = vi.fn();
const requestRoster = vi.fn();
let sync: ReturnType<typeof createTimeSync>;
beforeEach(() => {
  sent.length = 0;
  rosters.clear();
  vi.clearAllMocks();
  sync = createTimeSync({
    send: (frame) => sent.push(frame) > 0,
    clock,
    rosterOf: (communityId) => rosters.get(communityId),
    requestRoster,
    onTimeNotice,
  });
});

test('the records of a company are dropped when the member leaves it', () => {
  const kept = () => [...sync.api.leaveTypes.keys()];
  for (const communityId of ['a', 'b', 'c']) sync.handle({ type: 'leave-types', communityId, types: [] });
  sync.handle({ type: 'community-removed', communityId: 'a' });
  expect(kept()).toEqual(['b', 'c']);
  sync.handle({ type: 'community-list', communities: [{ id: 'c' }] });
  expect(kept()).toEqual(['c']);
  sync.reset();
  expect(kept()).toEqual([]);
});

test('own requests become stale when somebody who can decide on them leaves or changes', () => {
  const asked = { id: 'r', userId: 'me', deciderIds: ['ada'], createdAt: 0 };
  const stale = () => Object.keys(sync.api.stale.get('c') ?? {});
  const delta = (change: object) =>
    sync.handle({ type: 'community-member-delta', communityId: 'c', added: [], removedIds: [], ...change });
  const answer = () => {
    sync.handle({ type: 'leave-requests', communityId: 'c', scope: 'mine', requests: [asked] });
    sync.handle({ type: 'schedule-requests', communityId: 'c', scope: 'mine', requests: [] });
  };
  answer();
  delta({ added: [{ userId: 'ben' }], removedIds: ['cleo'] });
  expect(stale()).toEqual(['pending', 'hoursPending']);
  for (const change of [{ added: [{ userId: 'ada' }] }, { removedIds: ['ada'] }]) {
    delta(change);
    expect(stale()).toContain('mine');
    expect(stale()).not.toContain('hoursMine');
    answer();
    expect(stale()).toEqual(['pending', 'hoursPending']);
  }
});

test('a notice waits a moment for the names of the people in it', async () => {
  const notice = { type: 'time-notice', communityId: 'c', kind: 'decided', item: { userId: 'ann' } };
  const told = () => onTimeNotice.mock.calls.splice(0).map(([, names]) => names);
  sync.handle(notice);
  expect([told(), requestRoster.mock.calls]).toEqual([[], [['c']]]);
  rosters.set('c', new Map([['ann', { displayName: 'Ann' }]]) as unknown as Roster);
  sync.handle({ type: 'community-roster', communityId: 'c', members: [] });
  expect(told()).toEqual([{ subjectName: 'Ann' }]);
  sync.handle(notice);
  expect(told()).toEqual([{ subjectName: 'Ann' }]);
  sync.handle({ ...notice, byUserId: 'ben' });
  await clock.advance(3000);
  expect(told()).toEqual([{ subjectName: 'Ann', byName: 'Someone' }]);
  sync.handle({ ...notice, byUserId: 'ben' });
  sync.reset();
  expect([clock.pending, told()]).toEqual([0, []]);
});

test('a reminder waits until it is known whether the leave comes from the balance', async () => {
  const here = { communityId: 'c' };
  const item = { id: 'r', kind: 'leave', userId: 'ann' };
  const remind = () => sync.handle({ type: 'time-notice', ...here, kind: 'nudge', item });
  const told = () => onTimeNotice.mock.calls.splice(0).map(([, context]) => context);
  rosters.set('c', new Map([['ann', { displayName: 'Ann' }]]) as unknown as Roster);
  remind();
  expect([told(), sent.map(({ type }) => type)]).toEqual([[], ['leave-types-req', 'leave-request-list-req']]);
  const type = { id: 'care', name: 'Care', deductsFromBalance: false };
  sync.handle({ type: 'leave-types', ...here, types: [type] });
  expect(told()).toEqual([]);
  const request = { id: 'r', userId: 'ann', typeId: 'care' };
  sync.handle({ type: 'leave-requests', ...here, scope: 'pending', requests: [request] });
  expect(told()).toEqual([{ subjectName: 'Ann', deducts: false }]);
  // The request was decided meanwhile.
  sync.handle({ type: 'leave-requests', ...here, scope: 'pending', requests: [] });
  remind();
  await clock.advance(3000);
  expect(told()).toEqual([{ subjectName: 'Ann' }]);
});

test('fields without a value are left out of a frame', () => {
  sync.api.setLeaveType('c', 'Holiday', true, '');
  sync.api.cancelLeaveRequest('c', 'r', false);
  expect(sent.map((frame) => JSON.stringify(frame))).toEqual([
    '{"type":"leave-type-set","communityId":"c","name":"Holiday","deductsFromBalance":true}',
    '{"type":"leave-request-cancel","communityId":"c","requestId":"r"}',
  ]);
});
