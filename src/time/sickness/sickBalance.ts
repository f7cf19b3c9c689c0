// Text about the sickness in a leave year, compared with what the company allows.
import { formatMinutes } from '../hours/durations';
import { approxLeaveDays, type WorkingWeek } from '../leave/leaveBalance';
import type { SickFigures } from '../records';

export interface SickBalanceSummary {
  readonly state: 'none' | 'unset' | 'over' | 'ok';
  readonly figure: string;
  readonly headline: string;
  /** The figure in hours, if `figure` is in days. */
  readonly secondary?: string;
}

const inHours = (minutes: number) => (minutes === 0 ? '0h' : formatMinutes(minutes));

function inDays(minutes: number, week: WorkingWeek): { count: string; unit: string } {
  const count = String(Math.round(Math.abs(approxLeaveDays(minutes, week) ?? 0) * 10) / 10);
  return { count, unit: count === '1' ? 'day' : 'days' };
}

export function describeSickBalance(
  { usedMinutes, allowanceMinutes }: SickFigures,
  week: WorkingWeek | null | undefined,
  label = 'Sick this year',
): SickBalanceSummary {
  if (allowanceMinutes === null && usedMinutes <= 0) return { state: 'none', figure: '', headline: '' };
  const days = week?.mode === 'fullDays' && approxLeaveDays(1, week) !== null ? week : null;
  const amount = (minutes: number) => {
    if (!days) return inHours(minutes);
    const { count, unit } = inDays(minutes, days);
    return `${count} ${unit}`;
  };
  const told = (state: SickBalanceSummary['state'], words: string, secondary: string) => {
    const figure = days ? `≈ ${words}` : words;
    return { state, figure, headline: `${label}: ${figure}`, ...(days ? { secondary } : {}) };
  };
  const used = inHours(usedMinutes);
  if (allowanceMinutes === null) return told('unset', amount(usedMinutes), used);
  const over = usedMinutes - allowanceMinutes;
  if (over > 0) return told('over', `${amount(usedMinutes)} · ${amount(over)} over`, used);
  const first = days ? inDays(usedMinutes, days).count : used;
  return told('ok', `${first} of ${amount(allowanceMinutes)}`, `${used} of ${inHours(allowanceMinutes)}`);
}
