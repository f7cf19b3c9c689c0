import { parseUrl } from '../platform/network/url.ts';
import { DEFAULT_SERVER_URL } from './config.ts';
import { jsonObject } from './jsonObject.ts';

/** The server's address for HTTP calls and links, from its gateway address. */
export const httpBase = (serverUrl: string): string => serverUrl.replace(/^ws/i, 'http').replace(/\/+$/, '');

/** Names an account: one user on one server. */
export const accountName = (userId: string, serverUrl: string): string =>
  JSON.stringify([userId, httpBase(serverUrl)]);

/**
 * Whether a stored name is that of this account. On the default server the user alone counts, since that server may have
 * had another address when the name was stored.
 */
export function isAccountName(name: unknown, userId: string, serverUrl: string): boolean {
  if (httpBase(serverUrl) !== httpBase(DEFAULT_SERVER_URL)) return name === accountName(userId, serverUrl);
  const parts = jsonObject(name);
  return Array.isArray(parts) && parts[0] === userId;
}

const PRIVATE_HOST = /^(?:10(?:\.\d{1,3}){3}|(?:192\.168|172\.(?:1[6-9]|2\d|3[01]))(?:\.\d{1,3}){2})$/;
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '::1', '[::1]'];

export const isLoopbackHost = (host: string): boolean => LOOPBACK_HOSTS.includes(host);

export const isLocalOrPrivateHost = (host: string): boolean =>
  isLoopbackHost(host) || PRIVATE_HOST.test(host);

/** What is wrong with a typed server address; undefined when it can be used. */
export function validateServerUrl(text: string): string | undefined {
  const trimmed = text.trim();
  if (trimmed === '') return 'Enter a server URL.';
  const url = parseUrl(trimmed);
  if (!url) return 'Enter a valid ws:// or wss:// URL.';
  if (url.protocol !== 'ws:' && url.protocol !== 'wss:')
    return 'The server URL must start with ws:// or wss://.';
  if (url.protocol === 'ws:' && !isLocalOrPrivateHost(url.hostname)) {
    return 'Plaintext ws:// is only allowed on a local network — use wss:// for a public server.';
  }
  return undefined;
}

/**
 * Reduces a typed, scanned or stored server address to its scheme, host, port and path: nothing else in it can then
 * make it look like another server. Null when it can't be used.
 */
export function serverUrlOf(text: string): string | null {
  const url = validateServerUrl(text) === undefined && parseUrl(text.trim());
  return url ? `${url.protocol}//${url.host}${url.pathname.replace(/\/+$/, '')}` : null;
}

const originOf = (serverUrl: string): string => {
  const url = parseUrl(httpBase(serverUrl));
  return url && url.origin !== 'null' ? url.origin : '';
};

const DATA_PICTURE = /^data:image\/[\w.+-]+;base64,[\w+/]*={0,2}$/i;

/**
 * The address to load a picture from. Media load only from the account's own server, so that nobody can make the app
 * contact another one; null for any other address. The result is safe inside quotes in a style.
 */
export function allowedMediaUrl(address: string, serverUrl: string): string | null {
  if (DATA_PICTURE.test(address)) return address;
  const url = parseUrl(address);
  if (!url) return null;
  const safe = url.protocol === 'https:' || (url.protocol === 'http:' && isLocalOrPrivateHost(url.hostname));
  if (!safe || url.origin !== originOf(serverUrl)) return null;
  return url.href.replaceAll('\\', '%5C').replaceAll('"', '%22');
}

/** Where a server keeps the animations of emoji. */
export const animEmojiBase = (serverUrl: string): string => `${httpBase(serverUrl)}/updates/emoji-anim`;
