import { expect, test } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import { PERM } from '../vocabulary/community/permissions';
import { createTimeInbox } from './approvals/inboxRead';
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

test('absences are asked for as far as they can be known, 92 days at a time', () => {
  const desk = createTimeDesk(
    { features: { teamAbsences: true }, community: { ...company, scheduleHorizonDays: 200 } },
    clockAt(),
  );
  const team = createTeamAbsences(desk.gateway, company, 'ann', desk.clock);
  team.open();
  expect([team.get().state, desk.sent()]).toEqual(['off', []]);
  team.setRange({ fromDay: '2026-02-01', toDay: '2026-07-01' });
  expect(desk.sent()).toMatchObject([{ fromDay: '2026-03-04', toDay: '2026-06-03' }]);
  const span = { fromDay: '2026-03-10', toDay: '2026-03-11' };
  desk.take('team-absences', {
    fromDay: '2026-03-04',
    toDay: '2026-06-03',
    members: ['ann', 'boss', 'gone'].map((userId) => ({ userId, spans: [span] })),
  });
  expect([team.get().state, team.get().covers('2026-03-04', '2026-06-04')]).toEqual(['loading', false]);
  const next = { fromDay: '2026-06-04', toDay: '2026-09-03' };
  expect(desk.sent()).toMatchObject([next]);
  const later = { fromDay: '2026-06-20', toDay: '2026-06-21' };
  desk.take('team-absences', { ...next, members: [{ userId: 'boss', spans: [later] }] });
  expect(team.get()).toMatchObject({ state: 'ready', out: [span, later], own: [{ userId: 'ann' }] });
  expect([desk.sent(), team.get().covers('2026-03-04', '2026-06-04')]).toEqual([[], true]);
  desk.reconnect();
  expect(desk.sent()).toContainEqual(expect.objectContaining({ fromDay: '2026-03-04', toDay: '2026-06-03' }));
  team.setRange({ fromDay: '2027-01-01', toDay: '2027-01-02' });
  expect(team.get().state).toBe('off');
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
