import { MAX_HANDLE_INPUT_LEN } from '../limits';
import { writtenHandle } from './names';

const FRIEND_LINK_PREFIX = 'rozerivu://friend/';

/** Undefined for a handle with a lone surrogate, which no link can carry. */
export function friendLinkOf(handle: string): string | undefined {
  try {
    return FRIEND_LINK_PREFIX + encodeURIComponent(handle.trim());
  } catch {
    return undefined;
  }
}

/** The handle that a scanned code or an inbound link carries, in written form. */
export function handleFromFriendLink(text: string): string | undefined {
  const link = text.trim();
  if (link.slice(0, FRIEND_LINK_PREFIX.length).toLowerCase() !== FRIEND_LINK_PREFIX) return undefined;
  let written: string;
  try {
    written = decodeURIComponent(link.slice(FRIEND_LINK_PREFIX.length));
  } catch {
    return undefined;
  }
  return written.length <= MAX_HANDLE_INPUT_LEN ? writtenHandle(written) : undefined;
}
