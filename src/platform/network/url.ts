export interface ParsedUrl {
  /** With its colon: "https:". */
  protocol: string;
  /** In lower case and without the port; an IPv6 address keeps its brackets. */
  hostname: string;
  /** The hostname with the port, unless it is the protocol's own. */
  host: string;
  /** "null" for protocols without one. */
  origin: string;
  pathname: string;
  /** The whole address in its normal form. */
  href: string;
}

/** Reads an absolute address by the URL standard; null when it is none. */
export function parseUrl(text: string): ParsedUrl | null {
  try {
    const { protocol, hostname, host, origin, pathname, href } = new URL(text);
    return { protocol, hostname, host, origin, pathname, href };
  } catch {
    return null;
  }
}
