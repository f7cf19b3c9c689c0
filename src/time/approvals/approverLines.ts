// What an approver reads about a request before deciding: its days, its cost, and who else is away.
import type { Roster } from '../../gateway/community/rosters';
import type { CalendarDay, DaySpan } from '../../vocabulary/dates/calendar';
import { plural } from '../../vocabulary/plural';
import type { DayBlocks } from '../hours/dayBlocks';
import { formatDayBlocks, formatMinutes, signedMinutes } from '../hours/durations';
import { changeSummary } from '../hours/scheduleChange';
import { departmentCoverage, type OutEntry, spansMeet } from '../leave/absences';
import { costlyDays, formatLeaveSpan, leaveRequestSize, leaveTakenBlocks } from '../leave/leaveDays';
import type { DayChange, HoursRequest, LeaveRequest } from '../records';

export const LEAVE_COSTS_NOTHING = 'This request costs nothing — no worked day falls inside it.';
export const HOURS_NO_CHANGES = 'This request has no readable changes.';

type DayLabel = (day: CalendarDay) => string;

export function leaveDecideSummary(request: LeaveRequest, who: string): string {
  const size = request.span
    ? `· ${leaveRequestSize(request)}`
    : `across ${plural(costlyDays(request.days).length, 'day')}`;
  return `${who} · ${formatMinutes(request.minutes)} ${size}`;
}

export function leaveDecideWhen({ fromDay, toDay, span }: LeaveRequest, labelFor: DayLabel): string {
  const days = [...new Set([fromDay, toDay])].map(labelFor).join(' – ');
  return span ? `${days} · ${formatLeaveSpan(span)}` : days;
}

export const leaveDecideDays = ({ days }: Pick<LeaveRequest, 'days'>) =>
  costlyDays(days).map((day) => ({
    dayKey: day.dayKey,
    text: `${formatDayBlocks(leaveTakenBlocks(day))} · ${formatMinutes(day.minutes)}`,
  }));

export function balanceAfterLine({ balanceAfter = [] }: Pick<LeaveRequest, 'balanceAfter'>): string | null {
  if (balanceAfter.length === 0) return null;
  const balanceText = (minutes: number) => (minutes < 0 ? signedMinutes(minutes) : formatMinutes(minutes));
  const years = balanceAfter.map(({ leaveYear, remainingMinutes }) => {
    const left = remainingMinutes === null ? 'not set up' : balanceText(remainingMinutes);
    return balanceAfter.length > 1 ? `${left} (${leaveYear})` : left;
  });
  const over = balanceAfter.some(({ remainingMinutes }) => (remainingMinutes ?? 0) < 0);
  return `Balance after this request: ${years.join(', ')}${over ? ' — more than they have' : ''}`;
}

export function hoursDecideSummary({ changes }: Pick<HoursRequest, 'changes'>): string {
  const { days, movedMinutes } = changeSummary(changes);
  const moved = movedMinutes > 0 ? `${formatMinutes(movedMinutes)} across ` : '';
  return moved + plural(days, 'day');
}

export function hoursChangeText({ from, to }: Pick<DayChange, 'from' | 'to'>): string {
  const hours = (blocks: DayBlocks) => formatDayBlocks(blocks) || 'not working';
  return `${hours(from)} → ${hours(to)}`;
}

interface OutInput {
  /** The member and the days asked for. */
  readonly asked: DaySpan & { readonly userId: string };
  /** Everybody's absences, the approver's own included. */
  readonly out: readonly OutEntry[];
  readonly nameOf: (userId: string) => string;
  readonly roster?: Roster | undefined;
  readonly labelFor: DayLabel;
}

export function approverOutLines({ asked, out, nameOf, roster, labelFor }: OutInput): string[] {
  const { userId } = asked;
  const others = out.filter((entry) => entry.userId !== userId && spansMeet(entry, asked));
  // By user id, not by name: two colleagues may share one.
  const names = [...new Set(others.map((entry) => entry.userId))].map(nameOf);
  const first = names.length > 0 ? `Also out then: ${names.join(', ')}.` : 'Nobody else is out then.';
  const coverage =
    roster &&
    departmentCoverage({
      ...asked,
      subjectId: userId,
      departmentOf: (id) => roster.get(id)?.position?.department,
      members: roster.keys(),
      out,
    });
  if (!coverage) return [first];
  const { department, size, outWithThis, day } = coverage;
  const who =
    outWithThis === size ? `everyone in ${department}` : `${outWithThis} of the ${size} in ${department}`;
  return [first, `With this, ${who} would be out on ${labelFor(day)}.`];
}
