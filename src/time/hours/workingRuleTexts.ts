// Working rules in plain words.
import { weekdayLabels } from '../../vocabulary/dates/timeLabels';
import { plural } from '../../vocabulary/plural';
import type { WorkingRules } from '../records';
import type { DayBlocks } from './dayBlocks';
import { formatDayBlocks, formatMinutes } from './durations';
import { WEEK_DISPLAY_ORDER } from './schedules';
import type { DayRules } from './workingRules';

/** "Mon–Fri 09:00–17:00 · Sat no hours": days in a row with the same text are joined. */
export function summarizeWeek<T>(week: readonly T[], textOf: (day: T) => string | null): string {
  const names = weekdayLabels(0);
  const runs: { first: number; last: number; text: string | null }[] = [];
  for (const weekday of WEEK_DISPLAY_ORDER) {
    const text = textOf(week[weekday] as T);
    const run = runs.at(-1);
    if (run && run.text === text) run.last = weekday;
    else runs.push({ first: weekday, last: weekday, text });
  }
  return runs
    .filter(({ text }) => text !== null)
    .map(({ first, last, text }) => {
      const days = first === last ? names[first] : `${names[first]}–${names[last]}`;
      return `${days} ${text}`;
    })
    .join(' · ');
}

const windowText = (window: DayBlocks | null) =>
  window && (window.length === 0 ? 'no hours' : formatDayBlocks(window));

export function describeWorkingRules(rules: WorkingRules): { kind: string; details: string[] } {
  const hours = summarizeWeek(rules.window, windowText);
  const core = summarizeWeek(rules.core, (day) => (day.length > 0 ? formatDayBlocks(day) : null));
  const limits = [
    rules.maxBlocksPerDay !== null && `at most ${plural(rules.maxBlocksPerDay, 'block')} a day`,
    rules.minBlockMinutes !== null && `each ${formatMinutes(rules.minBlockMinutes)} or more`,
  ];
  const details = [hours && `Hours ${hours}`, core && `Core time ${core}`, limits.filter(Boolean).join(', ')];
  return {
    kind: rules.flex
      ? 'Flexible — people place their own hours within the day'
      : 'Fixed — changes are asked for',
    details: details.filter(Boolean),
  };
}

/** `minutes`: the length of that day, for members who place their hours themselves. */
export function describeDayRules(rules: DayRules, minutes?: number): string | null {
  const { flex, window, core, maxBlocksPerDay, minBlockMinutes } = rules;
  const parts = [
    flex && (minutes === undefined ? 'Flexible' : `Flexible: ${formatMinutes(minutes)} this day`),
    window && (window.length === 0 ? 'no hours this day' : `within ${formatDayBlocks(window)}`),
    core.length > 0 && `core time ${formatDayBlocks(core)}`,
    maxBlocksPerDay !== null && `at most ${plural(maxBlocksPerDay, 'block')}`,
    minBlockMinutes !== null && `blocks of ${formatMinutes(minBlockMinutes)} or more`,
  ].filter(Boolean);
  return parts.length > 0 ? parts.join(' · ') : null;
}
