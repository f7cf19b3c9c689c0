// Public holidays, and the hours a member works once they are taken out.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import type { HolidayDay, MemberSchedule } from '../records';
import type { DayBlocks } from './dayBlocks';
import { type Deviations, effectiveDayBlocks, scheduleForDay } from './schedules';

/** The holiday's name on a day of a calendar. */
type HolidayLookup = (calendarId: string, day: CalendarDay) => string | null;

type Version = Pick<MemberSchedule, 'effectiveFrom' | 'blocks' | 'holidayCalendarId'>;

interface MemberDay {
  readonly dayKey: CalendarDay;
  readonly schedules: readonly Version[];
  readonly defaultCalendarId: string | null;
  readonly holidays: HolidayLookup;
}

export function holidayLookupOf(days: readonly HolidayDay[]): HolidayLookup {
  const names = new Map<string, Map<CalendarDay, string>>();
  for (const { calendarId, dayKey, name, removed } of days) {
    if (removed) continue;
    const calendar = names.get(calendarId) ?? new Map<CalendarDay, string>();
    names.set(calendarId, calendar.set(dayKey, name));
  }
  return (calendarId, day) => names.get(calendarId)?.get(day) ?? null;
}

function calendarForDay(
  schedules: readonly Version[],
  day: CalendarDay,
  defaultCalendarId: string | null,
): string | null {
  const version = scheduleForDay(schedules, day);
  return version && (version.holidayCalendarId ?? defaultCalendarId);
}

export function holidayNameForDay({
  dayKey,
  schedules,
  defaultCalendarId,
  holidays,
}: MemberDay): string | null {
  const calendarId = calendarForDay(schedules, dayKey, defaultCalendarId);
  return calendarId && holidays(calendarId, dayKey);
}

/** The hours worked on a day: none on a holiday, unless that very day was changed. Null without a schedule. */
export function holidayDayBlocks(
  day: MemberDay & { readonly deviations?: Deviations | undefined },
): DayBlocks | null {
  const blocks = effectiveDayBlocks(day);
  const free = blocks && !day.deviations?.has(day.dayKey) && holidayNameForDay(day) !== null;
  return free ? [] : blocks;
}
