// A member's hours on each day, from their schedules, changed days and the holidays.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import type { HolidayCalendars, MemberSchedule, ScheduleDeviation } from '../records';
import { holidayDayBlocks, holidayLookupOf, holidayNameForDay } from './holidays';
import { type Deviations, deviationsByDay, type HoursOfDay, scheduleForDay } from './schedules';

interface MemberHours {
  readonly deviations: Deviations;
  readonly effectiveFor: HoursOfDay;
  /** The hours of the normal week, without changes of single days. */
  readonly normalFor: HoursOfDay;
  readonly holidayOf: (day: CalendarDay) => string | null;
}

export function memberHours(
  schedules: readonly MemberSchedule[],
  changed: readonly ScheduleDeviation[],
  calendars: Pick<HolidayCalendars, 'days' | 'defaultCalendarId'> | undefined,
): MemberHours {
  const deviations = deviationsByDay(changed);
  const holidays = holidayLookupOf(calendars?.days ?? []);
  const defaultCalendarId = calendars?.defaultCalendarId ?? null;
  const on = (dayKey: CalendarDay) => ({ dayKey, schedules, defaultCalendarId, holidays });
  return {
    deviations,
    effectiveFor: (day) => holidayDayBlocks({ ...on(day), deviations }),
    normalFor: (day) => holidayDayBlocks(on(day)),
    holidayOf(day) {
      const own = holidayNameForDay(on(day));
      if (own !== null || !defaultCalendarId || scheduleForDay(schedules, day)) return own;
      return holidays(defaultCalendarId, day);
    },
  };
}
