// The months of the day picker.
import {
  type CalendarDay,
  calendarDayFromDayNumber,
  DEFAULT_FIRST_WEEKDAY,
  dayNumber,
  weekStartDayNumber,
} from '../../vocabulary/dates/calendar';

/** A month as YYYY-MM; comparing the texts orders the months. */
export type MonthKey = string;

export const monthOf = (day: CalendarDay): MonthKey => day.slice(0, 7);

export function shiftMonth(month: MonthKey, by: number): MonthKey {
  const [year = 0, number = 1] = month.split('-').map(Number);
  return monthOf(calendarDayFromDayNumber(dayNumber(year, number + by, 1)));
}

/** Always six weeks, so that the picker keeps its height. */
export function monthWeeks(month: MonthKey): CalendarDay[][] {
  const [year = 0, number = 1] = month.split('-').map(Number);
  const start = weekStartDayNumber(dayNumber(year, number, 1), DEFAULT_FIRST_WEEKDAY);
  const week = (at: number) =>
    Array.from({ length: 7 }, (_, i) => calendarDayFromDayNumber(start + at * 7 + i));
  return Array.from({ length: 6 }, (_, at) => week(at));
}

/** The month on which the day picker opens. */
export function firstMonth(from: CalendarDay, today: CalendarDay, minDay: CalendarDay): MonthKey {
  return monthOf(from || (today >= minDay ? today : minDay));
}

/** The range of days after a tap: a second tap ends it, any other starts a new one. */
export function chosenByTap(
  day: CalendarDay,
  { from, to, single }: { readonly from: CalendarDay; readonly to: CalendarDay; readonly single: boolean },
): readonly [from: CalendarDay, to: CalendarDay] {
  return !single && from !== '' && from === to && day >= from ? [from, day] : [day, day];
}
