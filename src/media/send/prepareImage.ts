import type { Pictures } from '../../platform/mediaFiles/pictures';
import {
  fitWithin,
  isPlausibleMediaSize,
  MEDIA_MAX_DIM,
  MEDIA_QUALITY_STEPS,
  PREPARABLE_MIMES,
  safeName,
} from '../../vocabulary/files/mediaFiles';
import { newId } from '../../vocabulary/ids';
import { MAX_PIXELS } from '../store/pixels';
import type { PreparedImage, RelayFileIo } from '../types';
import { compressPicture } from './compressPicture';
import { type Picked, typeOfPick } from './picks';
import { thumbnailHash, thumbnailSize } from './thumbnailHash';

/** Encoding stops at the first quality that brings a picture down to this size. */
const GOOD_BYTES = 1_048_576;
/** A long screenshot is made no narrower than this, so that its text can be read. */
const READABLE_WIDTH = 720;
/** No WebP can be longer: the browser leaves out the rest. */
const MAX_WEBP_DIM = 16_383;

export interface ImageHosts {
  readonly pictures: Pictures;
  readonly io: Pick<RelayFileIo, 'hashFile'>;
}

/**
 * Prepares a picture for sending. A GIF is sent unchanged. All others are encoded again as still pictures, which also
 * removes where and when they were taken. Null for other types and for pictures that are too large; rejects for a
 * damaged one.
 */
export async function prepareImage(
  pick: Picked,
  { pictures, io }: ImageHosts,
): Promise<PreparedImage | null> {
  const type = typeOfPick(pick);
  if (!PREPARABLE_MIMES.has(type)) return null;
  const isAnimated = type === 'image/gif';
  if (isAnimated && !isPlausibleMediaSize(pick.file.size)) return null;

  const original = await pictures.sizeOf(pick.file);
  // No device would show that many pixels.
  if (isAnimated && original.w * original.h > MAX_PIXELS) return null;
  let size = original;
  let file: Blob;
  if (isAnimated) {
    file = new Blob([pick.file], { type });
  } else {
    const { w, h } = original;
    const readable = Math.min(READABLE_WIDTH * Math.max(w / h, h / w), MAX_WEBP_DIM);
    size = fitWithin(w, h, Math.max(MEDIA_MAX_DIM, readable));
    const drawing = await pictures.draw(pick.file, size);
    try {
      file = await compressPicture(drawing, MEDIA_QUALITY_STEPS, GOOD_BYTES);
    } finally {
      drawing.close();
    }
  }
  if (!isPlausibleMediaSize(file.size)) return null;
  return {
    id: newId(),
    name: safeName(pick.name, file.type),
    mime: file.type,
    file,
    bytes: file.size,
    w: size.w,
    h: size.h,
    sha256: await io.hashFile(file),
    blurhash: await thumbnailHash(() => pictures.draw(file, thumbnailSize(size))),
  };
}
