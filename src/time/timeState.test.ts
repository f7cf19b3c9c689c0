import { beforeEach, expect, test } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import { createTimeState, STALE_MARKS } from './timeState';

const clock = createFakeClock(Date.UTC(2026, 5, 1));
let time: ReturnType<typeof createTimeState>;
beforeEach(() => {
  time = createTimeState(clock);
});

const take = (type: string, fields: object) =>
  (time.handlers as Record<string, (frame: object) => void>)[type]!({ type, communityId: 'c', ...fields });
const stale = () => Object.keys(time.store.get().stale.get('c') ?? {});

test('a broken connection marks every answer about a company stale, and a new answer removes its own mark', () => {
  take('leave-balance', { userId: 'ann', leaveYear: '2026', usedMinutes: 0 });
  take('working-rules', { sets: [], defaultId: null });
  time.markStale();
  expect(stale()).toEqual([]);
  expect(time.store.get().workingRules.get('c')?.stale).toBe(true);
  take('leave-types', { types: [] });
  time.markStale();
  expect(stale()).toEqual(STALE_MARKS);
  const answers: [type: string, fields: object, mark: string][] = [
    ['leave-types', { types: [] }, 'types'],
    ['leave-balance', { userId: 'ann', leaveYear: '2026' }, 'balance'],
    ['leave-requests', { scope: 'else', requests: [] }, 'mine'],
    ['leave-requests', { scope: 'pending', requests: [] }, 'pending'],
    ['leave-setup-list', { leaveYear: '2026', members: [] }, 'setup'],
    ['leave-member-approved', { userId: 'ann', requests: [] }, 'approved'],
    ['schedule-requests', { scope: 'mine', requests: [] }, 'hoursMine'],
    ['schedule-requests', { scope: 'pending', requests: [] }, 'hoursPending'],
    ['sick-reports', { scope: 'mine', reports: [] }, 'sickMine'],
    ['sick-reports', { scope: 'open', reports: [] }, 'sickOpen'],
  ];
  for (const [type, fields, mark] of answers) {
    const before = stale();
    take(type, fields);
    expect(stale()).toEqual(before.filter((m) => m !== mark));
  }
  expect(time.store.get().stale.size).toBe(0);
});

test('a change of the own requests puts the balance in doubt, as not every server sends the new one by itself', () => {
  const mine = (state: string, minutes = 480) => {
    take('leave-requests', { scope: 'mine', requests: [{ id: 'r', state, minutes }] });
    return stale();
  };
  expect([mine('pending'), mine('pending'), mine('approved')]).toEqual([[], [], ['balance']]);
  take('leave-balance', { userId: 'ann', leaveYear: '2026' });
  // Other hours may change what approved leave costs.
  expect([mine('approved'), mine('approved', 240)]).toEqual([[], ['balance']]);
});

test('a new balance brings the line of the set-up list up to date', () => {
  const row = {
    userId: 'ann',
    name: 'kept',
    statutoryMinutes: 10,
    carriedMinutes: 60,
    carriedAtRiskMinutes: 30,
    carriedExpiresOn: '2026-07-01',
    sick: { usedMinutes: 1 },
  };
  const after = (pots?: object) => {
    take('leave-setup-list', { leaveYear: '2026', members: [row, { userId: 'ben' }] });
    const figures = { entitlementMinutes: 100, usedMinutes: 5, remainingMinutes: 95 };
    take('leave-balance', { userId: 'ann', leaveYear: '2026', ...figures, ...(pots ? { pots } : {}) });
    return time.store.get().leaveSetupLists.get('c')?.get('2026')?.[0];
  };
  const { sick: _, ...kept } = row;
  const bare = { userId: 'ann', name: 'kept', entitlementMinutes: 100, usedMinutes: 5 };
  expect(after()).toEqual({ ...kept, ...bare });
  expect(after({ year: {}, carried: null })).toEqual(bare);
  const carried = { remainingMinutes: 40, atRiskMinutes: 0, expiresOn: '2026-07-01' };
  expect(after({ year: { statutoryMinutes: 80 }, carried })).toEqual({
    ...bare,
    statutoryMinutes: 80,
    carriedMinutes: 40,
  });
  expect(time.store.get().leaveBalances.get('c')?.get('ann')?.get('2026')).toMatchObject({ usedMinutes: 5 });
});

test('an absence that changed replaces what was held of its days, within the window', () => {
  const span = (fromDay: string, toDay = fromDay) => ({ fromDay, toDay });
  const update = (days: object, ...spans: object[]) =>
    take('team-absence-update', { userId: 'ann', ...days, spans });
  const held = () => time.store.get().teamAbsences.get('c')?.byUser.get('ann');
  update(span('2026-06-05'), span('2026-06-05'));
  expect(time.store.get().teamAbsences.size).toBe(0);
  take('team-absences', {
    ...span('2026-06-01', '2026-06-30'),
    members: [{ userId: 'ann', spans: [span('2026-06-02'), span('2026-06-20')] }],
  });
  update(span('2026-06-10', '2026-07-10'), span('2026-07-05'), span('2026-06-12'));
  expect(held()).toEqual([span('2026-06-02'), span('2026-06-12')]);
  update(span('2026-07-02'), span('2026-07-02'));
  update(span('2026-06-01', '2026-06-30'));
  expect(held()).toBeUndefined();
});

test('corrections reach the recent list only of a member whose list is loaded', () => {
  const correct = (userId: string, ...at: number[]) =>
    take('schedule-deviations', {
      userId,
      fromDay: '2026-05-01',
      toDay: '2026-05-02',
      deviations: [],
      corrections: at.map((correctedAt) => ({ dayKey: '2026-05-01', correctedAt, correctedBy: 'boss' })),
    });
  take('schedule-corrections', { userId: 'ann', corrections: [] });
  correct('ann', clock.now() - 1000, clock.now() - 91 * 86_400_000);
  correct('ben', clock.now());
  const recent = time.store.get().scheduleCorrections.get('c');
  expect([recent?.get('ann')?.length, recent?.has('ben')]).toEqual([1, false]);
  expect(time.store.get().scheduleDeviations.get('c')?.get('ben')).toHaveLength(1);
});

test('the nonces of the last sixteen confirmed writes are kept', () => {
  for (let i = 1; i <= 17; i++) take('holiday-calendars', { days: [], appliedNonce: `n${i}` });
  take('holiday-calendars', { days: [] });
  const applied = time.store.get().holidayApplied.get('c');
  expect([applied?.length, applied?.[0], applied?.at(-1)]).toEqual([16, 'n2', 'n17']);
});

test('a member who leaves disappears from the lists about others; the viewer’s own lists stay', () => {
  const both = [
    { id: '1', userId: 'ann' },
    { id: '2', userId: 'ben' },
  ];
  for (const scope of ['mine', 'pending']) take('leave-requests', { scope, requests: both });
  take('sick-reports', { scope: 'open', reports: both });
  take('leave-payroll', { rows: both });
  take('leave-setup-list', { leaveYear: '2026', members: both });
  for (const { userId } of both) take('member-schedules', { userId, schedules: [] });
  const before = { ...time.store.get() };
  time.removeMembers('c', ['nobody']);
  expect(time.store.get()).toEqual(before);
  expect(time.store.get().leaveSetupLists).toBe(before.leaveSetupLists);
  time.removeMembers('c', ['ann']);
  const { leaveRequests, sickReports, leavePayrolls, leaveSetupLists, memberSchedules } = time.store.get();
  const [, ben] = both;
  expect(leaveRequests.get('c')).toEqual({ mine: both, pending: [ben] });
  expect(sickReports.get('c')?.open).toEqual([ben]);
  expect(leavePayrolls.get('c')).toMatchObject({ rows: [ben], receivedAt: clock.now() });
  expect(leaveSetupLists.get('c')?.get('2026')).toEqual([ben]);
  expect([...memberSchedules.get('c')!.keys()]).toEqual(['ben']);
});
