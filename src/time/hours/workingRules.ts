// A company's rules for where working hours may lie, and whether a member's hours keep them. No screen edits the rules
// yet: `hasCoreOverrides`, `workingRulesRefusal`, `coreOverridesRefusal` and `planBreaksRules` are for one to come.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { MAX_WORKING_RULE_BLOCKS_PER_DAY } from '../../vocabulary/limits';
import { plural } from '../../vocabulary/plural';
import type { MemberSchedule, WeekBlocks, WorkingRules, WorkingRulesAnswer } from '../records';
import {
  blockEnd,
  type DayBlocks,
  dayBlockMinutes,
  intersectDayBlocks,
  MINUTES_PER_DAY,
  mergeDayBlocks,
  sameWorkingTime,
  subtractDayBlocks,
  validateDayBlocks,
} from './dayBlocks';
import { formatBlockRange, formatDayBlocks, formatMinutes } from './durations';

/** The rules of one weekday, with the member's own core time. */
export type DayRules = Pick<WorkingRules, 'flex' | 'maxBlocksPerDay' | 'minBlockMinutes'> & {
  readonly window: DayBlocks | null;
  readonly core: DayBlocks;
};
/** The rules in force on a day; null where there are none. */
export type RulesOfDay = (day: CalendarDay) => DayRules | null;

type CoreOverrides = MemberSchedule['coreOverrides'];

export const WEEKDAY_NAMES = [
  'Sunday',
  'Monday',
  'Tuesday',
  'Wednesday',
  'Thursday',
  'Friday',
  'Saturday',
] as const;

export const hasCoreOverrides = (overrides: CoreOverrides): boolean =>
  overrides?.some((day) => day !== null) ?? false;

function labelledDayRefusal(blocks: DayBlocks, label: string): string | null {
  return blocks.length > MAX_WORKING_RULE_BLOCKS_PER_DAY
    ? `${label}: at most ${MAX_WORKING_RULE_BLOCKS_PER_DAY} time blocks.`
    : validateDayBlocks(blocks, label);
}

const isLimit = (value: number | null, most: number): boolean =>
  value === null || (Number.isInteger(value) && value >= 1 && value <= most);

export function workingRulesRefusal(rules: WorkingRules): string | null {
  if (rules.window.length !== 7 || rules.core.length !== 7) return 'A rule set needs all seven days.';
  for (const [weekday, name] of WEEKDAY_NAMES.entries()) {
    const window = rules.window[weekday] ?? null;
    const core = rules.core[weekday] ?? [];
    const refusal =
      (window && labelledDayRefusal(window, `${name}'s allowed hours`)) ??
      labelledDayRefusal(core, `${name}'s core times`);
    if (refusal) return refusal;
    if (window && subtractDayBlocks(core, window).length > 0)
      return `${name}: the core times must fall inside the allowed hours.`;
  }
  if (!isLimit(rules.maxBlocksPerDay, MAX_WORKING_RULE_BLOCKS_PER_DAY))
    return `The most blocks in a day must be between 1 and ${MAX_WORKING_RULE_BLOCKS_PER_DAY}.`;
  return isLimit(rules.minBlockMinutes, MINUTES_PER_DAY)
    ? null
    : 'The shortest block must be a whole number of minutes, at most a day.';
}

export function coreOverridesRefusal(overrides: readonly (DayBlocks | null)[]): string | null {
  if (overrides.length !== 7) return 'Core-time overrides need all seven days.';
  for (const [weekday, blocks] of overrides.entries()) {
    const refusal = blocks && labelledDayRefusal(blocks, `${WEEKDAY_NAMES[weekday]}'s core times`);
    if (refusal) return refusal;
  }
  return null;
}

/** The default rules apply to schedules that name none; a schedule whose rule set was deleted has no rules. */
export function rulesForContract(
  workingRulesId: string | null | undefined,
  answer: Pick<WorkingRulesAnswer, 'sets' | 'defaultId'>,
): WorkingRules | null {
  const id = workingRulesId ?? answer.defaultId;
  return (id && answer.sets.find((set) => set.id === id)) || null;
}

export const dayRules = (rules: WorkingRules, weekday: number, overrides?: CoreOverrides): DayRules => ({
  flex: rules.flex,
  window: rules.window[weekday] ?? null,
  core: overrides?.[weekday] ?? rules.core[weekday] ?? [],
  maxBlocksPerDay: rules.maxBlocksPerDay,
  minBlockMinutes: rules.minBlockMinutes,
});

const atMostBlocks = (most: number) => `at most ${plural(most, 'block')}`;

/** Why the hours of a day break the rules; null if they don't. With `nowMinute` only the rest of the day is checked. */
export function placementRefusal(
  blocks: DayBlocks,
  rules: DayRules,
  nowMinute: number | null = null,
): string | null {
  const from = Math.max(0, nowMinute ?? 0);
  const open = from < MINUTES_PER_DAY ? [{ startMinute: from, minutes: MINUTES_PER_DAY - from }] : [];
  const day = mergeDayBlocks(blocks);
  const { window, maxBlocksPerDay, minBlockMinutes } = rules;
  if (window && subtractDayBlocks(intersectDayBlocks(day, open), mergeDayBlocks(window)).length > 0) {
    return window.length === 0
      ? 'Your working rules allow no hours on this day.'
      : `Your hours must fall within ${formatDayBlocks(window)}.`;
  }
  const missing =
    day.length > 0 ? subtractDayBlocks(intersectDayBlocks(mergeDayBlocks(rules.core), open), day) : [];
  if (missing.length > 0) return `You need to be working during your core time ${formatDayBlocks(missing)}.`;
  if (maxBlocksPerDay !== null && day.length > maxBlocksPerDay)
    return `Your working rules allow ${atMostBlocks(maxBlocksPerDay)} in a day.`;
  const short =
    minBlockMinutes !== null && day.find((b) => blockEnd(b) > from && b.minutes < minBlockMinutes);
  return short
    ? `Each block must be at least ${formatMinutes(minBlockMinutes)} long (${formatBlockRange(short)} is shorter).`
    : null;
}

interface FlexChange {
  readonly before: DayBlocks;
  readonly after: DayBlocks;
  readonly nowMinute: number | null;
}

/** Whether the part of the day that is over stays as it was worked. */
function keepsThePast({ before, after, nowMinute }: FlexChange): boolean {
  if (nowMinute === null || nowMinute <= 0) return true;
  const past = [{ startMinute: 0, minutes: Math.min(nowMinute, MINUTES_PER_DAY) }];
  const worked = (blocks: DayBlocks) => intersectDayBlocks(mergeDayBlocks(blocks), past);
  return sameWorkingTime(worked(before), worked(after));
}

export interface OwnWrite {
  /** Only days whose hours differ. */
  readonly changes: readonly {
    readonly dayKey: CalendarDay;
    readonly from: DayBlocks;
    readonly to: DayBlocks;
  }[];
  readonly rulesFor: RulesOfDay;
  readonly canManageOwn: boolean;
  /** Date and minute of the day in the schedule's time zone. */
  readonly today: CalendarDay;
  readonly nowMinute: number;
}

export interface OwnWritePlan {
  /** The change applies at once; otherwise it needs approval. */
  readonly direct: boolean;
  readonly refusals: readonly { readonly dayKey: CalendarDay; readonly reason: string }[];
}

/** Whether a member's change of their own hours needs an approval, and which days break the rules. */
export function planOwnWrite({ changes, rulesFor, canManageOwn, today, nowMinute }: OwnWrite): OwnWritePlan {
  const flexible = changes.flatMap(({ dayKey, from, to }) => {
    const rules = rulesFor(dayKey);
    const now = dayKey === today ? Math.max(0, nowMinute) : null;
    return rules?.flex ? [{ dayKey, rules, before: from, after: to, nowMinute: now }] : [];
  });
  const withinTheDay = flexible.every(
    (change) =>
      change.dayKey >= today &&
      dayBlockMinutes(change.before) === dayBlockMinutes(change.after) &&
      keepsThePast(change),
  );
  const direct = changes.length > 0 && withinTheDay && (canManageOwn || flexible.length === changes.length);
  const refusals = flexible.flatMap(({ dayKey, after, rules, nowMinute: now }) => {
    const reason = dayKey < today ? null : placementRefusal(after, rules, now);
    return reason ? [{ dayKey, reason }] : [];
  });
  return { direct, refusals };
}

/** The weekdays on which a usual week breaks the rules. */
export function planBreaksRules(
  week: WeekBlocks,
  rules: WorkingRules,
  overrides?: CoreOverrides,
): { weekday: number; reason: string }[] {
  return WEEKDAY_NAMES.flatMap((_, weekday) => {
    const reason = placementRefusal(week[weekday] ?? [], dayRules(rules, weekday, overrides));
    return reason ? [{ weekday, reason }] : [];
  });
}
