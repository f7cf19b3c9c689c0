// Computes balances of leave, and converts them into days. No screen uses `suggestedStatutoryMinutes`, `leaveBalance`
// and `usedLeaveMinutes` yet.
import { dayNumber, dayNumberFromCalendarDay } from '../../vocabulary/dates/calendar';
import type { LeaveBalance, LeaveRequest, MemberSchedule } from '../records';

/** Weeks of leave a year that the law grants. */
const STATUTORY_WEEKS = 4;
const STATUTORY_STEP_MINUTES = 15;

export type WorkingWeek = Pick<MemberSchedule, 'mode' | 'contractedWeeklyMinutes' | 'blocks'>;
/** Whether leave of a type comes from the balance; undefined counts as yes. */
export type DeductsOf = (typeId: string) => boolean | undefined;

interface ContractPeriod {
  readonly effectiveFrom: string;
  readonly weeklyMinutes: number;
}

/** Four times the average contracted week of the year. Days before the first contract count as weeks without work. */
export function suggestedStatutoryMinutes(
  periods: readonly ContractPeriod[],
  leaveYear: string,
): number | null {
  const start = dayNumber(Number(leaveYear), 1, 1);
  const end = dayNumber(Number(leaveYear) + 1, 1, 1);
  const ordered = [...periods]
    .map((p) => ({ from: dayNumberFromCalendarDay(p.effectiveFrom), weekly: Math.max(0, p.weeklyMinutes) }))
    .sort((a, b) => a.from - b.from);
  let weighted = 0;
  let covered = false;
  for (const [i, { from, weekly }] of ordered.entries()) {
    const days = Math.min(ordered[i + 1]?.from ?? end, end) - Math.max(from, start);
    if (days < 1) continue;
    covered = true;
    weighted += weekly * days;
  }
  if (!covered) return null;
  // A single division: rounding in between could lift the result by a step.
  const steps = Math.ceil((STATUTORY_WEEKS * weighted) / ((end - start) * STATUTORY_STEP_MINUTES));
  return steps * STATUTORY_STEP_MINUTES;
}

export const leaveBalance = (
  entitlementMinutes: number | null,
  usedMinutes: number,
): Pick<LeaveBalance, 'entitlementMinutes' | 'usedMinutes' | 'remainingMinutes'> => ({
  entitlementMinutes,
  usedMinutes,
  remainingMinutes: entitlementMinutes === null ? null : entitlementMinutes - usedMinutes,
});

export const usedLeaveMinutes = (
  items: readonly { readonly deducts: boolean; readonly minutes: number }[],
): number => items.reduce((sum, { deducts, minutes }) => sum + (deducts ? minutes : 0), 0);

export const pendingLeaveMinutes = (
  requests: readonly Pick<LeaveRequest, 'state' | 'typeId' | 'minutes'>[] | undefined,
  deductsOf: DeductsOf,
): number =>
  (requests ?? [])
    .filter(({ state, typeId }) => state === 'pending' && deductsOf(typeId) !== false)
    .reduce((sum, { minutes }) => sum + minutes, 0);

/** Minutes in an average working day, not rounded. */
function leaveDayMinutes(week: WorkingWeek | null | undefined): number | null {
  const worked = week?.blocks.filter((blocks) => blocks.some((block) => block.minutes > 0)).length ?? 0;
  const contracted = week?.contractedWeeklyMinutes ?? 0;
  return worked > 0 && contracted > 0 ? contracted / worked : null;
}

export function approxLeaveDays(minutes: number, week: WorkingWeek | null | undefined): number | null {
  const day = leaveDayMinutes(week);
  return day === null ? null : minutes / day;
}

export function formatApproxDays(days: number): string {
  const tenths = Math.round(days * 10) / 10;
  const size = Math.abs(tenths);
  return `≈ ${tenths < 0 ? '−' : ''}${size} ${size === 1 ? 'day' : 'days'}`;
}
