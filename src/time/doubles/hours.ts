// Working hours as tests write them: '9-12 13-17', '9:30-17'.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import type { DayBlocks } from '../hours/dayBlocks';
import type { DayChange, MemberSchedule } from '../records';

const minuteOf = (clock: string) => {
  const [hour, minute = '0'] = clock.split(':');
  return Number(hour) * 60 + Number(minute);
};

export const hours = (text: string): DayBlocks =>
  text
    .split(' ')
    .filter(Boolean)
    .map((range) => {
      const [start = 0, end = 0] = range.split('-').map(minuteOf);
      return { startMinute: start, minutes: end - start };
    });

export const changed = (dayKey: CalendarDay, from: string, to: string): DayChange => ({
  dayKey,
  from: hours(from),
  to: hours(to),
});

/** The same hours from Monday to Friday. */
export const workweek = (text = '9-17', fields: Partial<MemberSchedule> = {}): MemberSchedule => ({
  effectiveFrom: '2026-01-01',
  mode: 'fullDays',
  contractedWeeklyMinutes: 2400,
  blocks: Array.from({ length: 7 }, (_, weekday) => (weekday % 6 === 0 ? [] : hours(text))),
  ...fields,
});
