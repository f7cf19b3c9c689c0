import { beforeEach, expect, test, vi } from 'vitest';
import type { Roster } from '../gateway/community/records';
import type { Frame } from '../gateway/contracts';
import { createTimeSync } from './timeSync';

const sent: Frame[] = [];
const rosters = new Map<string, Roster>();
const onTimeNotice = vi.fn();
let sync: ReturnType<typeof createTimeSync>;
beforeEach(() => {
  sent.length = 0;
  vi.clearAllMocks();
  sync = createTimeSync({
    send: (frame) => sent.push(frame) > 0,
    rosterOf: (communityId) => rosters.get(communityId),
    onTimeNotice,
  });
});

test('a company that is gone takes along all that was kept of its time', () => {
  const kept = () => [...sync.api.leaveTypes.keys()];
  for (const communityId of ['a', 'b', 'c']) sync.handle({ type: 'leave-types', communityId, types: [] });
  sync.handle({ type: 'community-removed', communityId: 'a' });
  expect(kept()).toEqual(['b', 'c']);
  sync.handle({ type: 'community-list', communities: [{ id: 'c' }] });
  expect(kept()).toEqual(['c']);
  sync.reset();
  expect(kept()).toEqual([]);
});

test('a notice names the people it is about', () => {
  const notice = { type: 'time-notice', communityId: 'c', kind: 'decided', item: { userId: 'ann' } };
  sync.handle(notice);
  rosters.set('c', new Map([['ann', { displayName: 'Ann' }]]) as unknown as Roster);
  sync.handle({ ...notice, byUserId: 'ben' });
  expect(onTimeNotice.mock.calls.map(([, names]) => names)).toEqual([
    { subjectName: 'Someone' },
    { subjectName: 'Ann', byName: 'Someone' },
  ]);
});

test('fields without a value are left out of a frame', () => {
  sync.api.setLeaveType('c', 'Holiday', true, '');
  sync.api.cancelLeaveRequest('c', 'r', false);
  expect(sent.map((frame) => JSON.stringify(frame))).toEqual([
    '{"type":"leave-type-set","communityId":"c","name":"Holiday","deductsFromBalance":true}',
    '{"type":"leave-request-cancel","communityId":"c","requestId":"r"}',
  ]);
});
