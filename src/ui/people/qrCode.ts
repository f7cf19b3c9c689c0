import encode from 'qr';
import type { ViewStyle } from 'react-native';

/** The light border around a QR code, in modules. */
const QR_QUIET_ZONE = 4;
/** Colour of the dark modules. The light ones are the card's background. */
export const QR_MODULE_FILL = '#141414';
/** Stays white with forced colours, which leave the dark modules as they are. */
export const qrCard = { backgroundColor: '#ffffff', forcedColorAdjust: 'none' } as ViewStyle;

export interface EncodedQr {
  /** SVG path of all dark modules, one unit each. */
  readonly path: string;
  /** Modules on each side, without the quiet zone. */
  readonly moduleCount: number;
  /** Includes the quiet zone. */
  readonly viewBox: string;
}

/** Null if the text is too long for a QR code. */
export function encodeQr(text: string): EncodedQr | null {
  let rows: readonly (readonly boolean[])[];
  try {
    // At least one light module always surrounds it.
    rows = encode(text, 'raw', { ecc: 'medium', border: 1 }).slice(1, -1);
  } catch {
    return null;
  }
  const path = rows
    .flatMap((row, r) => row.map((dark, c) => (dark ? `M${c - 1} ${r}h1v1h-1z` : '')))
    .join('');
  const side = rows.length + 2 * QR_QUIET_ZONE;
  return { path, moduleCount: rows.length, viewBox: `${-QR_QUIET_ZONE} ${-QR_QUIET_ZONE} ${side} ${side}` };
}

/** The largest side within `room` at which each module covers whole points. */
export function sharpQrSize({ moduleCount }: EncodedQr, room: number): number {
  const side = moduleCount + 2 * QR_QUIET_ZONE;
  return Math.max(1, Math.floor(room / side)) * side;
}
