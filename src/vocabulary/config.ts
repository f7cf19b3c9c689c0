// Settings of a build. An operator gives them as VITE_SERVER_URL, VITE_JOIN_TOKEN and
// VITE_STUN_SERVERS; the source tree only names the practice server, for `npm run dev`.
import settings from '../../package.json' with { type: 'json' };
import { parseUrl } from '../platform/network/url.ts';

interface StunServer {
  readonly urls: string;
}

// `import.meta.env` is undefined where no bundler runs.
const env: Partial<ImportMetaEnv> = import.meta.env ?? {};
const builtInServer = env.VITE_SERVER_URL as string | undefined;

export const version: string = settings.version;

/** The operator's token, which the server may ask for; empty when it does not. */
export const JOIN_TOKEN: string = (env.VITE_JOIN_TOKEN as string | undefined) ?? '';

/** Addresses separated by commas or spaces: "stun:one.example:3478, stun:two.example:3478". */
export const stunServersOf = (setting: string | undefined): readonly StunServer[] =>
  (setting ?? '')
    .split(/[\s,]+/)
    .filter((url) => url.startsWith('stun:'))
    .map((urls) => ({ urls }));

export const STUN_SERVERS: readonly StunServer[] = stunServersOf(env.VITE_STUN_SERVERS as string | undefined);

/**
 * The server used until the person picks another. The app's entry sets it through `setPageAddress`, so read it when it
 * is needed instead of copying it at import.
 */
export let DEFAULT_SERVER_URL: string = builtInServer || 'ws://localhost:8080';

/** Makes the server that served this page the default one, unless the build names another. */
export function setPageAddress(pageUrl: string): void {
  const page = parseUrl(pageUrl);
  if (builtInServer || !page?.protocol.startsWith('http')) return;
  DEFAULT_SERVER_URL = page.origin.replace(/^http/, 'ws');
}
