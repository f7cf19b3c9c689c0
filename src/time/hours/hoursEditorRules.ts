// Rules and texts of the hours editor.
import {
  type CalendarDay,
  calendarDayFromDayNumber,
  compareDays,
  dayNumberFromCalendarDay,
  laterDay,
  shiftDay,
  weekStartDayNumber,
} from '../../vocabulary/dates/calendar';
import { MAX_DEVIATION_RANGE_DAYS, SCHEDULE_HORIZON_DEFAULT_DAYS } from '../../vocabulary/limits';
import { plural } from '../../vocabulary/plural';
import type { DayBlock, DayEdit } from '../records';
import { overlongDay, type RestViolation } from './dailyRest';
import { blockEnd, type DayBlocks, extendDayBlocks } from './dayBlocks';
import { formatMinutes } from './durations';
import type { HoursOfDay } from './schedules';
import { placementRefusal, type RulesOfDay } from './workingRules';

export { SEND_ONCE_ONLINE as HOURS_OFFLINE } from '../../vocabulary/chat/pendingRows';

/** How much shorter a day can be made at once, in minutes. */
export const SHORTER_STEPS: readonly number[] = [15, 30, 45, 60, 90, 120, 150, 180, 210, 240];
export const SHORTER_DAY_HINT = 'Work less on one day and make the hours up on another — no leave is used.';
export const SAME_DAY_ASK_WARNING =
  'This is for today and still needs approval — nobody may see it before you leave.';
export const HOURS_NOT_CONFIRMED =
  'The server has not confirmed that change yet, and it may still arrive. Check what you have asked for before sending it again.';

const MAKE_UP_SEARCH_DAYS = 14;
const MAX_MAKE_UP_SLOTS = 2;

/** The days that a member can edit, from this Monday on; at most as many as one answer about changed days covers. */
export function hoursEditWindow(today: CalendarDay, horizonDays = SCHEDULE_HORIZON_DEFAULT_DAYS) {
  const day = dayNumberFromCalendarDay(today);
  const monday = weekStartDayNumber(day);
  const last = Math.min(day + horizonDays, monday + MAX_DEVIATION_RANGE_DAYS - 1);
  return { firstDay: calendarDayFromDayNumber(monday), lastDay: calendarDayFromDayNumber(last) };
}

/** Null blocks put the day back to the normal week. */
export const upsertEdit = (
  edits: readonly DayEdit[],
  dayKey: CalendarDay,
  blocks: DayBlocks | null,
): DayEdit[] =>
  [...edits.filter((edit) => edit.dayKey !== dayKey), { dayKey, blocks }].sort((a, b) =>
    compareDays(a.dayKey, b.dayKey),
  );

interface HoursTally {
  readonly hasRealChange: boolean;
  readonly net: number;
  readonly movedMinutes: number;
  readonly days: number;
}

export function hoursTallyText({ hasRealChange, net, movedMinutes, days }: HoursTally): string {
  if (!hasRealChange) return 'Change the hours above, then send.';
  if (net < 0) return `${formatMinutes(net)} still to place.`;
  if (net > 0) return `${formatMinutes(net)} more than you have taken from another day.`;
  return movedMinutes === 0
    ? 'The same hours, placed differently.'
    : `Balanced — ${formatMinutes(movedMinutes)} moved across ${plural(days, 'day')}.`;
}

export function hoursEditHint(hasFlexDays: boolean, canManageOwn: boolean): string {
  if (hasFlexDays)
    return 'Your hours are flexible: move them within a day yourself, inside your working rules. Moving hours to another day is asked for — every hour you take off one day has to land on another.';
  return canManageOwn
    ? 'Move hours between days. Every hour you take off one day has to land on another.'
    : 'Move hours between days, then send it for approval. Every hour you take off one day has to land on another — time you do not mean to work at all is leave, not a schedule change.';
}

export const restWarningText = (
  { restMinutes, fromDay, toDay }: RestViolation,
  labelFor: (day: CalendarDay) => string,
): string =>
  `Only ${formatMinutes(restMinutes)} between ${labelFor(fromDay)} and ${labelFor(toDay)} — the usual minimum is 11 hours of rest. You can still send it.`;

export function hoursSubmitLabel(pending: boolean, direct: boolean): string {
  if (pending) return 'Sending…';
  return direct ? 'Apply the change' : 'Send for approval';
}

interface StartDay {
  readonly startDay: CalendarDay | null | undefined;
  readonly firstDay: CalendarDay;
  readonly lastDay: CalendarDay;
  readonly hoursReady: boolean;
  readonly effectiveFor: HoursOfDay;
}

/** Why the day for which the editor was opened can't be edited. */
export function startDayWhy({
  startDay,
  firstDay,
  lastDay,
  hoursReady,
  effectiveFor,
}: StartDay): string | null {
  if (!startDay) return null;
  if (startDay < firstDay) return 'That day is before this week, so its hours can no longer be changed here.';
  if (startDay > lastDay) return 'That day is further ahead than hours can be planned yet.';
  return hoursReady && !effectiveFor(startDay) ? 'You have no working schedule on that day.' : null;
}

interface MakeUp {
  readonly anchorDay: CalendarDay | null | undefined;
  readonly owed: number;
  readonly today: CalendarDay;
  readonly lastDay: CalendarDay;
  /** Days that can't take the hours: edited already, on leave, or over. */
  readonly editedDays: ReadonlySet<CalendarDay>;
  readonly effectiveFor: HoursOfDay;
  readonly rulesFor: RulesOfDay;
}

export interface MakeUpSlot {
  readonly dayKey: CalendarDay;
  readonly blocks: DayBlocks;
}

/** The next days that have room at their end for the hours taken off `anchorDay`. */
export function makeUpSlots(input: MakeUp): MakeUpSlot[] {
  const { anchorDay, owed, today, lastDay, editedDays, effectiveFor, rulesFor } = input;
  const slots: MakeUpSlot[] = [];
  if (!owed || !anchorDay) return slots;
  const first = laterDay(shiftDay(anchorDay, 1), today);
  for (let i = 0; i < MAKE_UP_SEARCH_DAYS && slots.length < MAX_MAKE_UP_SLOTS; i++) {
    const dayKey = shiftDay(first, i);
    if (dayKey > lastDay) break;
    const from = editedDays.has(dayKey) ? null : effectiveFor(dayKey);
    const blocks = from && extendDayBlocks(from, owed, 'end');
    if (!blocks || overlongDay([{ dayKey, from, to: blocks }])) continue;
    const rules = rulesFor(dayKey);
    if (!rules?.flex || !placementRefusal(blocks, rules)) slots.push({ dayKey, blocks });
  }
  return slots;
}

/** What "Add a block" adds to the day. */
export function nextBlockSeed(blocks: DayBlocks): DayBlock {
  const last = blocks.at(-1);
  return last
    ? { startMinute: Math.min(blockEnd(last), 23 * 60), minutes: 60 }
    : { startMinute: 9 * 60, minutes: 8 * 60 };
}
