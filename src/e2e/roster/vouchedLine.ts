// The line in a secret thread that tells of a quiet identity change, and which the person can close.
import type { RosterPin } from './rosterTypes';

const VOUCHED = 'vouched:';

/** The key of that line; null while there is none to show. */
export function vouchedLineKey(pin: RosterPin | null | undefined): string | null {
  if (!pin?.vouched || pin.verified || pin.tampered || pin.forked || pin.pendingChange) return null;
  return `${VOUCHED}${pin.vouched.fromAikPub}:${pin.vouched.at}`;
}

/**
 * Whether a stored dismissal is kept when `added` comes. A new one for a contact's identity line replaces that
 * contact's older ones.
 */
export function keepLineDismissal(stored: string, added: string): boolean {
  if (stored === added) return false;
  const mark = `#${VOUCHED}`;
  const at = added.lastIndexOf(mark);
  return at < 1 || !stored.startsWith(added.slice(0, at + mark.length));
}
