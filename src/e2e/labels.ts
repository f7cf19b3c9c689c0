// Which texts may stand inside the secret formats: user ids, device labels and platforms.
import { utf8ByteLength } from '../vocabulary/text';
import { SecretError } from './errors';
import { SECRET_DEVICE_LABEL_MAX, SECRET_USER_ID_MAX } from './limits';

export type SecretPlatform = 'desktop' | 'android';

/** Whether the text has no lone surrogate. */
export const wellFormed = (text: string): boolean => !/\p{Surrogate}/u.test(text);

export const isSecretUserId = (value: unknown): value is string =>
  typeof value === 'string' &&
  value !== '' &&
  value.length <= SECRET_USER_ID_MAX &&
  wellFormed(value) &&
  utf8ByteLength(value) <= SECRET_USER_ID_MAX;

// Characters that are invisible or turn the text around: with them two labels could look alike.
const FORBIDDEN =
  /[\u{0}-\u{1f}\u{7f}-\u{9f}\u{ad}\u{34f}\u{61c}\u{115f}\u{1160}\u{3164}\u{ffa0}\u{17b4}\u{17b5}\u{180b}-\u{180f}\u{200b}-\u{200f}\u{2028}-\u{202e}\u{2060}-\u{206f}\u{2800}\u{feff}\u{fff0}-\u{fffc}\u{1bca0}-\u{1bca3}\u{1d173}-\u{1d17a}\u{e0000}-\u{e007f}]/u;
const COMBINING_FIRST =
  /^[\u{300}-\u{36f}\u{1ab0}-\u{1aff}\u{1dc0}-\u{1dff}\u{20d0}-\u{20ff}\u{fe20}-\u{fe2f}]/u;
const VARIATION_SELECTOR = /[\u{fe00}-\u{fe0f}\u{e0100}-\u{e01ef}]/u;
/** A variation selector with nothing before it that it could vary. */
const STRAY_SELECTOR =
  /(?:^|[\s\u{fe00}-\u{fe0f}\u{e0100}-\u{e01ef}])[\u{fe00}-\u{fe0f}\u{e0100}-\u{e01ef}]/u;

export const forbiddenLabelChar = (codePoint: number): boolean =>
  FORBIDDEN.test(String.fromCodePoint(codePoint));

export const isCombiningMark = (codePoint: number): boolean =>
  COMBINING_FIRST.test(String.fromCodePoint(codePoint));

export const isSecretLabel = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= 2 * SECRET_DEVICE_LABEL_MAX &&
  [...value].length <= SECRET_DEVICE_LABEL_MAX &&
  value.trim() !== '' &&
  wellFormed(value) &&
  !FORBIDDEN.test(value) &&
  !COMBINING_FIRST.test(value) &&
  !STRAY_SELECTOR.test(value);

/** A valid label out of any text, such as the phone's name. */
export function secretLabelOf(value: unknown, fallback = 'Device'): string {
  if (typeof value !== 'string') return fallback;
  const kept: string[] = [];
  for (const char of value.replace(/\s+/g, ' ').trim()) {
    if (FORBIDDEN.test(char) || VARIATION_SELECTOR.test(char)) continue;
    kept.push(char);
    if (kept.length === SECRET_DEVICE_LABEL_MAX) break;
  }
  const label = kept.join('').trim();
  return isSecretLabel(label) ? label : fallback;
}

export function platformCode(platform: unknown): number {
  if (platform === 'desktop') return 1;
  if (platform === 'android') return 2;
  throw new SecretError('bad-input', 'platform');
}

export function platformFromCode(code: number): SecretPlatform {
  if (code === 1) return 'desktop';
  if (code === 2) return 'android';
  throw new SecretError('bad-roster', 'platform');
}
