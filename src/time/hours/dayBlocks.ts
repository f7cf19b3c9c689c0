// Blocks: stretches of working time within one day. Lists are sorted by start and don't overlap; `mergeDayBlocks`
// brings any list into that form. Nothing here changes its input.
import type { DayBlock, WeekBlocks } from '../records';

export const MINUTES_PER_DAY = 1440;

export type DayBlocks = readonly DayBlock[];
/** The side of a day on which hours are added or taken away. */
export type DaySide = 'start' | 'end';

export const blockEnd = (block: DayBlock): number => block.startMinute + block.minutes;
const byStart = (a: DayBlock, b: DayBlock) => a.startMinute - b.startMinute;
export const inOrder = (blocks: DayBlocks): DayBlocks => [...blocks].sort(byStart);

/** Sorts the blocks and joins those that touch or overlap. */
export function mergeDayBlocks(blocks: DayBlocks): DayBlocks {
  const merged: DayBlock[] = [];
  for (const block of blocks.filter((b) => b.minutes > 0).sort(byStart)) {
    const last = merged.at(-1);
    if (!last || block.startMinute > blockEnd(last)) {
      merged.push({ ...block });
      continue;
    }
    const end = Math.max(blockEnd(last), blockEnd(block));
    merged[merged.length - 1] = { startMinute: last.startMinute, minutes: end - last.startMinute };
  }
  return merged;
}

export const unionDayBlocks = (a: DayBlocks, b: DayBlocks): DayBlocks => mergeDayBlocks([...a, ...b]);

export function intersectDayBlocks(a: DayBlocks, b: DayBlocks): DayBlocks {
  const shared = a.flatMap((one) =>
    b.map((other) => {
      const startMinute = Math.max(one.startMinute, other.startMinute);
      return { startMinute, minutes: Math.min(blockEnd(one), blockEnd(other)) - startMinute };
    }),
  );
  return shared.filter((block) => block.minutes > 0).sort(byStart);
}

function cut(block: DayBlock, by: DayBlock): DayBlocks {
  const [start, end] = [block.startMinute, blockEnd(block)];
  const [cutStart, cutEnd] = [by.startMinute, blockEnd(by)];
  if (cutEnd <= start || cutStart >= end) return [block];
  return [
    { startMinute: start, minutes: cutStart - start },
    { startMinute: cutEnd, minutes: end - cutEnd },
  ].filter((piece) => piece.minutes > 0);
}

/** What is left of `blocks` outside `away`. */
export function subtractDayBlocks(blocks: DayBlocks, away: DayBlocks): DayBlocks {
  const left = away.reduce((pieces, by) => pieces.flatMap((piece) => cut(piece, by)), blocks);
  return inOrder(left);
}

/** Compares block by block: two blocks that touch differ from the one they make together. */
export const sameDayBlocks = (a: DayBlocks, b: DayBlocks): boolean =>
  a.length === b.length &&
  a.every((block, i) => block.startMinute === b[i]?.startMinute && block.minutes === b[i]?.minutes);

/** Whether the same minutes are worked, however they are split into blocks. */
export const sameWorkingTime = (a: DayBlocks, b: DayBlocks): boolean =>
  sameDayBlocks(mergeDayBlocks(a), mergeDayBlocks(b));

export const dayBlockMinutes = (blocks: DayBlocks): number =>
  blocks.reduce((sum, block) => sum + block.minutes, 0);

export const weekBlockMinutes = (week: WeekBlocks): number =>
  week.reduce((sum, blocks) => sum + dayBlockMinutes(blocks), 0);

export const emptyWeekBlocks = (): DayBlock[][] => Array.from({ length: 7 }, () => []);

/** The minute at which half of the day's work is done. */
export function dayMidpointMinute(blocks: DayBlocks): number | null {
  const merged = mergeDayBlocks(blocks);
  let left = Math.floor(dayBlockMinutes(merged) / 2);
  for (const block of merged) {
    if (left <= block.minutes) return block.startMinute + left;
    left -= block.minutes;
  }
  return null;
}

/** Takes work off one side of the day; gaps between blocks don't count. */
export function trimDayBlocks(blocks: DayBlocks, minutes: number, side: DaySide): DayBlocks {
  let left = Math.max(0, Math.round(minutes));
  const trimmed: DayBlock[] = [];
  for (const block of side === 'end' ? [...blocks].reverse() : blocks) {
    const gone = Math.min(left, block.minutes);
    left -= gone;
    if (gone === block.minutes) continue;
    const startMinute = side === 'end' ? block.startMinute : block.startMinute + gone;
    trimmed.push({ startMinute, minutes: block.minutes - gone });
  }
  return side === 'end' ? trimmed.reverse() : trimmed;
}

/** Adds work at one side of the day; null for a day off, or if it would reach past midnight. */
export function extendDayBlocks(blocks: DayBlocks, minutes: number, side: DaySide): DayBlocks | null {
  const more = Math.round(minutes);
  const at = side === 'end' ? blocks.length - 1 : 0;
  const block = blocks[at];
  if (!block || more <= 0) return null;
  const startMinute = side === 'end' ? block.startMinute : block.startMinute - more;
  const longer = { startMinute, minutes: block.minutes + more };
  if (startMinute < 0 || blockEnd(longer) > MINUTES_PER_DAY) return null;
  return blocks.with(at, longer);
}

function blockRefusal(block: DayBlock, previousEnd: number): string | null {
  if (!Number.isInteger(block.startMinute) || !Number.isInteger(block.minutes))
    return 'a time block must be whole minutes.';
  if (block.minutes < 1) return 'a time block must be at least a minute long.';
  if (block.startMinute < 0) return 'a time block cannot start before midnight.';
  if (blockEnd(block) > MINUTES_PER_DAY)
    return 'a time block cannot run past midnight — split it across the two days.';
  return block.startMinute < previousEnd ? 'two time blocks overlap.' : null;
}

/** Expects the blocks sorted by start. */
export function validateDayBlocks(blocks: DayBlocks, label = 'a day'): string | null {
  let previousEnd = -1;
  for (const block of blocks) {
    const refusal = blockRefusal(block, previousEnd);
    if (refusal) return `${label}: ${refusal}`;
    previousEnd = blockEnd(block);
  }
  return null;
}

export function validateWeekBlocks(week: WeekBlocks, labels: readonly string[] = []): string | null {
  if (!Array.isArray(week) || week.length !== 7) return 'A week needs exactly seven days.';
  for (const [day, blocks] of week.entries()) {
    const refusal = validateDayBlocks(blocks, labels[day] ?? `Day ${day + 1}`);
    if (refusal) return refusal;
  }
  return null;
}
