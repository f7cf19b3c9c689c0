// Blocks as they come from outside, as values or as JSON text.
import type { DayBlock, ScheduleMode, WeekBlocks } from '../records';
import type { DayBlocks } from './dayBlocks';

/** Undefined for a text that is no JSON. */
function fromText(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
}

function readBlock(value: unknown): DayBlock | null {
  const { startMinute, minutes } = (value ?? {}) as Partial<DayBlock>;
  return Number.isFinite(startMinute) && Number.isFinite(minutes)
    ? { startMinute: startMinute as number, minutes: minutes as number }
    : null;
}

/** The day as a whole: one odd block makes all of it unreadable. */
function readDay(value: unknown): DayBlocks | null {
  if (!Array.isArray(value)) return null;
  const blocks = value.map(readBlock);
  return blocks.every((block) => block !== null) ? blocks : null;
}

const readWeek = (value: unknown): (DayBlocks | null)[] | null => {
  const days = fromText(value);
  return Array.isArray(days) && days.length === 7 ? days.map(readDay) : null;
};

export function parseWeekBlocks(value: unknown): WeekBlocks | null {
  const week = readWeek(value);
  return week?.every((day) => day !== null) ? week : null;
}

/** Keeps the blocks that can be read. */
export function parseDayBlocks(value: unknown): DayBlocks {
  const blocks = fromText(value);
  return Array.isArray(blocks) ? blocks.map(readBlock).filter((block) => block !== null) : [];
}

/** Seven days of which some set nothing. */
export const parseNullableWeek = (value: unknown): readonly (DayBlocks | null)[] =>
  readWeek(value) ?? Array<null>(7).fill(null);

export const parseCoreWeek = (value: unknown): WeekBlocks => parseNullableWeek(value).map((day) => day ?? []);

export const parseCoreOverrides = parseNullableWeek;

export const parseScheduleMode = (value: unknown): ScheduleMode =>
  value === 'partialDays' ? 'partialDays' : 'fullDays';
