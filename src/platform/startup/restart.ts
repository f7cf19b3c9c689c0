import { parseUrl } from '../network/url';
import { forgetKeptApp } from '../serviceWorker/registration';

export interface Restart {
  /** Starts the app anew, without anything that it holds in memory. */
  now(): void;
  /** Starts the app anew only if the server gives the page: without one, nothing would be left on the screen. */
  whereReachable(): Promise<void>;
  /** Starts the app anew with the server's newest version, when this one is of no use any more. */
  withNewest(): Promise<void>;
  /** Whether a restart brings the newest version that the server at this web address has. */
  bringsUpdateOf(address: string): boolean;
}

export const restart: Restart = {
  now: () => location.reload(),
  async whereReachable() {
    const page = await fetch(location.href, { cache: 'no-store' }).catch(() => null);
    if (page?.ok) restart.now();
  },
  async withNewest() {
    await forgetKeptApp();
    restart.now();
  },
  bringsUpdateOf: (address) => parseUrl(address)?.origin === location.origin,
};
