// The hours that a member's approved leave holds and takes, by day.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { type DayBlocks, unionDayBlocks } from '../hours/dayBlocks';
import type { LeaveRequest, PricedDay } from '../records';
import { leaveHeldBlocks, leaveTakenBlocks } from './leaveDays';

export type BlocksByDay = ReadonlyMap<CalendarDay, DayBlocks>;

interface ApprovedLeave {
  /** The days on which the leave costs any hours. */
  readonly days: ReadonlySet<CalendarDay>;
  /** The hours that no other leave may overlap. */
  readonly cover: BlocksByDay;
  /** The working hours that the leave takes. */
  readonly taken: BlocksByDay;
}

function joined(days: readonly PricedDay[], blocksOf: (day: PricedDay) => DayBlocks): BlocksByDay {
  const byDay = new Map<CalendarDay, DayBlocks>();
  for (const day of days) {
    const blocks = unionDayBlocks(byDay.get(day.dayKey) ?? [], blocksOf(day));
    if (blocks.length > 0) byDay.set(day.dayKey, blocks);
  }
  return byDay;
}

export function approvedLeaveOf(requests: readonly LeaveRequest[]): ApprovedLeave {
  const days = requests.filter(({ state }) => state === 'approved').flatMap((request) => request.days);
  return {
    days: new Set(days.filter((day) => day.minutes > 0).map((day) => day.dayKey)),
    cover: joined(days, leaveHeldBlocks),
    taken: joined(days, leaveTakenBlocks),
  };
}
