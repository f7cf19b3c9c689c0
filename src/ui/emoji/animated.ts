// Which emoji have an animation on the server, the name of its file, and the frame at which it stops.
import { ANIMATED_NAMES } from './generated/animated';

const ANIMATED_EMOJI: ReadonlySet<string> = new Set(ANIMATED_NAMES.split(' '));

const LEAST_REST_SECONDS = 0.4;
const USUAL_FRAME_RATE = 60;

function toCodePoint(text: string): string {
  const points: string[] = [];
  let high = 0;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    if (high) {
      points.push((0x10000 + (high - 0xd800) * 0x400 + (unit - 0xdc00)).toString(16));
      high = 0;
    } else if (unit >= 0xd800 && unit <= 0xdbff) high = unit;
    else points.push(unit.toString(16));
  }
  return points.join('-');
}

/** The name of an emoji's picture, without extension. */
export const twemojiFilename = (emoji: string): string =>
  toCodePoint(emoji.includes('\u200D') ? emoji : emoji.replaceAll('\uFE0F', ''));

export const hasAnimatedEmoji = (emoji: string): boolean => ANIMATED_EMOJI.has(twemojiFilename(emoji));

type Marker = { readonly cm?: unknown; readonly tm?: unknown } | null | undefined;
const positive = (value: unknown, otherwise: number) =>
  typeof value === 'number' && value > 0 ? value : otherwise;

/** The frame at which a Lottie animation stops, from its marker "rest"; 0 means that it plays to the end. */
export function animatedEmojiStopFrame(animation: unknown): number {
  if (typeof animation !== 'object' || animation === null) return 0;
  const { markers, fr, op } = animation as { markers?: unknown; fr?: unknown; op?: unknown };
  if (!Array.isArray(markers)) return 0;
  const rest = (markers as Marker[]).find(
    (marker) => typeof marker?.cm === 'string' && marker.cm.trim().toLowerCase() === 'rest',
  )?.tm;
  if (typeof rest !== 'number' || !Number.isFinite(rest)) return 0;
  const tooSoon = rest / positive(fr, USUAL_FRAME_RATE) < LEAST_REST_SECONDS;
  return tooSoon || rest >= positive(op, Number.POSITIVE_INFINITY) ? 0 : rest;
}
