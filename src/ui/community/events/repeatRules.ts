// Describes how a series of events repeats.

import type { CommunityEvent, EventRepeat } from '../../../vocabulary/community/communities';
import {
  DEFAULT_FIRST_WEEKDAY,
  maskHasWeekday,
  type WeekdayMask,
  weekdayBit,
} from '../../../vocabulary/dates/calendar';
import { weekdayLabels } from '../../../vocabulary/dates/timeLabels';

/** A rule as sent by the server, whose version may know more ways to repeat. */
type AnyRepeat = Partial<Omit<EventRepeat, 'freq'>> & { readonly freq: string };

interface RepeatDay {
  readonly weekday: number;
  readonly label: string;
  readonly bit: WeekdayMask;
}

const EVERY_DAY = 127;
const DAY_MINUTES = 1440;

export const repeatDayOptions = (firstWeekday = DEFAULT_FIRST_WEEKDAY): readonly RepeatDay[] =>
  weekdayLabels(firstWeekday).map((label, i) => {
    const weekday = (firstWeekday + i) % 7;
    return { weekday, label, bit: weekdayBit(weekday) };
  });

const repeatDayLabels = (days: WeekdayMask, firstWeekday?: number): readonly string[] =>
  repeatDayOptions(firstWeekday)
    .filter(({ weekday }) => maskHasWeekday(days, weekday))
    .map(({ label }) => label);

const isKnown = (freq: string): boolean => freq === 'weekly' || freq === 'every-n-weeks';

/** Undefined for a rule that this version can't describe. */
export function repeatRuleLabel(rule: AnyRepeat | undefined, firstWeekday?: number): string | undefined {
  if (!rule || !isKnown(rule.freq)) return undefined;
  const days = repeatDayLabels(rule.daysOfWeek ?? 0, firstWeekday).join(', ');
  const weeks = rule.intervalWeeks ?? 1;
  if (!days || (weeks > 1 && rule.freq === 'weekly')) return undefined;
  return weeks > 1 ? `Repeats every ${weeks} weeks on ${days}` : `Repeats weekly on ${days}`;
}

export function isUsableRepeatRule(rule: AnyRepeat): boolean {
  const { freq, daysOfWeek = 0, startMinute = -1, durationSec = 0, zone = '' } = rule;
  return (
    isKnown(freq) &&
    daysOfWeek >= 1 &&
    daysOfWeek <= EVERY_DAY &&
    startMinute >= 0 &&
    startMinute < DAY_MINUTES &&
    durationSec > 0 &&
    zone !== ''
  );
}

export const isEditableSeries = ({ seriesId, repeat }: CommunityEvent): boolean =>
  Boolean(seriesId) && repeatRuleLabel(repeat) !== undefined;
