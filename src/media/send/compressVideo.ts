// Makes a video that is too large to be sent smaller, where the device can do that.
import { log } from '../../platform/log';
import type { Size } from '../../platform/mediaFiles/pictures';
import type { ShrinkVideo } from '../../platform/mediaFiles/videoTranscoder';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../../vocabulary/limits';

const SHORT_SIDE = 720;
const MAX_VIDEO_BPS = 2_500_000;
/** Below this bitrate little can be recognised. */
const MIN_VIDEO_BPS = 600_000;
const DEFAULT_VIDEO_BPS = 1_500_000;
const SOUND_BPS = 128_000;
/** With a margin, because no encoder keeps exactly to its bitrate. */
const FILLED_BITS = MOBILE_FILE_SEND_MAX_BYTES * 8 * 0.85;

/** A video of unknown length is worth a try. */
export const canShrinkToFit = (durationMs: number | null | undefined): boolean =>
  !durationMs || ((MIN_VIDEO_BPS + SOUND_BPS) * durationMs) / 1000 <= FILLED_BITS;

export function shrinkBitrate(durationMs: number | null | undefined): number {
  if (!durationMs) return DEFAULT_VIDEO_BPS;
  const fitting = FILLED_BITS / (durationMs / 1000) - SOUND_BPS;
  return Math.round(Math.min(MAX_VIDEO_BPS, Math.max(MIN_VIDEO_BPS, fitting)));
}

/** Encoders take even widths and heights only. */
export function shrunkSize({ w, h }: Size): Size {
  const scale = Math.min(1, SHORT_SIDE / Math.min(w, h));
  const even = (side: number) => Math.max(2, Math.round((side * scale) / 2) * 2);
  return { w: even(w), h: even(h) };
}

interface LargeVideo {
  readonly file: Blob;
  readonly size?: Size;
  readonly durationMs?: number | null;
}

/** Null when the video can't be brought under the limit. */
export async function compressVideo(
  { file, size, durationMs }: LargeVideo,
  shrink: ShrinkVideo | null,
): Promise<Blob | null> {
  if (!shrink || !canShrinkToFit(durationMs)) return null;
  try {
    const small = await shrink({
      video: file,
      bitsPerSecond: shrinkBitrate(durationMs),
      ...(size && { size: shrunkSize(size) }),
    });
    return small.size > 0 && small.size <= MOBILE_FILE_SEND_MAX_BYTES ? small : null;
  } catch (error) {
    log.warn('[media] could not make the video smaller', error);
    return null;
  }
}
