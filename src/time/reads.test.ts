import { expect, test } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import { PERM } from '../vocabulary/community/permissions';
import { createTimeInbox } from './approvals/inboxRead';
import { workweek } from './doubles/hours';
import { askedHours, askedLeave } from './doubles/requests';
import { company, createTimeDesk, member } from './doubles/timeDesk';
import { createMyTime } from './leave/myTime';
import { createTeamAbsences } from './leave/teamAbsencesRead';
import { createSickReports } from './sickness/sickReportsRead';

const clockAt = () => createFakeClock(Date.UTC(2026, 2, 4, 9));
const approver = PERM.APPROVE_LEAVE | PERM.APPROVE_SCHEDULE;

test('two screens that show the inbox ask for it once, and again after a break while the rows stay', () => {
  const desk = createTimeDesk({ perms: approver });
  const inbox = createTimeInbox(desk.gateway, company, desk.clock);
  inbox.open();
  createTimeInbox(desk.gateway, company, desk.clock).open();
  expect(desk.asked()).toEqual(['leave-request-list-req', 'schedule-request-list-req']);
  expect(inbox.get()).toMatchObject({ held: false, loaded: false });
  desk.take('leave-requests', { scope: 'pending', requests: [askedLeave()] });
  desk.take('schedule-requests', { scope: 'pending', requests: [askedHours()] });
  expect(inbox.get()).toMatchObject({ loaded: true, items: [{ kind: 'hours' }, { kind: 'leave' }] });
  desk.reconnect();
  expect(inbox.get()).toMatchObject({ held: true, loaded: false, items: [{}, {}] });
});

test('requests lost with a connection are sent again on the next one', () => {
  const desk = createTimeDesk({ perms: approver, features: { sickReports: true } });
  createSickReports(desk.gateway, company, desk.clock).open();
  createTimeInbox(desk.gateway, company, desk.clock).open();
  const first = desk.asked();
  expect(first).toContain('sick-reports-req');
  desk.reconnect();
  expect(desk.asked().sort()).toEqual(first.sort());
});

test('an approver of hours alone sees no leave, and a member asks for nothing', () => {
  const desk = createTimeDesk({ perms: PERM.APPROVE_SCHEDULE });
  const inbox = createTimeInbox(desk.gateway, company, desk.clock);
  inbox.open();
  desk.take('leave-requests', { scope: 'pending', requests: [askedLeave()] });
  expect([desk.asked(), inbox.get().items]).toEqual([['schedule-request-list-req'], []]);
  desk.set({ perms: 0 });
  expect([desk.asked(), inbox.get().loaded, desk.clock.pending]).toEqual([[], true, 0]);
});

test('an approver who gets the right back sees what was requested in the meantime', () => {
  const desk = createTimeDesk({ perms: PERM.APPROVE_LEAVE });
  const inbox = createTimeInbox(desk.gateway, company, desk.clock);
  inbox.open();
  desk.take('leave-requests', { scope: 'pending', requests: [] });
  desk.sent();
  for (const perms of [0, PERM.APPROVE_LEAVE]) {
    desk.set({ perms });
    desk.take('community-upsert', { community: company });
  }
  expect([desk.asked(), inbox.get().loaded]).toEqual([['leave-request-list-req'], false]);
  desk.take('leave-requests', { scope: 'pending', requests: [askedLeave()] });
  expect(inbox.get()).toMatchObject({ loaded: true, items: [{ id: 'l1' }] });
});

test('an inbox that never comes has failed after five more tries, and a connection that is back starts over', async () => {
  const desk = createTimeDesk({ perms: PERM.APPROVE_LEAVE });
  const inbox = createTimeInbox(desk.gateway, company, desk.clock);
  inbox.open();
  await desk.clock.advance(60_000);
  expect([desk.sent().length, inbox.get().failed]).toEqual([6, true]);
  inbox.retry();
  expect([desk.sent().length, inbox.get().failed]).toEqual([1, false]);
  await desk.clock.advance(60_000);
  desk.sent();
  desk.set({ authed: false });
  desk.set({ authed: true });
  expect([desk.sent().length, inbox.get().failed]).toEqual([1, false]);
});

test('a company that the member was removed from is asked nothing more', async () => {
  const desk = createTimeDesk({ perms: PERM.APPROVE_LEAVE });
  createTimeInbox(desk.gateway, company, desk.clock).open();
  createMyTime(desk.gateway, company, 'ann', desk.clock).open();
  expect(desk.asked()).toContain('leave-balance-req');
  desk.set({ community: null, roster: null });
  await desk.clock.advance(60_000);
  expect(desk.asked()).toEqual([]);
});

test('only a list received after the refresh proves a request gone, and unknown requesters are looked up', () => {
  const desk = createTimeDesk({ perms: PERM.APPROVE_LEAVE });
  const inbox = createTimeInbox(desk.gateway, company, desk.clock);
  inbox.open();
  const list = (...requests: object[]) => desk.take('leave-requests', { scope: 'pending', requests });
  list();
  desk.sent();
  inbox.refresh();
  expect([desk.asked(), inbox.get().refreshed]).toEqual([['leave-request-list-req'], false]);
  list(askedLeave({ userId: 'new' }));
  expect([desk.asked(), inbox.get().refreshed]).toEqual([['community-roster-req'], true]);
  desk.set({ roster: [member('new')] });
  expect(desk.clock.pending).toBe(0);
});

const asked = (...days: [fromDay: string, toDay: string][]) =>
  days.map(([fromDay, toDay]) => expect.objectContaining({ fromDay, toDay }));

test('absences are asked for as far as they can be known, 92 days at a time', () => {
  const desk = createTimeDesk(
    { features: { teamAbsences: true }, community: { ...company, scheduleHorizonDays: 200 } },
    clockAt(),
  );
  const team = createTeamAbsences(desk.gateway, company, 'ann', desk.clock);
  team.open();
  expect([team.get().state, desk.sent()]).toEqual(['off', []]);
  team.setRange({ fromDay: '2026-02-01', toDay: '2026-07-01' });
  const [spring, summer] = [['2026-03-04', '2026-06-03'] as const, ['2026-06-04', '2026-09-03'] as const];
  expect(desk.sent()).toEqual(asked([...spring]));
  const away = (userId: string, ...spans: object[]) => ({ userId, spans });
  const answer = ([fromDay, toDay]: readonly [string, string], ...members: object[]) =>
    desk.take('team-absences', { fromDay, toDay, members });
  const across = { fromDay: '2026-06-02', toDay: '2026-06-05' };
  answer(spring, ...['ann', 'boss', 'gone'].map((userId) => away(userId, across)));
  expect([team.get().state, team.get().covers('2026-03-04', '2026-06-04')]).toEqual(['loading', false]);
  expect(desk.sent()).toEqual(asked([...summer]));
  const later = { fromDay: '2026-06-20', toDay: '2026-06-21' };
  answer(summer, away('ann', across), away('boss', across, later));
  expect(team.get()).toMatchObject({ state: 'ready', out: [across, later], own: [{ userId: 'ann' }] });
  expect([desk.sent(), team.get().covers('2026-03-04', '2026-06-04')]).toEqual([[], true]);

  // What is known stays on the screen until it has been read again.
  desk.reconnect();
  expect(desk.sent()).toEqual(asked([...spring]));
  answer(spring, away('boss', across));
  expect(team.get()).toMatchObject({ state: 'ready', out: [across, later], own: [] });
  expect(desk.sent()).toEqual(asked([...summer]));
  answer(summer, away('boss', across));
  expect([team.get().out, desk.sent()]).toMatchObject([[across], []]);
  team.setRange({ fromDay: '2027-01-01', toDay: '2027-01-02' });
  expect(team.get().state).toBe('off');
});

test('absences are read again when a screen opens, on a new day and when somebody joins: nobody tells of them', () => {
  const desk = createTimeDesk({ features: { teamAbsences: true } }, clockAt());
  const fromDay = '2026-03-04';
  const team = createTeamAbsences(desk.gateway, company, 'ann', desk.clock);
  team.setRange({ fromDay, toDay: '2026-03-09' });
  const sickUntil = (toDay: string) => {
    expect(desk.sent()).toEqual([expect.objectContaining({ type: 'team-absences-req' })]);
    const members = [{ userId: 'boss', spans: [{ fromDay, toDay }] }];
    desk.take('team-absences', { fromDay, toDay: '2026-06-02', members });
  };
  const close = team.open();
  sickUntil('2026-03-04');
  close();
  team.open();
  expect(team.get()).toMatchObject({ state: 'ready', out: [{ toDay: '2026-03-04' }] });
  sickUntil('2026-03-05');
  team.renew();
  sickUntil('2026-03-06');
  desk.take('community-member-delta', { added: [member('boss')], removedIds: [] });
  sickUntil('2026-03-07');
  expect(team.get().out).toMatchObject([{ toDay: '2026-03-07' }]);
});

test('on a journey east, absences are read from today on where the member works', () => {
  const desk = createTimeDesk(
    { features: { teamAbsences: true } },
    createFakeClock(Date.parse('2026-03-04T10:30:00Z')),
  );
  desk.take('member-schedules', {
    userId: 'ann',
    schedules: [workweek('9-17', { zone: 'Pacific/Pago_Pago' })],
  });
  const team = createTeamAbsences(desk.gateway, company, 'ann', desk.clock);
  team.open();
  team.setRange({ fromDay: '2026-03-02', toDay: '2026-03-08' });
  expect(desk.sent()).toEqual([expect.objectContaining({ fromDay: '2026-03-03' })]);
});

test('a server that answers with other days than asked is not asked without end', () => {
  const desk = createTimeDesk(
    { features: { teamAbsences: true }, community: { ...company, scheduleHorizonDays: 200 } },
    clockAt(),
  );
  const team = createTeamAbsences(desk.gateway, company, 'ann', desk.clock);
  team.open();
  team.setRange({ fromDay: '2026-03-04', toDay: '2026-07-01' });
  let asks = 0;
  for (let [ask] = desk.sent(); ask && asks < 20; [ask] = desk.sent()) {
    asks++;
    const { fromDay, toDay } = ask;
    const isFirst = fromDay === '2026-03-04';
    const days = isFirst ? { fromDay, toDay } : { fromDay: '2026-08-01', toDay: '2026-08-31' };
    desk.take('team-absences', { ...days, members: [] });
  }
  expect([asks, team.get().state]).toEqual([2, 'loading']);
});

test('members read their own sick reports, and managers the open ones', () => {
  const desk = createTimeDesk({ features: { sickReports: true }, perms: PERM.MANAGE_LEAVE });
  const [own, all] = [{ decider: false }, {}].map((options) => {
    const model = createSickReports(desk.gateway, company, desk.clock, options);
    model.open();
    return model;
  });
  expect(desk.sent().map((frame) => frame.scope)).toEqual(['mine', 'open']);
  const report = (id: string, fields: object = {}) => ({
    id,
    userId: 'ann',
    fromDay: '2026-03-02',
    ...fields,
  });
  desk.take('sick-reports', {
    scope: 'mine',
    reports: [report('1', { recoveredDay: '2026-03-03' }), report('2')],
  });
  desk.take('sick-reports', { scope: 'open', reports: [report('2', { ackedBy: 'boss' }), report('3')] });
  expect(own?.get()).toMatchObject({ current: { id: '2' }, open: [] });
  expect(all?.get()).toMatchObject({ open: [{}, {}], unacked: [{ id: '3' }] });
  desk.set({ features: {} });
  expect(all?.get()).toMatchObject({ enabled: false, mine: undefined, open: [] });
});
