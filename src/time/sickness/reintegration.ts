// The steps that Dutch law requires as a sickness goes on, and when they are due. Spells that follow closely are one
// sickness, and only sick days count. No screen uses this yet.
import { type CalendarDay, dayNumberFromCalendarDay, shiftDay } from '../../vocabulary/dates/calendar';
import type { SickReport } from '../records';

/** Spells with fewer days between them are one sickness. */
const SICK_SPELL_GAP_DAYS = 28;
export const POORTWACHTER_REMIND_DAYS = 7;
export const POORTWACHTER_PUSHED_FROM_WEEK = 6;

interface PoortwachterStep {
  readonly week: number;
  readonly label: string;
}

const POORTWACHTER_STEPS: readonly PoortwachterStep[] = [
  { week: 1, label: 'Tell the occupational health service' },
  { week: 6, label: 'Problem analysis' },
  { week: 8, label: 'Plan of action' },
  { week: 42, label: 'Report the sickness to UWV' },
  { week: 52, label: 'First-year evaluation' },
  { week: 104, label: 'End of wage continuation' },
];

type SickSpell = Pick<SickReport, 'id' | 'fromDay' | 'recoveredDay'>;

interface DueStep {
  readonly week: number;
  readonly dueDay: CalendarDay;
  readonly done?: true;
}

const daysFrom = (from: CalendarDay, to: CalendarDay) =>
  dayNumberFromCalendarDay(to) - dayNumberFromCalendarDay(from);

/** The spells that form one sickness with this report, the oldest first. */
export function sickChain<T extends SickSpell>(reports: readonly T[], id: string): T[] {
  const spells = reports.filter((r) => r.recoveredDay === undefined || r.recoveredDay > r.fromDay);
  const report = spells.find((spell) => spell.id === id);
  const chain = report ? [report] : [];
  for (let first = report; first; ) {
    const start = first.fromDay;
    const before = spells
      .filter((spell) => spell.recoveredDay !== undefined && spell.fromDay < start)
      .reduce<T | undefined>(
        (last, spell) => (last && last.fromDay >= spell.fromDay ? last : spell),
        undefined,
      );
    first =
      before?.recoveredDay && daysFrom(before.recoveredDay, start) < SICK_SPELL_GAP_DAYS ? before : undefined;
    if (first) chain.unshift(first);
  }
  return chain;
}

/** The last day of that week of sickness, counting the last spell as still open. Empty without spells. */
function poortwachterDueDay(chain: readonly SickSpell[], week: number): CalendarDay {
  let left = 7 * week;
  for (const [i, { fromDay, recoveredDay }] of chain.entries()) {
    const open = i === chain.length - 1 || recoveredDay === undefined;
    const length = open ? Infinity : daysFrom(fromDay, recoveredDay);
    if (length >= left) return shiftDay(fromDay, left - 1);
    left -= length;
  }
  return '';
}

export const poortwachterSteps = (chain: readonly SickSpell[], done: ReadonlySet<number>): DueStep[] =>
  chain.length === 0
    ? []
    : POORTWACHTER_STEPS.map(({ week }) => ({
        week,
        dueDay: poortwachterDueDay(chain, week),
        ...(done.has(week) ? { done: true } : {}),
      }));

export const nextPoortwachterStep = (steps: readonly DueStep[]): DueStep | undefined =>
  steps.find((step) => !step.done);

export const isPoortwachterWeek = (week: number): boolean =>
  POORTWACHTER_STEPS.some((step) => step.week === week);

export const poortwachterLabel = (week: number): string =>
  POORTWACHTER_STEPS.find((step) => step.week === week)?.label ?? '';
