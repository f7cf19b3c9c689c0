import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { hours, workweek } from '../doubles/hours';
import { askedLeave, pricedDay } from '../doubles/requests';
import { company, createTimeDesk, type TimeDesk } from '../doubles/timeDesk';
import { createMyTime } from './myTime';

const TUESDAY = Date.UTC(2026, 2, 3, 9);
const types = [
  { id: 'holiday', name: 'Holiday', deductsFromBalance: true },
  { id: 'old', name: 'Old', deductsFromBalance: false, archivedAt: 1 },
];

function start(fields: Parameters<typeof createTimeDesk>[0] = {}, at = TUESDAY) {
  const desk = createTimeDesk({ features: { holidays: true }, ...fields }, createFakeClock(at));
  const model = createMyTime(desk.gateway, fields.community ?? company, 'ann', desk.clock);
  return { desk, model, close: model.open() };
}

const balance = (leaveYear: string, remainingMinutes: number, fields = {}) => ({
  userId: 'ann',
  leaveYear,
  entitlementMinutes: 9600,
  usedMinutes: 0,
  remainingMinutes,
  ...fields,
});

function answerAll(
  desk: TimeDesk,
  { mine = [], schedules = [workweek()] }: { mine?: object[]; schedules?: object[] } = {},
) {
  desk.take('leave-types', { types: [...types] });
  desk.take('holiday-calendars', {
    days: [{ calendarId: 'nl', dayKey: '2026-04-27', name: 'King’s Day' }],
    defaultCalendarId: 'nl',
  });
  desk.take('leave-balance', balance('2026', 2400, { sick: { usedMinutes: 480, allowanceMinutes: null } }));
  desk.take('leave-requests', { scope: 'mine', requests: mine });
  desk.take('schedule-requests', { scope: 'mine', requests: [] });
  desk.take('member-schedules', { userId: 'ann', schedules });
  const days = { userId: 'ann', corrections: [] };
  desk.take('schedule-deviations', {
    ...days,
    fromDay: '2026-01-01',
    toDay: '2026-03-02',
    deviations: [],
  });
  expect(desk.gateway.time.scheduleDeviations.get('c')?.get('ann')).toHaveLength(1);
  desk.take('schedule-deviations', {
    ...days,
    fromDay: '2026-03-03',
    toDay: '2026-06-01',
    deviations: [{ dayKey: '2026-03-05', blocks: hours('9-13'), updatedAt: 1 }],
  });
}

/** The requests that the page sends, in this order. */
const everything = [
  'leave-types-req',
  'holiday-calendars-req',
  'leave-balance-req',
  'leave-request-list-req',
  'schedule-request-list-req',
  'member-schedule-list-req',
  'schedule-deviation-list-req',
  'schedule-deviation-list-req',
];

test('the page requests all it needs once, repeats what is missing, and gives up in the end', async () => {
  const { desk, model } = start();
  expect(desk.asked()).toEqual(everything);
  await desk.clock.advance(4000);
  expect(desk.asked()).toEqual(everything);
  await desk.clock.advance(25_000);
  expect([desk.asked().length, model.get().loadTimedOut]).toEqual([4 * everything.length, false]);
  await desk.clock.advance(1000);
  expect(model.get()).toMatchObject({ loadTimedOut: true, loaded: false });
  model.retry();
  expect([desk.asked(), model.get().loadTimedOut]).toEqual([everything, false]);
  answerAll(desk);
  expect(model.get()).toMatchObject({ loaded: true, pricingReady: true });
  expect([desk.asked(), desk.clock.pending]).toEqual([[], 0]);
});

test('the balance of another year follows that year’s contract, and a past year is worded as past', () => {
  const { desk, model } = start();
  const half = { id: 's2', effectiveFrom: '2027-01-01', contractedWeeklyMinutes: 1200 };
  answerAll(desk, { schedules: [workweek(), workweek('9-13', half)] });
  const told = (year: string) => {
    desk.take('leave-balance', balance(year, 2400, { sick: { usedMinutes: 480, allowanceMinutes: null } }));
    model.setYear(year);
    const { balanceSentence, sickSentence } = model.get();
    return [balanceSentence?.headline, sickSentence?.headline];
  };
  expect(told('2027')).toEqual(['You have ≈ 10 days left', 'Sick in 2027: ≈ 2 days']);
  expect(told('2026')).toEqual(['You have ≈ 5 days left', 'Sick this year: ≈ 1 day']);
  expect(told('2025')[0]).toBe('You had 40h left');
});

test('after a break everything is asked for anew, hours too, and the other year when it is chosen', () => {
  const { desk, model } = start();
  desk.take('leave-balance', balance('2027', 2400));
  answerAll(desk);
  desk.sent();
  desk.reconnect();
  const asked = desk.asked();
  expect(asked).toEqual(expect.arrayContaining(['member-schedule-list-req', 'leave-balance-req']));
  expect(asked.filter((type) => type === 'schedule-deviation-list-req')).toHaveLength(2);
  answerAll(desk);
  desk.sent();
  model.setYear('2027');
  expect(model.get().balanceSentence?.headline).toBe('You have ≈ 5 days left');
  expect(desk.sent()).toMatchObject([{ type: 'leave-balance-req', leaveYear: '2027' }]);
  desk.take('leave-balance', balance('2027', 480));
  expect(model.get().balanceSentence?.headline).toBe('You have ≈ 1 day left');
  expect(desk.clock.pending).toBe(0);
});

test('a page that opens again asks anew for all that it shows, and shows meanwhile what it had', () => {
  const { desk, close } = start();
  answerAll(desk);
  close();
  desk.sent();
  const again = createMyTime(desk.gateway, company, 'ann', desk.clock);
  again.open();
  expect(desk.asked()).toEqual(everything);
  expect(again.get().priceSpan('2026-03-09', '2026-03-09')).toMatchObject({ minutes: 480 });
  answerAll(desk, { schedules: [workweek('9-13')] });
  expect(again.get().priceSpan('2026-03-09', '2026-03-09')).toMatchObject({ minutes: 240 });
  expect([desk.asked(), desk.clock.pending]).toEqual([[], 0]);
});

test('days are priced by the hours in force, with changed days, holidays and leave', () => {
  const { desk, model } = start();
  const nextYear = askedLeave({
    id: 'n',
    fromDay: '2027-01-04',
    toDay: '2027-01-04',
    days: [pricedDay('2027-01-04')],
  });
  const halves = ['9-12', '13-15'].map((taken, i) =>
    askedLeave({
      id: `h${i}`,
      state: 'approved',
      days: [
        { ...pricedDay('2026-03-10', '9-17', 120), taken: hours(taken) },
        pricedDay('2026-03-14', '', 0),
      ],
    }),
  );
  answerAll(desk, { mine: [...halves, nextYear, askedLeave()] });
  const page = model.get();
  expect(page.priceSpan('2026-03-04', '2026-03-09')).toMatchObject({ minutes: 480 + 240 + 480 + 480 });
  expect(page.priceSpan('2026-04-27', '2026-04-28')).toMatchObject({ minutes: 480 });
  expect(page.priceSpan('2025-12-31', '2026-01-02')).toEqual({ unpriceable: '2025-12-31' });
  expect(page.priceSpan('2026-03-04', '2026-06-02')).toBeUndefined();
  expect([...page.approvedCover]).toEqual([['2026-03-10', hours('9-12 13-15')]]);
  expect([...page.approvedDays]).toEqual(['2026-03-10']);
  expect(page.daysOf('2026-04-26', '2026-04-27')).toMatchObject([
    { blocks: [], leave: false },
    { blocks: [], holiday: 'King’s Day' },
  ]);
  expect(page.presetsFor('2026-03-05')?.morning).toEqual({ startMinute: 540, endMinute: 660 });
  // Leave requested for next year doesn't count as pending in this year's balance.
  expect([page.pendingMinutes, page.pendingCount]).toEqual([960, 2]);
  expect(page.sickSentence?.headline).toBe('Sick this year: ≈ 1 day');
  expect([page.liveTypes.length, page.typeName('old'), page.typeName('gone')]).toEqual([1, 'Old', 'Leave']);
});

test('today is the day of the schedule’s zone, and in January the old year can still be put right', () => {
  const { desk, model } = start({}, Date.UTC(2026, 0, 5, 20));
  desk.take('member-schedules', {
    userId: 'ann',
    schedules: [workweek('9-17', { zone: 'Pacific/Auckland' })],
  });
  expect(model.get()).toMatchObject({ todayKey: '2026-01-06', window: { earliestDay: '2025-12-01' } });
  const far = start({ community: { ...company, scheduleHorizonDays: 500 } }).model.get();
  expect([far.window.latestDay, far.pricingTo]).toEqual(['2027-07-16', '2027-04-06']);
});

test('the page opens on the leave year of the member’s time zone, not the phone’s', () => {
  const { desk, model } = start({}, Date.UTC(2026, 11, 31, 12));
  const years = () => desk.sent().flatMap((frame) => (frame.leaveYear ? [frame.leaveYear] : []));
  expect([model.get().year, years()]).toEqual(['2026', ['2026']]);
  const schedules = [workweek('9-17', { zone: 'Pacific/Auckland' })];
  desk.take('member-schedules', { userId: 'ann', schedules });
  expect([model.get().year, years()]).toEqual(['2027', ['2027']]);
  model.setYear('2026');
  expect(model.get().year).toBe('2026');
});

test('outside a company only the members are asked for', () => {
  const { desk, model } = start({ community: { ...company, kind: 'social' }, roster: null });
  expect([desk.asked(), model.get().loaded]).toEqual([['community-roster-req'], true]);
});

test('somebody coming online changes nothing that is shown', () => {
  const { desk, model } = start();
  const before = model.get();
  const roster = [...desk.gateway.communities.rosters.get('c')!.values()];
  desk.set({ roster: roster.map((one) => ({ ...one, status: 'offline' as const })) });
  expect(model.get()).toBe(before);
  desk.set({ roster: roster.map((one) => ({ ...one, displayName: 'New' })) });
  expect(model.get().nameOf('ann')).toBe('New');
});
