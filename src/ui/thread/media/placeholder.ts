// Shown in place of a picture until it has loaded. Made from the few bytes that came with its message.
import { thumbHashToAverageRGBA, thumbHashToDataURL } from 'thumbhash';
import { base64ToBytes } from '../../../vocabulary/base64';
import { remember } from '../../../vocabulary/maps';
import { colors } from '../../theme';

interface Placeholder {
  /** Address of a small blurred picture. */
  readonly uri?: string;
  readonly color: string;
  /** The picture has transparent parts. */
  readonly isTransparent: boolean;
}

/** For a picture without a valid hash. The colour is visible on any bubble. */
const PLAIN: Placeholder = { color: colors.bgInput, isTransparent: true };
/** Size of the cache: more placeholders than any screen shows. Each takes some kilobytes. */
const MAX_HELD = 256;
/** A valid hash has at least these: the size, the colours and the coarsest shapes. */
const LEAST_BYTES = 6;

const held = new Map<string, Placeholder>();

function decode(hash: string): Placeholder {
  const bytes = base64ToBytes(hash);
  if (!bytes || bytes.length < LEAST_BYTES) return PLAIN;
  const uri = thumbHashToDataURL(bytes);
  // The hash has a flag for transparency.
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
