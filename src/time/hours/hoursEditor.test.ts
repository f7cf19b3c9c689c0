import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { PERM } from '../../vocabulary/community/permissions';
import { hours, workweek } from '../doubles/hours';
import { askedHours, askedLeave, pricedDay } from '../doubles/requests';
import { company, createTimeDesk } from '../doubles/timeDesk';
import type { HoursRequest, LeaveRequest } from '../records';
import { createHoursEditor, type HoursEditorOptions } from './hoursEditor';
import { HOURS_NOT_CONFIRMED } from './hoursEditorRules';

const [MONDAY, TUESDAY, WEDNESDAY, THURSDAY, FRIDAY] = [2, 3, 4, 5, 6].map((day) => `2026-03-0${day}`) as [
  string,
  string,
  string,
  string,
  string,
];
const flexible = { id: 'r', flex: true, window: Array(7).fill(null), core: Array(7).fill([]) };

interface Held {
  perms?: number;
  flex?: boolean;
  text?: string;
  at?: number;
  leave?: LeaveRequest[];
  requests?: HoursRequest[] | null;
  options?: HoursEditorOptions;
}

/** The editor on Wednesday, 4 March 2026 at eleven, for a member who works eight hours a day. */
function start({
  perms = 0,
  flex = false,
  text = '9-17',
  at = Date.UTC(2026, 2, 4, 11),
  leave = [],
  requests = [],
  options = {},
}: Held = {}) {
  const desk = createTimeDesk({ perms, features: { flexHours: flex } }, createFakeClock(at));
  let settled = 0;
  const onSettled = () => void settled++;
  const editor = createHoursEditor(desk.gateway, company, 'ann', { onSettled, ...options }, desk.clock);
  editor.open();
  const deviate = (...deviations: [day: string, text: string, updatedAt: number][]) =>
    desk.take('schedule-deviations', {
      userId: 'ann',
      fromDay: MONDAY,
      toDay: '2026-06-30',
      deviations: deviations.map(([dayKey, worked, updatedAt]) => ({
        dayKey,
        blocks: hours(worked),
        updatedAt,
      })),
      corrections: [],
    });
  const list = (...mine: HoursRequest[]) => desk.take('schedule-requests', { scope: 'mine', requests: mine });
  const change = (day: string, worked: string | null) => {
    if (!editor.get().edits.some((edit) => edit.dayKey === day)) editor.addEditDay(day);
    editor.setEditBlocks(day, worked === null ? null : hours(worked));
  };
  desk.take('member-schedules', { userId: 'ann', schedules: [workweek(text, { zone: 'UTC' })] });
  desk.take('leave-requests', { scope: 'mine', requests: leave });
  if (flex) desk.take('working-rules', { sets: [flexible], defaultId: 'r' });
  deviate();
  if (requests) list(...requests);
  desk.sent();
  return { desk, editor, change, deviate, list, settled: () => settled };
}

test('hours are moved, never added or dropped, and only the days that change are sent', () => {
  const { desk, editor, change } = start();
  change(THURSDAY, '9-16');
  expect(editor.get()).toMatchObject({ net: -60, tally: '1h still to place.', canSubmit: false });
  change(FRIDAY, '9-18');
  change('2026-03-09', '9-17');
  expect(editor.get()).toMatchObject({
    canSubmit: true,
    direct: false,
    tally: 'Balanced — 1h moved across 3 days.',
  });
  editor.submit();
  expect(desk.sent()).toEqual([
    {
      type: 'schedule-change-request',
      communityId: 'c',
      changes: [
        { dayKey: THURSDAY, blocks: hours('9-16') },
        { dayKey: FRIDAY, blocks: hours('9-18') },
      ],
    },
  ]);
});

test('flexible hours and the right to change one’s own apply at once, but not for past hours', () => {
  const flex = start({ flex: true });
  flex.change(THURSDAY, '10-18');
  expect(flex.editor.get().direct).toBe(true);
  flex.change(WEDNESDAY, '8-16');
  expect(flex.editor.get()).toMatchObject({ direct: false, sameDayAsk: true });
  flex.editor.discard();
  flex.change(TUESDAY, '10-18');
  expect(flex.editor.get().direct).toBe(false);
  const trusted = start({ perms: PERM.MANAGE_OWN_SCHEDULE });
  trusted.change(THURSDAY, '9-16');
  trusted.change(FRIDAY, '9-18');
  expect(trusted.editor.get()).toMatchObject({ direct: true, canSubmit: true });
});

test('blocks may be added in any order', () => {
  const { editor, change } = start({ text: '13-17' });
  change(THURSDAY, '13-16 9-10');
  expect(editor.get()).toMatchObject({
    shapeError: null,
    canSubmit: true,
    edits: [{ blocks: hours('13-16 9-10') }],
  });
  change(THURSDAY, '19-22 6-7');
  expect(editor.get().restWarnings).toEqual([]);
  change(FRIDAY, '6-10');
  expect(editor.get().restWarnings).toMatchObject([{ fromDay: THURSDAY, restMinutes: 480 }]);
});

test('a day can go back to its normal hours even if they are too long to be chosen', () => {
  const { editor, change, deviate } = start({ text: '7-20', perms: PERM.MANAGE_OWN_SCHEDULE });
  deviate([THURSDAY, '7-19', 1], [FRIDAY, '6-20', 1]);
  change(THURSDAY, null);
  change(FRIDAY, null);
  expect(editor.get()).toMatchObject({ longDay: null, canSubmit: true });
  change(THURSDAY, '7-20');
  expect(editor.get()).toMatchObject({ longDay: THURSDAY, canSubmit: false });
});

test('the hours of a shorter day can be made up on days that have room for them', () => {
  const holiday = askedLeave({ state: 'approved', days: [pricedDay(FRIDAY)] });
  const offered = (at: number) => {
    const { editor } = start({ at, leave: [holiday], options: { shorter: true } });
    editor.setShortDay(TUESDAY);
    expect(editor.applyShorter()).toBe(TUESDAY);
    return { editor, days: editor.get().makeUp.map((slot) => slot.dayKey) };
  };
  expect(offered(Date.UTC(2026, 2, 4, 18, 30)).days).toEqual([THURSDAY, '2026-03-09']);
  const { editor, days } = offered(Date.UTC(2026, 2, 4, 11));
  expect(days).toEqual([WEDNESDAY, THURSDAY]);
  editor.addMakeUp(editor.get().makeUp[0]!);
  expect(editor.get()).toMatchObject({ owed: 0, net: 0, canSubmit: true });
  editor.setShortDay(FRIDAY);
  editor.applyShorter();
  expect(editor.get().edits.map((edit) => edit.dayKey)).toEqual([WEDNESDAY, FRIDAY]);
  editor.setShortDay('2026-03-07');
  expect([editor.applyShorter(), editor.get().error]).toEqual([
    null,
    'You do not work that day, so there is nothing to make shorter.',
  ]);
});

test('days outside the window, named twice or beyond the fourteenth are refused', () => {
  const { editor } = start();
  const why = (day: string) => [editor.addEditDay(day), editor.get().error];
  expect(why('2026-03-01')[1]).toBe('That day is outside the window a schedule change may cover.');
  expect(why(MONDAY)).toEqual([true, null]);
  expect(why(MONDAY)[1]).toBe('That day is already in this change.');
  for (let day = 10; day < 23; day++) editor.addEditDay(`2026-03-${day}`);
  expect(why('2026-03-30')[1]).toBe('A schedule change can cover at most 14 days.');
});

test('the editor settles only when the change it sent shows up, whatever the order of requests', () => {
  const older = askedHours({ id: 'older' });
  const { desk, editor, change, deviate, list, settled } = start({ requests: [older] });
  change(THURSDAY, '9-16');
  change(FRIDAY, '9-18');
  editor.submit();
  deviate(['2026-03-10', '9-12', 5]);
  list(askedHours({ id: 'older', state: 'approved' }));
  list(older, askedHours({ id: 'other', changes: [] }));
  editor.discard();
  expect([editor.get().pending, editor.get().edits.length, settled()]).toEqual([true, 2, 0]);
  list(older, askedHours({ id: 'new' }));
  expect([editor.get().pending, editor.get().edits.length, settled()]).toEqual([false, 0, 1]);
  expect(desk.clock.pending).toBe(0);
});

test('a change that needs no approval settles once its hours are in force', () => {
  const { editor, change, deviate, settled } = start({ perms: PERM.MANAGE_OWN_SCHEDULE });
  change(THURSDAY, '9-16');
  change(FRIDAY, '9-18');
  editor.submit();
  deviate([THURSDAY, '9-16', 1]);
  expect(settled()).toBe(0);
  deviate([THURSDAY, '9-16', 1], [FRIDAY, '9-18', 1]);
  expect([settled(), editor.get().isDirty]).toEqual([1, false]);
});

test('older decisions in the first list after sending don’t settle the change', () => {
  const { editor, change, list, settled } = start({ requests: null });
  change(THURSDAY, '9-16');
  change(FRIDAY, '9-18');
  editor.submit();
  list(askedHours({ id: 'before', state: 'declined' }));
  expect(settled()).toBe(0);
  list(askedHours({ id: 'before', state: 'declined' }), askedHours({ id: 'new' }));
  expect(settled()).toBe(1);
});

test('a refusal and a missing answer keep the edits, and a late arrival still counts', async () => {
  const { desk, editor, change, list, settled } = start();
  change(THURSDAY, '9-16');
  change(FRIDAY, '9-18');
  editor.submit();
  desk.refuse('schedule-change-request', 'Not these.');
  expect(editor.get()).toMatchObject({ error: 'Not these.', pending: false, isDirty: true, canSubmit: true });
  editor.submit();
  await desk.clock.advance(10_000);
  expect(editor.get()).toMatchObject({ error: HOURS_NOT_CONFIRMED, pending: false, isDirty: true });
  list(askedHours({ id: 'new' }));
  expect([editor.get().isDirty, editor.get().error, settled()]).toEqual([false, null, 1]);
});

test('the wait for the hours ends after ten seconds and can be started over', async () => {
  const desk = createTimeDesk();
  const editor = createHoursEditor(desk.gateway, company, 'ann', {}, desk.clock);
  const close = editor.open();
  const all = ['member-schedule-list-req', 'schedule-deviation-list-req', 'schedule-request-list-req'];
  expect(desk.asked()).toEqual(all);
  await desk.clock.advance(10_000);
  expect(editor.get().loadTimedOut).toBe(true);
  desk.sent();
  editor.retryLoad();
  expect([desk.asked(), editor.get().loadTimedOut]).toEqual([all, false]);
  close();
  expect(desk.clock.pending).toBe(0);
});

test('the day to shorten is today in the schedule’s time zone, if that can be changed', () => {
  const firstIn = (zone: string, at: number) => {
    const { desk, editor } = start({ at });
    desk.take('member-schedules', { userId: 'ann', schedules: [workweek('9-17', { zone })] });
    return editor.get().shortDay;
  };
  expect(firstIn('Asia/Tokyo', Date.UTC(2026, 2, 4, 22, 30))).toBe(THURSDAY);
  // In Honolulu it is still Sunday, but the days that can be changed begin on Monday.
  expect(firstIn('Pacific/Honolulu', Date.UTC(2026, 2, 2, 8))).toBe(MONDAY);
});
