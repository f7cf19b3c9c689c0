// Rules for voice notes: their waveform, their playback speeds, and which one is played next. No screen uses them yet.
import type { ChatMessage } from '../chat/messages';

/** Bars of a waveform made on this device; one from another app may have 16 to 128. */
const WAVEFORM_BARS = 64;
const WAVEFORM_RE = /^[A-Za-z0-9_-]{16,128}$/;
const LEVELS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';
/** A recording that stays below this level is silence, and its waveform is not scaled up. */
const SILENCE = 0.02;
/** Even silence shows as a small bar. */
const LEAST_BAR = 0.06;
/** How often the level is taken while a note is recorded. */
export const LEVEL_SAMPLE_MS = 100;

const clamp = (level: number): number => (Number.isFinite(level) ? Math.min(1, Math.max(0, level)) : 0);

/** Resamples levels to `bars` values: the loudest of several levels counts, and missing ones are interpolated. */
export function resampleWaveform(levels: readonly number[], bars: number): number[] {
  const count = levels.length;
  if (count === 0 || bars <= 0) return [];
  return Array.from({ length: bars }, (_, bar) => {
    if (count >= bars) {
      const from = Math.floor((bar * count) / bars);
      const to = Math.max(from + 1, Math.floor(((bar + 1) * count) / bars));
      return Math.max(0, ...levels.slice(from, to));
    }
    const at = bars === 1 ? 0 : (bar * (count - 1)) / (bars - 1);
    const before = Math.floor(at);
    const [a = 0, b = a] = levels.slice(before, before + 2);
    return a + (b - a) * (at - before);
  });
}

/** One character for each bar; undefined without levels. */
export function waveformFromLevels(levels: readonly number[], bars = WAVEFORM_BARS): string | undefined {
  const drawn = resampleWaveform(levels.map(clamp), bars);
  if (drawn.length === 0) return undefined;
  const loudest = Math.max(...drawn);
  const scale = loudest >= SILENCE ? 1 / loudest : 1;
  return drawn.map((level) => LEVELS[Math.min(63, Math.round(level * scale * 63))]).join('');
}

/** Levels from 0 to 1; null for a text that is no waveform. */
export const decodeWaveform = (text: unknown): number[] | null =>
  typeof text === 'string' && WAVEFORM_RE.test(text)
    ? Array.from(text, (char) => Math.max(LEAST_BAR, LEVELS.indexOf(char) / 63))
    : null;

export const dbToLevel = (db: number): number => (Number.isFinite(db) ? clamp(10 ** (db / 20)) : 0);

const PLAYBACK_RATES: readonly number[] = [1, 1.5, 2];

export const nextPlaybackRate = (rate: number): number =>
  PLAYBACK_RATES[(PLAYBACK_RATES.indexOf(rate) + 1) % PLAYBACK_RATES.length]!;
export const knownPlaybackRate = (rate: number): number => (PLAYBACK_RATES.includes(rate) ? rate : 1);
export const playbackRateLabel = (rate: number): string => `${rate}×`;

type WithMedia = Pick<ChatMessage, 'fromUserId' | 'attachments'>;

/** The ids of the voice notes after `mediaId` that others have sent and that haven't been played on this device. */
export function* unplayedVoices(
  messages: readonly WithMedia[],
  mediaId: string,
  { selfId, isPlayed }: { readonly selfId: string | null; isPlayed(mediaId: string): boolean },
): Generator<string> {
  let passed = false;
  for (const { fromUserId, attachments = [] } of messages) {
    for (const { kind, mediaId: id } of attachments) {
      if (kind !== 'voice') continue;
      if (passed && fromUserId !== selfId && !isPlayed(id)) yield id;
      if (id === mediaId) passed = true;
    }
  }
}
