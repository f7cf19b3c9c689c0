import type { Drawing } from '../../platform/mediaFiles/pictures';

/** Encodes at one quality after another until the picture has at most `goodBytes`, or gets no smaller. */
export async function compressPicture(
  drawing: Drawing,
  qualities: readonly number[],
  goodBytes: number,
): Promise<Blob> {
  let best: Blob | null = null;
  for (const quality of qualities) {
    const encoded = await drawing.encode(quality);
    if (best && encoded.size >= best.size) break;
    best = encoded;
    if (best.size <= goodBytes) break;
  }
  if (!best) throw new Error('There is no quality to encode at');
  return best;
}
