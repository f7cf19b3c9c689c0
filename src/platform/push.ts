// Push messages reach the service worker, also while the app is closed. They come through Firebase Cloud Messaging, by
// which the servers send them to all phones.
import { appWorker } from './appWorker';
import { createListeners } from './listeners';
import { NotAvailable } from './notAvailable';
import { notifications } from './notifications';
import { pendingDone } from './pendingWork';

interface PushMessage {
  data: Readonly<Record<string, string>>;
}

export interface Push {
  /** Whether the server can reach this device while the app is closed. */
  readonly available: boolean;
  /** Waits until the person allows notifications. Rejects where no push service reaches the app. */
  getToken(): Promise<string>;
  onTokenRefresh(listener: (token: string) => void): () => void;
  /** May run without any screen; the system waits for its promise. */
  setBackgroundHandler(handler: (message: PushMessage) => Promise<void>): void;
  onForegroundMessage(listener: (message: PushMessage) => void): () => void;
}

/** The web app of the server's Firebase project, with the public key for web pushes beside it. */
interface PushProject {
  readonly vapidKey: string;
  readonly [setting: string]: string;
}

const projectText = import.meta.env.VITE_PUSH_PROJECT as string | undefined;
const project: PushProject | null = projectText ? JSON.parse(projectText) : null;

const refreshed = createListeners<string>();
let hasToken = false;

async function askForToken({ vapidKey, ...settings }: PushProject): Promise<string> {
  const serviceWorkerRegistration = await appWorker();
  if (!serviceWorkerRegistration?.pushManager) throw new NotAvailable('Push');
  await notifications.allowed();
  const [{ initializeApp }, { getMessaging, getToken }] = await Promise.all([
    import('@firebase/app'),
    import('@firebase/messaging'),
  ]);
  return getToken(getMessaging(initializeApp(settings)), { vapidKey, serviceWorkerRegistration });
}

/** The parts of a service worker that TypeScript's types for pages lack. */
interface WorkerScope {
  readonly clients: {
    matchAll(options: object): Promise<readonly { readonly visibilityState: string }[]>;
  };
  addEventListener(type: 'push', listener: (event: PushEvent) => void): void;
}

interface PushEvent {
  readonly data: { json(): { readonly data?: Readonly<Record<string, string>> } } | null;
  waitUntil(work: Promise<unknown>): void;
}

export const push: Push = {
  get available() {
    return hasToken;
  },
  async getToken() {
    if (!project) throw new NotAvailable('Push');
    const token = await askForToken(project);
    hasToken = true;
    return token;
  },
  onTokenRefresh: refreshed.add,
  setBackgroundHandler(handler) {
    if (!('clients' in globalThis)) return;
    const scope = globalThis as unknown as WorkerScope;
    scope.addEventListener('push', (event) => {
      const data = event.data?.json().data ?? {};
      const show = async () => {
        const windows = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true });
        // What the person looks at, they are told in the app.
        if (windows.some(({ visibilityState }) => visibilityState === 'visible')) return;
        await handler({ data });
        await pendingDone();
      };
      event.waitUntil(show());
    });
  },
  onForegroundMessage: () => () => {},
};
