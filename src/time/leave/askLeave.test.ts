import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { hours, workweek } from '../doubles/hours';
import { askedLeave, pricedDay } from '../doubles/requests';
import { company, createTimeDesk, member } from '../doubles/timeDesk';
import { HOURS_NOT_CONFIRMED, HOURS_OFFLINE } from '../hours/hoursEditorRules';
import type { LeaveRequest } from '../records';
import { type AskLeaveOptions, createAskLeave } from './askLeave';
import { askStripDay } from './askLeaveView';
import { createMyTime } from './myTime';

const holiday = { id: 'holiday', name: 'Holiday', deductsFromBalance: true };
const care = { id: 'care', name: 'Care leave', deductsFromBalance: false };

interface Held {
  types?: object[];
  mine?: LeaveRequest[];
  balance?: object;
  options?: Partial<AskLeaveOptions>;
  userId?: string;
}

/** 3 March 2026, a Tuesday, with 40h of leave left. */
function start({
  types = [holiday, care],
  mine = [],
  balance = {},
  options = {},
  userId = 'ann',
}: Held = {}) {
  const features = { leaveSpans: true, leaveCarry: true };
  const roster = [member('ann'), member('boss')];
  const desk = createTimeDesk(
    { features, roster, community: { ...company, scheduleHorizonDays: 400 } },
    createFakeClock(Date.UTC(2026, 2, 3, 9)),
  );
  const myTime = createMyTime(desk.gateway, company, userId, desk.clock);
  const store = (requests: LeaveRequest[]) => desk.take('leave-requests', { scope: 'mine', requests });
  store(mine);
  desk.take('leave-types', { types });
  desk.take('leave-balance', {
    userId,
    leaveYear: '2026',
    entitlementMinutes: 9600,
    usedMinutes: 7200,
    remainingMinutes: 2400,
    ...balance,
  });
  desk.take('member-schedules', { userId, schedules: [workweek()] });
  desk.take('schedule-deviations', {
    userId,
    fromDay: '2026-01-01',
    toDay: '2027-05-01',
    deviations: [],
    corrections: [],
  });
  let landed = 0;
  const onLanded = () => void landed++;
  const ask = createAskLeave(desk.gateway, myTime, { onLanded, ...options }, desk.clock);
  ask.open();
  const fill = (from: string, to = from, typeId = 'holiday') => {
    ask.setTypeId(typeId);
    ask.setFrom(from);
    ask.setTo(to);
  };
  const cost = () => {
    const { preview } = ask.get();
    return [preview?.big?.map(({ text }) => text).join(''), preview?.after?.text];
  };
  return { desk, ask, fill, cost, store, landed: () => landed };
}

test('the form says what leave costs, of which year, and what is left', () => {
  const { desk, ask, fill, cost } = start();
  const costs = (from: string, to?: string, typeId?: string) => {
    fill(from, to, typeId);
    return cost();
  };
  expect(costs('2026-03-05', '2026-03-06')).toEqual(['This uses 16h', '24h left']);
  expect(costs('2026-03-09', '2026-03-16')).toEqual(['This uses 48h', '8h over']);
  expect(ask.get().preview).toMatchObject({ over: true, after: { approx: '≈ −1 day' } });
  expect(ask.get().preview?.small).toContain('Going over is allowed');
  expect(costs('2026-03-05', '2026-03-05', 'care')).toEqual([
    'This is 8h of Care leave, which doesn’t come out of your balance.',
    undefined,
  ]);
  expect(ask.get().route).toBe('Goes to whoever above you approves leave.');
  expect(costs('2027-01-04')).toEqual(['This uses 8h, charged to 2027’s leave.', undefined]);
  expect(costs('2026-12-30', '2027-01-01')).toEqual([
    'This uses 24h — charged to 2026 and 2027’s leave, each year for its own days.',
    undefined,
  ]);
  const [fromDay, toDay] = ['2026-01-01', '2027-05-01'];
  const deviations = [{ dayKey: '2027-01-01', blocks: [] }];
  desk.take('schedule-deviations', { userId: 'ann', fromDay, toDay, deviations, corrections: [] });
  expect(costs('2026-12-30', '2027-01-03')).toEqual(['This uses 16h', '24h left']);
  fill('2026-03-07');
  expect(ask.get()).toMatchObject({
    canSend: false,
    live: 'You do not work on any of those days, so there is no leave to take.',
  });
});

test('carried hours are offered until they lapse, and those that lapse before are no longer counted', () => {
  const carried = {
    inMinutes: 600,
    cappedMinutes: 0,
    takenMinutes: 0,
    paidOutMinutes: 0,
    expiredMinutes: 0,
    atRiskMinutes: 600,
    expiresOn: '2026-07-01',
    remainingMinutes: 600,
  };
  const year = { entitlementMinutes: 9600, takenMinutes: 7800, remainingMinutes: 1800 };
  const pots = { takenMinutes: 7800, totalRemainingMinutes: 2400, year, carried };
  const { ask, fill, cost } = start({ balance: { pots } });
  fill('2026-03-05', '2026-03-06');
  expect(ask.get()).toMatchObject({ offerPot: true, carriedMinutes: 600 });
  expect(ask.get().preview?.notes).toEqual(['10h from carried hours · 6h from 2026’s hours']);
  fill('2026-07-01');
  expect(ask.get().offerPot).toBe(false);
  expect(ask.get().preview?.notes).toEqual([
    'Your carried hours expire on 1 July, so this comes from 2026’s hours.',
  ]);
  expect(cost()).toEqual(['This uses 8h', '22h left']);

  // In a new year, the carried hours may be all there is yet.
  const unset = { entitlementMinutes: null, remainingMinutes: null };
  const newYear = start({ balance: { ...unset, pots: { ...pots, year: { ...year, ...unset } } } });
  newYear.fill('2026-03-05', '2026-03-06');
  expect(newYear.cost()).toEqual(['This uses 16h, charged to 2026’s leave.', undefined]);
  newYear.fill('2026-07-01');
  expect(newYear.cost()[0]).toContain('no balance to take it from');
});

test('the form says how many carried hours expire before the leave, if others remain', () => {
  const lot = (fromYear: string, remainingMinutes: number, expiresOn: string | null) => ({
    kind: 'extra',
    fromYear,
    inMinutes: remainingMinutes,
    expiresOn,
    atRiskMinutes: expiresOn ? remainingMinutes : 0,
    remainingMinutes,
  });
  const carried = {
    inMinutes: 900,
    remainingMinutes: 900,
    lots: [lot('2024', 600, '2026-07-01'), lot('2025', 300, null)],
  };
  const year = { entitlementMinutes: 9600, remainingMinutes: 1500 };
  const { ask, fill, cost } = start({ balance: { pots: { totalRemainingMinutes: 2400, year, carried } } });
  const notes = (day: string) => {
    fill(day);
    return ask.get().preview?.notes;
  };
  expect(notes('2026-06-30')).toEqual(['8h from carried hours']);
  expect(notes('2026-07-01')).toEqual([
    '10h of your carried hours expire before then.',
    '5h from carried hours · 3h from 2026’s hours',
  ]);
  expect(cost()).toEqual(['This uses 8h', '22h left']);
});

test('part of a single day can be asked for, and own hours keep their length', () => {
  const { ask, fill, cost } = start();
  fill('2026-03-05');
  ask.pickPart('morning');
  expect([ask.get().hours, cost()[0]]).toEqual([{ startMinute: 540, endMinute: 780 }, 'This uses 4h']);
  ask.pickPart('other');
  const own = () => [ask.get().shownStart, ask.get().shownEnd];
  expect(own()).toEqual([540, 780]);
  ask.setHours('start', 840);
  expect(own()).toEqual([840, 1080]);
  ask.setHours('start', 1380);
  expect(own()).toEqual([1380, 1440]);
  ask.pickPart('morning');
  ask.setTo('2026-03-06');
  expect(ask.get()).toMatchObject({ shownPart: 'full', hours: null, offerHours: false });
  ask.setFrom('2026-03-10');
  expect(ask.get()).toMatchObject({ to: '2026-03-10', shownPart: 'morning' });
});

test('a request is done when it shows up, however late, and never goes out twice or offline', async () => {
  const twin = askedLeave({ id: 'old' });
  const { desk, ask, fill, store, landed } = start({ mine: [twin] });
  fill('2026-03-05', '2026-03-06');
  ask.setNote('  ');
  desk.set({ authed: false });
  desk.sent();
  ask.send();
  expect([desk.sent(), ask.get().route]).toEqual([[], HOURS_OFFLINE]);
  desk.set({ authed: true });
  desk.sent();
  ask.send();
  ask.send();
  const request = { typeId: 'holiday', fromDay: '2026-03-05', toDay: '2026-03-06' };
  expect(desk.sent()).toEqual([{ type: 'leave-request', communityId: 'c', ...request }]);
  ask.setNote('too late');
  expect(ask.get()).toMatchObject({ sending: true, note: '  ' });
  store([twin]);
  await desk.clock.advance(12_000);
  expect([ask.get().sending, landed(), ask.get().error]).toEqual([false, 0, HOURS_NOT_CONFIRMED]);
  store([twin, askedLeave({ id: 'new' })]);
  expect([landed(), ask.draftToPark()]).toEqual([1, null]);
});

test('a refusal keeps what was entered and is told', () => {
  const { desk, ask, fill, landed } = start();
  fill('2026-03-05');
  ask.send();
  desk.refuse('leave-request', 'Not now.');
  expect(ask.get()).toMatchObject({ error: 'Not now.', canSend: true, from: '2026-03-05' });
  ask.setNote('please');
  expect([ask.get().error, landed(), ask.draftToPark()?.note]).toEqual([null, 0, 'please']);
});

test('the only kind of leave is chosen, and never replaced by another one', () => {
  const { ask, desk } = start({ types: [holiday] });
  ask.setFrom('2026-03-05');
  expect(ask.get()).toMatchObject({ typeId: 'holiday', canSend: true });
  desk.take('leave-types', { types: [{ ...holiday, archivedAt: 1 }, care] });
  expect(ask.get()).toMatchObject({ typeId: '', canSend: false });
  expect(ask.get().route).toContain('Choose the kind of leave');
  ask.setTypeId('care');
  expect(ask.get()).toMatchObject({ typeId: 'care', canSend: true });
  expect(start({ userId: 'boss' }).ask.get().route).toContain('approved as soon as you send it');
});

test('the strip of days shows the hours and the leave of each', () => {
  const approved = askedLeave({
    state: 'approved',
    days: [{ ...pricedDay('2026-03-05', '9-17', 240), taken: hours('9-13') }, pricedDay('2026-03-06')],
  });
  const { ask, fill, desk } = start({ mine: [approved] });
  fill('2026-03-05', '2026-03-07');
  const told = ask.get().strip.map((day) => askStripDay(day, { startMinute: 780, endMinute: 1020 }));
  expect(told.map(({ text }) => text)).toEqual(['4h · part on leave', 'on leave', '—']);
  expect([told[0]?.blocked, askStripDay(ask.get().strip[0]!).blocked]).toEqual([false, true]);
  // The fields below would move with each reconnect otherwise.
  const { strip, preview } = ask.get();
  desk.reconnect();
  expect(ask.get()).toMatchObject({ strip, preview, canSend: false });
});
