// Durations and times of the day, as people read and type them.
import { pad2 } from '../../vocabulary/dates/calendar';
import type { DayBlock } from '../records';
import { blockEnd, type DayBlocks, MINUTES_PER_DAY } from './dayBlocks';

/** "45m", "8h", "7h 30m"; always without a sign. */
export function formatMinutes(minutes: number): string {
  const all = Math.abs(Math.round(minutes));
  const [hours, rest] = [Math.floor(all / 60), all % 60];
  if (hours === 0) return `${rest}m`;
  return rest === 0 ? `${hours}h` : `${hours}h ${rest}m`;
}

export function signedMinutes(minutes: number): string {
  return `${minutes > 0 ? '+' : minutes < 0 ? '−' : ''}${formatMinutes(minutes)}`;
}

export function minutesToHhmm(minute: number): string {
  const within = Math.min(Math.max(Math.round(minute), 0), MINUTES_PER_DAY);
  return `${pad2(Math.floor(within / 60))}:${pad2(within % 60)}`;
}

export function parseHhmm(text: string): number | null {
  const match = /^(\d{1,2}):(\d{2})$/.exec(text.trim());
  if (!match) return null;
  const [hours, minutes] = [Number(match[1]), Number(match[2])];
  const minute = hours * 60 + minutes;
  return minutes > 59 || minute > MINUTES_PER_DAY ? null : minute;
}

export const formatBlockRange = (block: DayBlock): string =>
  `${minutesToHhmm(block.startMinute)}–${minutesToHhmm(blockEnd(block))}`;

export const formatDayBlocks = (blocks: DayBlocks): string => blocks.map(formatBlockRange).join(', ');
