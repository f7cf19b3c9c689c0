import { parseUrl } from './url';

export interface Restart {
  /** Starts the app anew, without anything that it holds in memory. */
  now(): void;
  /** Whether a new start brings the newest version that the server at this web address has. */
  bringsUpdateOf(address: string): boolean;
}

export const restart: Restart = {
  now: () => location.reload(),
  bringsUpdateOf: (address) => parseUrl(address)?.origin === location.origin,
};
