// Lines that say why somebody may not be working on a day, shown above those that say where they work.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { timeRangeLabel } from '../../vocabulary/dates/timeLabels';
import { parseRequestState } from '../approvals/requestStates';
import type { DayBlocks } from '../hours/dayBlocks';
import { formatLeaveSpan } from '../leave/leaveDays';
import type { LeaveRequest, TeamAbsence } from '../records';

type ColleagueAbsence = TeamAbsence & { readonly userId: string };

function outPhrase({ startTs, endTs }: Pick<TeamAbsence, 'startTs' | 'endTs'>): string {
  return startTs === undefined || endTs === undefined ? 'out' : `out ${timeRangeLabel(startTs, endTs)}`;
}

interface OwnDay {
  readonly mine: readonly LeaveRequest[] | undefined;
  readonly typeName: (typeId: string) => string;
  readonly holidayOf: (day: CalendarDay) => string | null | undefined;
  /** Absent until loaded. */
  readonly hours: DayBlocks | null | undefined;
}

const covers = (span: Pick<TeamAbsence, 'fromDay' | 'toDay'>, day: CalendarDay) =>
  span.fromDay <= day && span.toDay >= day;

export function ownWorkFirstLines(
  day: CalendarDay,
  { mine = [], typeName, holidayOf, hours }: OwnDay,
): string[] {
  const lines = mine.flatMap((request) => {
    const state = parseRequestState(request.state);
    if (!covers(request, day) || (state !== 'approved' && state !== 'pending')) return [];
    const when = request.span ? ` · ${formatLeaveSpan(request.span)}` : '';
    return [
      `${state === 'approved' ? 'On leave' : 'Time off asked for'}: ${typeName(request.typeId)}${when}`,
    ];
  });
  const holiday = holidayOf(day);
  if (holiday) lines.push(`Public holiday: ${holiday}`);
  return lines.length === 0 && hours?.length === 0 ? ['You don’t work this day.'] : lines;
}

export const colleagueWorkFirstLines = (
  spans: readonly ColleagueAbsence[],
  userId: string,
  day: CalendarDay,
): string[] =>
  spans
    .filter((span) => span.userId === userId && covers(span, day))
    .map((span) => outPhrase(span).replace(/^o/, 'O'));
