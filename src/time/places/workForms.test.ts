import { beforeEach, expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import type { Community } from '../../vocabulary/community/communities';
import type { DaySpan } from '../../vocabulary/dates/calendar';
import { company, createTimeDesk, member, type TimeDesk } from '../doubles/timeDesk';
import { NO_ANSWER } from '../inFlight';
import { createUsualWeekForm } from './usualWeekForm';
import { WORK_PATTERN_UNCHANGED } from './usualWeekRules';
import { createWhereIWork } from './whereIWork';
import {
  WORK_FORM_NOTHING_TO_CLEAR,
  WORK_FORM_REPLACES_HALVES,
  WORK_FORM_UNCHANGED,
  workDayMarks,
} from './whereIWorkRules';
import { clampDays, type WorkLocation, type WorkLocationPart } from './workDays';
import { createWorkRead, type WorkRead } from './workRead';

// A Wednesday; the week runs from 2 to 8 March.
const TODAY = '2026-03-04';
const [MONDAY, TUESDAY, THURSDAY] = ['2026-03-02', '2026-03-03', '2026-03-05'];
const features = { workLocations: true, workPatterns: true };
const home = { kind: 'home' } as const;
const office = { kind: 'office' } as const;

const on = (fromDay: string, location: WorkLocation, part: WorkLocationPart = 'day', toDay = fromDay) => ({
  fromDay,
  toDay,
  part,
  location,
});
const usually = (weekday: number, location: WorkLocation, part: WorkLocationPart = 'day') => ({
  weekday,
  part,
  location,
});

let desk: TimeDesk;
let read: WorkRead;
let landed: number;
const onSaved = () => void landed++;
beforeEach(() => start());

function start(fields: Partial<Community> = {}) {
  desk = createTimeDesk(
    { features, community: { ...company, ...fields } },
    createFakeClock(Date.UTC(2026, 2, 4, 9)),
  );
  read = createWorkRead(desk.gateway, company, 'ann', desk.clock);
  landed = 0;
}

function hold(spans: object[] = [], week: object[] = []) {
  desk.take('work-locations', {
    fromDay: '2026-02-25',
    toDay: '2026-06-02',
    members: [{ userId: 'ann', spans }],
    offices: [{ id: 'o', name: 'Delft', zone: 'Europe/Amsterdam' }],
  });
  desk.take('work-patterns', { members: [{ userId: 'ann', days: week }] });
}
const formFor = (day: string) => {
  const form = createWhereIWork(desk.gateway, company, 'ann', read, { day, onSaved }, desk.clock);
  form.open();
  return form;
};
const weekForm = () => {
  const form = createUsualWeekForm(desk.gateway, company, 'ann', read, onSaved, desk.clock);
  form.open();
  return form;
};
const echo = (spans: object[], nonce: unknown, fromDay = TODAY, toDay = fromDay) =>
  desk.take('work-location-update', { userId: 'ann', fromDay, toDay, spans, appliedNonce: nonce });

test('a long range is asked for in pieces, each of them again until it comes', async () => {
  read.open();
  read.setRange({ fromDay: '2026-01-01', toDay: '2026-05-25' });
  const asked = () => desk.sent().filter((frame) => frame.type === 'work-locations-req');
  const answer = (fromDay: string, toDay: string) =>
    desk.take('work-locations', { fromDay, toDay, members: [], offices: [] });
  expect(asked()).toMatchObject([{ fromDay: '2026-02-25', toDay: '2026-04-07' }]);
  answer('2026-02-25', '2026-04-07');
  expect(asked()).toMatchObject([{ fromDay: '2026-04-08', toDay: '2026-05-19' }]);
  answer('2026-04-08', '2026-05-19');
  expect(asked()).toMatchObject([{ fromDay: '2026-05-20', toDay: '2026-05-25' }]);
  answer('2026-05-20', '2026-05-25');
  expect([read.get().state, read.get().covers(TODAY, TODAY)]).toEqual(['loading', false]);
  await desk.clock.advance(20_000);
  expect(read.get().state).toBe('failed');
  desk.take('work-patterns', { members: [] });
  expect([read.get().state, read.get().covers(TODAY, TODAY)]).toEqual(['ready', true]);
  desk.sent();
  desk.reconnect();
  expect([read.get().state, read.get().covers(TODAY, TODAY), asked().length]).toEqual(['loading', true, 1]);
  desk.set({ community: { ...company, workLocationsOff: true } });
  expect([read.get().state, desk.clock.pending]).toEqual(['off', 0]);
});

test('a mark that goes on beyond the days on the screen is loaded to its end, so that it can be changed as a whole', () => {
  const whole = on(MONDAY, home, 'day', '2026-05-20');
  desk.take('work-patterns', { members: [] });
  read.open();
  read.setRange({ fromDay: MONDAY, toDay: '2026-03-22' });
  const asked = [];
  for (let [ask] = desk.sent(); ask && asked.length < 9; [ask] = desk.sent()) {
    const { fromDay, toDay } = ask as unknown as DaySpan;
    asked.push([fromDay, toDay]);
    const spans = clampDays(whole, { fromDay, toDay });
    desk.take('work-locations', {
      fromDay,
      toDay,
      members: [{ userId: 'ann', spans: [spans] }],
      offices: [],
    });
    expect(read.get().state).toBe('ready');
  }
  expect(asked).toEqual([
    [MONDAY, '2026-03-22'],
    ['2026-03-23', '2026-05-03'],
    ['2026-05-04', '2026-06-02'],
  ]);
  expect(formFor(TODAY).get().stretch).toMatchObject({ fromDay: MONDAY, toDay: '2026-05-20' });
});

test('a colleague’s mark that goes on beyond the days on the screen loads nothing more, and has no known end', () => {
  const days = { fromDay: MONDAY, toDay: '2026-03-22' };
  const week = on(MONDAY, office, 'day', '2026-03-08');
  const members = [
    { userId: 'boss', spans: [on(MONDAY, home, 'day', days.toDay)] },
    { userId: 'ann', spans: [week] },
  ];
  desk.take('work-patterns', { members: [] });
  read.open();
  read.setRange(days);
  desk.sent();
  desk.take('work-locations', { ...days, members, offices: [] });
  expect(desk.sent()).toEqual([]);
  const marksOf = (userId: string) => workDayMarks(read.get(), userId, TODAY);
  expect([...marksOf('boss'), ...marksOf('ann')]).toMatchObject([{ mayGoOn: true }, { mayGoOn: false }]);
});

test('usual weeks are drawn where no own mark stands, and only of members', () => {
  read.setRange({ fromDay: MONDAY, toDay: '2026-03-08' });
  hold([on(MONDAY, home, 'am')], [usually(1, office)]);
  const { drawn, dayOf, ownDayOf } = read.get();
  expect(drawn.get('ann')).toEqual([on(MONDAY, home, 'am'), on(MONDAY, office, 'pm')]);
  expect([dayOf('ann', '2026-03-09').day, ownDayOf('ann', '2026-03-09').day]).toEqual([office, null]);
  desk.set({ roster: [member('boss')] });
  expect([read.get().drawn.size, read.get().patternOf('ann')]).toEqual([0, []]);
});

test('the form starts from what the day shows, and another part from what that part says', () => {
  hold([on(TODAY, office, 'am'), on(TODAY, home, 'pm'), on(THURSDAY, { kind: 'office', officeId: 'o' })]);
  const form = formFor(TODAY);
  expect(form.get().draft).toMatchObject({ part: 'am', kind: 'office' });
  form.pickPart('pm');
  expect(form.get().draft.kind).toBe('home');
  form.set({ kind: 'away', place: ' ' });
  form.pickPart('am');
  expect(form.get()).toMatchObject({ draft: { kind: 'away' }, blocked: 'Say where you will be.' });
  const whole = formFor(THURSDAY);
  whole.pickPart('am');
  expect(whole.get().draft).toMatchObject({ part: 'am', officeId: 'o' });
  expect(formFor('2026-03-10').get().draft).toMatchObject({ part: 'day', kind: 'home' });
});

test('a mark that changes nothing can’t be saved, and several days are marked as whole days', () => {
  hold([on(MONDAY, home, 'day', TUESDAY), on(THURSDAY, office, 'am')], [usually(3, home)]);
  const form = formFor(MONDAY);
  expect(form.get()).toMatchObject({ blocked: WORK_FORM_UNCHANGED, status: '', stretch: { toDay: TUESDAY } });
  form.set({ toDay: TUESDAY });
  expect(form.get()).toMatchObject({ status: WORK_FORM_UNCHANGED, stretch: null });
  form.set({ toDay: THURSDAY, part: 'am' });
  expect(form.get()).toMatchObject({
    blocked: null,
    status: WORK_FORM_REPLACES_HALVES,
    stretch: { toDay: TUESDAY },
  });
  form.save();
  expect(desk.sent()).toMatchObject([{ type: 'work-location-set', part: 'day', location: home }]);
  const usual = formFor(TODAY);
  expect(usual.get()).toMatchObject({ blocked: null, clearBlocked: WORK_FORM_NOTHING_TO_CLEAR });
});

test('a write lands by its own nonce; what was changed while it was saved keeps the form open', async () => {
  hold();
  const form = formFor(TODAY);
  form.save();
  const [first] = desk.sent();
  echo([], 'other');
  expect(form.get().flight.busy).toBe(true);
  form.set({ kind: 'office' });
  echo([on(TODAY, home)], first?.nonce);
  expect([landed, form.get().dirty, form.get().flight.busy]).toEqual([0, true, false]);
  form.save();
  echo([on(TODAY, office)], desk.sent()[0]?.nonce);
  expect([landed, form.get().status]).toEqual([1, 'Saved.']);
  form.clear();
  echo([], desk.sent()[0]?.nonce);
  expect([landed, form.get().draft.kind]).toEqual([2, 'home']);
  form.set({ toDay: '2026-05-02' });
  form.save();
  desk.sent();
  await desk.clock.advance(10_000);
  expect(form.get().flight.error).toBe(NO_ANSWER);
  expect(desk.sent()).toMatchObject([
    { fromDay: TODAY, toDay: '2026-04-14' },
    { fromDay: '2026-04-15', toDay: '2026-05-02' },
  ]);
  desk.set({ authed: false });
  form.save();
  expect(desk.sent()).toEqual([]);
});

test('a write whose answer was lost lands once the server is known to have it', async () => {
  // Later than the days that the page behind the form has loaded.
  const day = '2026-05-20';
  hold([on(day, office)], [usually(1, home)]);
  const form = formFor(day);
  form.clear();
  desk.sent();
  desk.reconnect();
  expect(desk.sent()).toMatchObject([{ type: 'work-locations-req', fromDay: day, toDay: day }]);
  const answer = (spans: object[], fromDay = day) =>
    desk.take('work-locations', {
      fromDay,
      toDay: fromDay,
      members: [{ userId: 'ann', spans }],
      offices: [],
    });
  answer([], TODAY);
  answer([on(day, office)]);
  await desk.clock.advance(10_000);
  expect([landed, form.get().flight.error]).toEqual([0, NO_ANSWER]);
  answer([]);
  expect([landed, form.get().flight]).toEqual([1, { busy: false, error: null, done: 1 }]);

  const week = weekForm();
  week.clear();
  desk.sent();
  desk.reconnect();
  expect(desk.asked()).toEqual(['work-patterns-req']);
  // Switching the feature off hides the weeks, which doesn't mean that they were cleared.
  desk.set({ community: { ...company, workLocationsOff: true } });
  expect([landed, week.get().flight.busy]).toEqual([1, true]);
  desk.set({ community: company });
  desk.take('work-patterns', { members: [] });
  expect([landed, week.get().flight.busy]).toEqual([2, false]);
});

test('clearing a day may break the limit on remote days too, unless the usual week is to blame', () => {
  const workLimit = { maxRemoteDays: 2, officeWeekdays: [], block: true };
  start({ workLimit });
  hold([on(MONDAY, home, 'day', TUESDAY), on(THURSDAY, office)], [usually(4, home)]);
  const form = formFor(THURSDAY);
  form.set({ kind: 'home' });
  expect(form.get().blocked).toContain('That makes 3 remote days');
  // Also a form that was only opened says why it can't be saved.
  hold([on(MONDAY, home, 'day', TUESDAY)]);
  expect(formFor(THURSDAY).get()).toMatchObject({
    dirty: false,
    status: expect.stringContaining('3 remote days'),
  });
  start({ workLimit: { ...workLimit, block: false } });
  hold([on(MONDAY, home, 'day', TUESDAY)]);
  const warned = formFor(THURSDAY).get();
  expect([warned.blocked, warned.limitWarning]).toEqual([null, expect.stringContaining('3 remote days')]);
});

test('the usual week is edited by day and half, and untouched days follow the server', () => {
  hold([], [usually(1, home), usually(5, office)]);
  const form = weekForm();
  expect(form.get()).toMatchObject({ blocked: WORK_PATTERN_UNCHANGED, status: '', dirty: false });
  form.toggleSplit(1);
  expect(form.get().dirty).toBe(false);
  form.setHalf(1, 'pm', 'office:o');
  desk.take('work-pattern-update', { userId: 'ann', days: [usually(1, home), usually(2, office)] });
  form.save();
  const [frame] = desk.sent();
  const days = [
    usually(1, home, 'am'),
    usually(1, { kind: 'office', officeId: 'o' }, 'pm'),
    usually(2, office),
  ];
  expect(frame).toMatchObject({ type: 'work-pattern-set', days });
  desk.take('work-pattern-update', { userId: 'ann', days, appliedNonce: frame?.nonce });
  expect([landed, form.get().status]).toEqual([1, 'Saved.']);
  form.clear();
  expect(desk.sent()).toMatchObject([{ days: [] }]);
});

test('a usual week beyond the limit is refused, and going without one never is', () => {
  start({ workLimit: { maxRemoteDays: 2, officeWeekdays: [], block: true } });
  hold([], [usually(1, home), usually(2, home)]);
  const form = weekForm();
  form.setDay(3, 'home');
  expect(form.get().status).toBe('Your usual week has 3 remote days — your company asks for at most 2.');
  for (const weekday of [1, 2, 3]) form.setDay(weekday, 'office:');
  expect(form.get()).toMatchObject({ blocked: null, dirty: true });
});
