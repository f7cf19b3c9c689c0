// What the push script uses of the service worker that it runs in.
import { pendingDone, pendingNow } from '../storage/pendingWork';

/** The fields that the server has sent. */
type PushData = Readonly<Record<string, string>>;

interface AppWindow {
  readonly url: string;
  readonly visibilityState: string;
  postMessage(message: object): void;
}

/** The parts of a service worker that TypeScript's types for pages lack. */
const worker = globalThis as unknown as {
  readonly registration: ServiceWorkerRegistration;
  readonly clients?: { matchAll(options: object): Promise<readonly AppWindow[]> };
  takePushMessage(text: string | undefined): Promise<void>;
};

function dataOf(text = ''): PushData {
  try {
    return Object.fromEntries(
      Object.entries(JSON.parse(text).data).filter((field): field is [string, string] => {
        return typeof field[1] === 'string';
      }),
    );
  } catch {
    return {};
  }
}

/** To be called in the service worker, which passes its push messages on to `handle`. */
export function receivePushMessages(handle: (data: PushData) => Promise<void>): void {
  worker.takePushMessage = async (text) => {
    // A call may be ringing. It isn't waited for once more: Chrome looks for a notification at the end of each message,
    // and when the ring is over, there is none.
    const earlier = pendingNow();
    await handle(dataOf(text));
    // The system may end the worker as soon as the message counts as handled.
    await pendingDone(earlier);
  };
}

async function appWindows(): Promise<readonly AppWindow[]> {
  const windows = await worker.clients?.matchAll({ type: 'window', includeUncontrolled: true });
  // Pages of the server's own may be open beside the app.
  return windows?.filter(({ url }) => url.split(/[?#]/, 1)[0] === worker.registration.scope) ?? [];
}

/** Whether the person has the app in front of them. */
export const isAppInFront = async (): Promise<boolean> =>
  (await appWindows()).some(({ visibilityState }) => visibilityState === 'visible');

/** Does nothing in a page. */
export async function tellPages(message: object): Promise<void> {
  for (const page of await appWindows()) page.postMessage(message);
}
