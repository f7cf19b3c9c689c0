// The recovery anchor as it travels between an account's devices, and the signed links that lead from the
// identity under which it was made to the current one.
import { type Bytes, b64u, concat, fromB64, type Reader } from '../bytes';
import { demand } from '../errors';
import { SECRET_SIG_BYTES } from '../keys';
import { SECRET_LINKS_MAX } from '../limits';
import { verifyResetLink } from './statements';

/** The old identity's signed statement that the account moved to another one, whose first roster has this hash. */
export interface AnchorLink {
  readonly fromAikPub: string;
  readonly toAikPub: string;
  readonly toRosterHash: string;
  readonly linkSig: string;
}

export interface AnchorBlock {
  readonly recPub: string;
  /** The account's identity when the recovery key was saved. */
  readonly anchorAikPub: string;
  readonly anchor: string;
  readonly links: readonly AnchorLink[];
}

const linkBytes = ({ fromAikPub, toAikPub, toRosterHash, linkSig }: AnchorLink): Bytes =>
  concat(
    fromB64(fromAikPub, 32, 'fromAikPub'),
    fromB64(toAikPub, 32, 'toAikPub'),
    fromB64(toRosterHash, 32, 'toRosterHash'),
    fromB64(linkSig, SECRET_SIG_BYTES, 'linkSig'),
  );

const readLink = (reader: Reader): AnchorLink => ({
  fromAikPub: b64u(reader.take(32)),
  toAikPub: b64u(reader.take(32)),
  toRosterHash: b64u(reader.take(32)),
  linkSig: b64u(reader.take(SECRET_SIG_BYTES)),
});

export const TOO_MANY_LINKS = 'too many links';

export function encodeAnchorBlock({ recPub, anchorAikPub, anchor, links }: AnchorBlock): Bytes {
  demand(links.length <= SECRET_LINKS_MAX, 'bad-input', TOO_MANY_LINKS);
  return concat(
    fromB64(recPub, 32, 'recPub'),
    fromB64(anchorAikPub, 32, 'anchorAikPub'),
    fromB64(anchor, 32, 'anchor'),
    Uint8Array.of(links.length),
    ...links.map(linkBytes),
  );
}

/** Doesn't verify the links; `walkLinks` does. */
export function readAnchorBlock(reader: Reader): AnchorBlock {
  const recPub = b64u(reader.take(32));
  const anchorAikPub = b64u(reader.take(32));
  const anchor = b64u(reader.take(32));
  const count = reader.u8();
  demand(count <= SECRET_LINKS_MAX, 'bad-seal', TOO_MANY_LINKS);
  return { recPub, anchorAikPub, anchor, links: Array.from({ length: count }, () => readLink(reader)) };
}

/** The identity to which the links lead; null when one of them does not hold. */
export function walkLinks(userId: string, fromAikPub: string, links: readonly AnchorLink[]): string | null {
  if (links.length > SECRET_LINKS_MAX) return null;
  let reached = fromAikPub;
  for (const link of links) {
    if (link.fromAikPub !== reached) return null;
    if (!verifyResetLink(link.linkSig, userId, reached, link.toAikPub, link.toRosterHash)) return null;
    reached = link.toAikPub;
  }
  return reached;
}
