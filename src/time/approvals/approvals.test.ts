import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { PERM } from '../../vocabulary/community/permissions';
import { askedHours, askedLeave, pricedDay } from '../doubles/requests';
import { company, createTimeDesk, member } from '../doubles/timeDesk';
import { createApprovals } from './approvals';

const ops = { position: { department: 'Ops' } };
const lead = member('lea', { roleIds: ['lead'], ...ops });

function start(roster = [lead, member('ann', ops), member('boss')]) {
  const desk = createTimeDesk(
    { perms: PERM.APPROVE_LEAVE | PERM.APPROVE_SCHEDULE, features: { teamAbsences: true }, roster },
    createFakeClock(Date.UTC(2026, 2, 3, 9)),
  );
  const model = createApprovals(desk.gateway, company, 'lea', (day) => day, desk.clock);
  model.open();
  const list = (leave: object[], hours: object[] = []) => {
    desk.take('leave-requests', { scope: 'pending', requests: leave });
    desk.take('schedule-requests', { scope: 'pending', requests: hours });
  };
  return { desk, model, list };
}

test('an approver decides only for lower ranks, and counts among the people who are away', () => {
  const { desk, model, list } = start();
  list(
    [askedLeave(), askedLeave({ id: 'own', userId: 'lea' }), askedLeave({ id: 'up', userId: 'boss' })],
    [askedHours()],
  );
  expect(desk.sent()).toContainEqual(
    expect.objectContaining({ type: 'team-absences-req', fromDay: '2026-03-05', toDay: '2026-06-01' }),
  );
  const rows = () => new Map(model.get().rows.map((row) => [row.item.id, row]));
  expect([...rows()].map(([id, row]) => [id, row.decide.state])).toEqual([
    ['h1', 'enabled'],
    ['l1', 'enabled'],
    ['own', 'hidden'],
    ['up', 'disabled'],
  ]);
  desk.take('team-absences', {
    fromDay: '2026-03-05',
    toDay: '2026-06-01',
    members: [{ userId: 'lea', spans: [{ fromDay: '2026-03-01', toDay: '2026-03-30' }] }],
  });
  expect(rows().get('l1')?.outLines).toEqual([
    'Also out then: lea.',
    'With this, everyone in Ops would be out on 2026-03-05.',
  ]);
  desk.set({ authed: false });
  expect(model.get().offline).toBe(true);
});

test('the approver reads who is out on the days ahead that the leave takes', () => {
  const { desk, model, list } = start();
  const leave = (id: string, ...days: string[]) =>
    askedLeave({ id, fromDay: '2026-03-02', days: days.map((day) => pricedDay(day)) });
  // The last one begins with days off.
  list([
    leave('begun', '2026-03-02', '2026-03-04'),
    leave('over', '2026-03-02'),
    leave('later', '2026-03-05'),
  ]);
  const spans = [{ fromDay: '2026-03-04', toDay: '2026-03-04' }];
  desk.take('team-absences', {
    fromDay: '2026-03-03',
    toDay: '2026-06-01',
    members: [{ userId: 'boss', spans }],
  });
  expect(model.get().rows.map(({ item, outLines }) => [item.id, outLines])).toEqual([
    ['begun', ['Also out then: boss.']],
    ['later', ['Nobody else is out then.']],
    ['over', []],
  ]);
});

test('a decision pressed in a notification arms its row, also of a request that is newer than the list', () => {
  const { desk, model, list } = start([lead]);
  list([]);
  desk.sent();
  model.focus('l1', 'approve');
  expect(desk.sent().map((frame) => frame.type)).toContain('leave-request-list-req');
  expect(model.get().gone).toBe(false);
  list([askedLeave()]);
  expect(model.get()).toMatchObject({ armed: null, gone: false, focusedId: 'l1' });
  desk.set({ roster: [lead, member('ann')] });
  expect(model.get().armed).toEqual({ requestId: 'l1', intent: 'approve' });
  model.disarm();
  model.focus('l1', 'decline');
  expect(model.get().armed).toEqual({ requestId: 'l1', intent: 'decline' });
  list([]);
  expect(model.get()).toMatchObject({ armed: null, gone: true });
});

test('a request that a colleague decided during a break is gone without a question', () => {
  const { desk, model, list } = start();
  list([askedLeave()]);
  desk.set({ authed: false });
  model.focus('l1', 'approve');
  expect(model.get()).toMatchObject({ focusedId: 'l1', armed: null });
  desk.reconnect();
  expect(model.get()).toMatchObject({ armed: null, gone: false });
  list([askedLeave({ id: 'l2' })]);
  expect(model.get()).toMatchObject({ armed: null, gone: true });
});

test('loaded lists are requested again, since the balances in them may have changed', () => {
  const { desk, model, list } = start();
  desk.sent();
  model.renew();
  expect(desk.asked()).toEqual([]);
  list([askedLeave()]);
  desk.sent();
  model.renew();
  expect(desk.asked()).toEqual(['leave-request-list-req', 'schedule-request-list-req']);
  expect(model.get()).toMatchObject({ loaded: true, rows: [{ item: { id: 'l1' } }] });
});

test('a list that came with a change is requested again, even if the other was never loaded', () => {
  const { desk, model } = start();
  desk.take('leave-requests', { scope: 'pending', requests: [askedLeave()] });
  desk.sent();
  model.renew();
  expect(desk.asked()).toEqual(['leave-request-list-req']);
});

test('a request grows older while nothing else changes', async () => {
  const { desk, model, list } = start();
  list([askedLeave({ createdAt: Date.UTC(2026, 2, 2, 15) })]);
  const ageDays = () => model.get().rows[0]?.item.ageDays;
  expect(ageDays()).toBe(0);
  await desk.clock.advance(7 * 3_600_000);
  expect(ageDays()).toBe(1);
});

test('only a list that came after the tap says that a request is gone', () => {
  const { model, list } = start();
  list([]);
  model.focus('l1', 'approve');
  expect(model.get().gone).toBe(false);
  list([]);
  expect(model.get()).toMatchObject({ gone: true, armed: null });
});
