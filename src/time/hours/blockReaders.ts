// Reads blocks of working hours from the server, as values or as JSON text.
import type { DayBlock, ScheduleMode, WeekBlocks } from '../records';
import type { DayBlocks } from './dayBlocks';

/** Undefined for text that isn't valid JSON. */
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

/** One unreadable block makes the whole day unreadable. */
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

/** Leaves out blocks that can't be read. */
export function parseDayBlocks(value: unknown): DayBlocks {
  const blocks = fromText(value);
  return Array.isArray(blocks) ? blocks.map(readBlock).filter((block) => block !== null) : [];
}

/** Seven days, null for each that sets nothing; all are null if the value can't be read. */
export const parseNullableWeek = (value: unknown): readonly (DayBlocks | null)[] =>
  readWeek(value) ?? Array<null>(7).fill(null);

export const parseCoreWeek = (value: unknown): WeekBlocks => parseNullableWeek(value).map((day) => day ?? []);

export const parseCoreOverrides = parseNullableWeek;

export const parseScheduleMode = (value: unknown): ScheduleMode =>
  value === 'partialDays' ? 'partialDays' : 'fullDays';
