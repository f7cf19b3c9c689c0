// Links from outside never reach the running page. On Android they open the installed app anew, in place of what runs;
// `launch_handler` in the manifest changes that on computers only. `systemSettings.ts` says why no page opens settings.
import { createListeners } from './listeners';
import { parseUrl } from './network/url';
import { notAvailable } from './notAvailable';

export interface Links {
  /** The address that opened the app; null when there is none. */
  initialUrl(): string | null;
  /** Removes that address, so that the next start of the app is an ordinary one. */
  forgetInitialUrl(): void;
  /** Addresses that reach the running app. */
  onUrl(listener: (url: string) => void): () => void;
  /** Opens an address outside; one of the app's own comes back through `onUrl`. Rejects kinds that may not be opened. */
  openUrl(url: string): Promise<void>;
  readonly canOpenAppSettings: boolean;
  openAppSettings(): Promise<void>;
}

// Addresses come from messages: a "javascript:" or "data:" one would run as if it were ours.
const OPENABLE: ReadonlySet<string> = new Set(['http:', 'https:', 'mailto:']);

const OWN = 'rozerivu:';
const START = import.meta.env.BASE_URL;
const inbound = createListeners<string>();

function forgetPath(): void {
  if (location.pathname !== START) history.replaceState(history.state, '', START);
}

export const links: Links = {
  initialUrl: () => (typeof location === 'undefined' ? null : location.href),
  forgetInitialUrl() {
    forgetPath();
    // Earlier entries of the history have the address too; it is removed when somebody goes back to them.
    window.addEventListener('popstate', forgetPath, true);
  },
  onUrl: inbound.add,
  async openUrl(url) {
    const parsed = parseUrl(url);
    if (parsed?.protocol === OWN) return inbound.call(url);
    if (!parsed || !OPENABLE.has(parsed.protocol)) throw new Error('This address can’t be opened');
    const anchor = document.createElement('a');
    anchor.href = parsed.href;
    anchor.rel = 'noopener noreferrer';
    if (parsed.protocol !== 'mailto:') anchor.target = '_blank';
    anchor.click();
  },
  canOpenAppSettings: false,
  openAppSettings: notAvailable('The page of app settings'),
};
