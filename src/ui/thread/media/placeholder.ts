// What stands in place of a picture until it is there, from the few bytes that came with its message.
import { thumbHashToAverageRGBA, thumbHashToDataURL } from 'thumbhash';
import { base64ToBytes } from '../../../vocabulary/base64';
import { remember } from '../../../vocabulary/maps';
import { colors } from '../../theme';

interface Placeholder {
  /** A small blurred picture. */
  readonly uri?: string;
  readonly color: string;
  /** The picture may be seen through in places. */
  readonly isTransparent: boolean;
}

/** Stands out from any bubble. */
const PLAIN: Placeholder = { color: colors.bgInput, isTransparent: true };
/** More than any screen shows; each takes some kilobytes. */
const MAX_HELD = 256;
/** What holds its size, its colours and the coarsest of its shapes. */
const LEAST_BYTES = 6;

const held = new Map<string, Placeholder>();

function decode(hash: string): Placeholder {
  const bytes = base64ToBytes(hash);
  if (!bytes || bytes.length < LEAST_BYTES) return PLAIN;
  const uri = thumbHashToDataURL(bytes);
  // As the hash says it of itself.
  const isTransparent = (bytes[2]! & 0x80) !== 0;
  if (isTransparent) return { uri, color: colors.pictureGround, isTransparent };
  const { r, g, b } = thumbHashToAverageRGBA(bytes);
  const channels = [r, g, b].map((part) => Math.round(Math.min(1, Math.max(0, part)) * 255));
  return { uri, color: `rgb(${channels.join(',')})`, isTransparent };
}

export function placeholderFor(hash: string | undefined): Placeholder {
  if (!hash) return PLAIN;
  const known = held.get(hash);
  if (known) return known;
  const placeholder = decode(hash);
  remember(held, hash, placeholder, MAX_HELD);
  return placeholder;
}
