import { rgbaToThumbHash } from 'thumbhash';
import { log } from '../../platform/log';
import type { Drawing, Size } from '../../platform/mediaFiles/pictures';
import { bytesToBase64 } from '../../vocabulary/base64';
import { fitWithin, MAX_BLURHASH_LEN, THUMB_MAX_DIM } from '../../vocabulary/files/mediaFiles';

export const thumbnailSize = ({ w, h }: Size): Size => fitWithin(w, h, THUMB_MAX_DIM);

/**
 * A preview of a few bytes, sent along with the message and shown until the picture is there. "" when it can't be made.
 */
export async function thumbnailHash(draw: () => Promise<Drawing>): Promise<string> {
  try {
    const drawing = await draw();
    const hash = rgbaToThumbHash(drawing.w, drawing.h, await drawing.pixels());
    drawing.close();
    return bytesToBase64(hash).slice(0, MAX_BLURHASH_LEN);
  } catch (error) {
    log.warn('[media] could not compute a placeholder', error);
    return '';
  }
}
