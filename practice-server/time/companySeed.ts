import type { DayBlocks } from '../../src/time/hours/dayBlocks';
import { priceLeave } from '../../src/time/leave/leaveDays';
import type { MemberSchedule, WorkingRules } from '../../src/time/records';
import {
  type CalendarDay,
  calendarDayOf,
  daysBetween,
  HOUR_MS,
  shiftDay,
  weekdayOfDay,
} from '../../src/vocabulary/dates/calendar';
import type { CommunityRecord } from '../communities/communityRecords';
import { newId } from '../ids';
import { entitlementKey, memberTime, type StoredLeave, timeOf } from './companyTime';

const ZONE = 'Europe/Amsterdam';
const OFFICE_DAY: DayBlocks = [
  { startMinute: 540, minutes: 210 },
  { startMinute: 780, minutes: 270 },
];
const everyDay = <T>(day: T): T[] => Array<T>(7).fill(day);

const FLEXIBLE: WorkingRules = {
  id: 'flexible',
  name: 'Flexible',
  flex: true,
  window: everyDay([{ startMinute: 420, minutes: 720 }]),
  core: everyDay([{ startMinute: 600, minutes: 120 }]),
  maxBlocksPerDay: 3,
  minBlockMinutes: 60,
};

const schedule = (effectiveFrom: CalendarDay, fields: Partial<MemberSchedule> = {}): MemberSchedule => ({
  effectiveFrom,
  blocks: everyDay(OFFICE_DAY).map((day, weekday) => (weekday % 6 === 0 ? [] : day)),
  mode: 'fullDays',
  contractedWeeklyMinutes: 2400,
  zone: ZONE,
  ...fields,
});

/** The next such weekday, 0 being Sunday. */
const next = (day: CalendarDay, weekday: number): CalendarDay =>
  shiftDay(day, ((weekday - weekdayOfDay(day) + 6) % 7) + 1);

function granted(
  company: CommunityRecord,
  userId: string,
  fromDay: CalendarDay,
  toDay: CalendarDay,
  now: number,
): StoredLeave {
  const priced = priceLeave(daysBetween(fromDay, toDay), memberTime(company, userId, now).hoursOn);
  const { days, minutes } = priced.unpriceable === undefined ? priced : { days: [], minutes: 0 };
  return {
    id: newId(),
    userId,
    requestedBy: userId,
    typeId: 'holiday',
    state: 'approved',
    createdAt: now - 1_209_600_000,
    decidedAt: now - 1_123_200_000,
    decidedBy: company.ownerId,
    fromDay,
    toDay,
    days,
    minutes,
    pot: 'carried',
  };
}

/** A company that has been at work for a while: contracts, leave, holidays, offices, and somebody who is away. */
export function seedTime(company: CommunityRecord, staff: readonly string[], now: number): void {
  const time = timeOf(company);
  const people = [company.ownerId, ...staff];
  const thisYear = new Date(now).getUTCFullYear();
  const years = [thisYear - 1, thisYear, thisYear + 1];
  time.rules = { sets: [FLEXIBLE], defaultId: null };
  time.leaveTypes.push(
    { id: 'holiday', name: 'Holiday', deductsFromBalance: true },
    { id: 'training', name: 'Training', deductsFromBalance: false },
  );
  time.holidays = {
    defaultCalendarId: 'harbour',
    days: years.flatMap((year) =>
      [
        { dayKey: calendarDayOf(year, 1, 1), name: 'New Year’s Day' },
        { dayKey: calendarDayOf(year, 4, 27), name: 'King’s Day' },
        { dayKey: calendarDayOf(year, 12, 25), name: 'Christmas Day' },
        { dayKey: calendarDayOf(year, 12, 26), name: 'Boxing Day' },
      ].map((day) => ({ ...day, calendarId: 'harbour' })),
    ),
  };
  const [lead] = staff;
  for (const userId of people) {
    const fields = userId === lead ? { workingRulesId: FLEXIBLE.id } : {};
    time.schedules.set(userId, [schedule(calendarDayOf(thisYear - 1, 1, 1), fields)]);
    for (const year of years)
      time.entitlements.set(entitlementKey(userId, String(year)), {
        minutes: 12_000,
        statutoryMinutes: 9600,
      });
  }
  time.offices.push(
    { id: 'quay', name: 'Quay office', zone: ZONE },
    { id: 'lisbon', name: 'Lisbon dock', zone: 'Europe/Lisbon' },
  );
  const { today } = memberTime(company, company.ownerId, now);
  const monday = next(today, 1);
  time.usualWeeks.set(company.ownerId, [
    { weekday: 1, part: 'day', location: { kind: 'office', officeId: 'quay' } },
    { weekday: 5, part: 'day', location: { kind: 'home' } },
  ]);
  time.places.set(company.ownerId, [
    {
      fromDay: today,
      toDay: today,
      part: 'day',
      location: { kind: 'away', place: 'Lisbon', zone: 'Europe/Lisbon' },
    },
  ]);
  time.leaveRequests.push(granted(company, company.ownerId, shiftDay(monday, 7), shiftDay(monday, 9), now));
}

/** Has a member ask for a long weekend that overlaps with the owner's leave, so that there is something to decide. */
export function seedLeaveRequest(company: CommunityRecord, userId: string, note: string, now: number): void {
  const friday = shiftDay(next(memberTime(company, userId, now).today, 1), 4);
  const {
    decidedAt: _,
    decidedBy: __,
    ...leave
  } = granted(company, userId, friday, shiftDay(friday, 3), now);
  timeOf(company).leaveRequests.push({ ...leave, state: 'pending', createdAt: now - 3 * HOUR_MS, note });
}
