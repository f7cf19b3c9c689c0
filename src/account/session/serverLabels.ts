// How a server's address is shown to a person, who must be able to tell one server from another.
import { parseUrl } from '../../platform/network/url';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';

const HOST_LABEL_MAX = 60;
const ENDPOINT_LABEL_MAX = 32;

/** The server switch that a scanned sign-in code asks for. */
export interface ServerChange {
  readonly fromHost: string;
  readonly toHost: string;
  /** The person has used the default server so far. */
  readonly fromDefault: boolean;
}

function readServer(text: string) {
  const url = parseUrl(text.trim());
  return url && url.origin !== 'null' ? url : undefined;
}

const serverOrigin = (text: string): string | undefined => readServer(text)?.origin;

function identityOf(text: string): string | undefined {
  const url = readServer(text);
  return url && url.origin + url.pathname.replace(/\/+$/, '');
}

export function isDefaultServer(text: string): boolean {
  const identity = identityOf(text);
  return identity !== undefined && identity === identityOf(DEFAULT_SERVER_URL);
}

/** Cuts off the start: the end of an address shows whose it is. */
const keepEnd = (text: string, max: number) => (text.length <= max ? text : `…${text.slice(1 - max)}`);

const hasUnusualCharacter = (text: string) => /[^ -~]/.test(text);

export function serverHostLabel(text: string): string {
  const host = (serverOrigin(text) ?? text.trim()).replace(/^wss:\/\//, '');
  const note = hasUnusualCharacter(host) ? ' (non-English characters)' : '';
  return keepEnd(host, HOST_LABEL_MAX) + note;
}

export function serverEndpointLabel(text: string): string {
  const typed = text.trim();
  const url = readServer(typed);
  if (!url || url.origin.length >= ENDPOINT_LABEL_MAX) {
    return keepEnd(url?.origin ?? typed, ENDPOINT_LABEL_MAX);
  }
  const at = typed.toLowerCase().indexOf(url.origin.toLowerCase());
  // Not found if the address has a user name in it, or letters that the origin writes in another way.
  const rest = at < 0 ? url.pathname : typed.slice(at + url.origin.length);
  const room = ENDPOINT_LABEL_MAX - url.origin.length;
  return url.origin + (rest.length <= room ? rest : `${rest.slice(0, room - 1)}…`);
}

export const serverEndpointIsNonAscii = (text: string): boolean => hasUnusualCharacter(text.trim());

/** Undefined if both addresses lead to the same server. */
export function scannedServerChange(current: string, scanned: string): ServerChange | undefined {
  const origin = serverOrigin(current);
  if (origin !== undefined && origin === serverOrigin(scanned)) return undefined;
  return {
    fromHost: serverHostLabel(current),
    toHost: serverHostLabel(scanned),
    fromDefault: isDefaultServer(current),
  };
}
