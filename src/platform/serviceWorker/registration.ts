import { log } from '../log';
// A build puts a larger worker in its place, which also keeps the app's files: see scripts/offlineApp.ts.
import workerUrl from './notificationWorker.js?url&no-inline';

async function start(): Promise<ServiceWorkerRegistration | null> {
  // The worker itself also shows notifications.
  if (typeof document === 'undefined') {
    return (globalThis as { registration?: ServiceWorkerRegistration }).registration ?? null;
  }
  if (!navigator.serviceWorker) return null;
  // The browser's own copy of what the worker loads may be a page that the host once gave in its place.
  const registration = await navigator.serviceWorker.register(workerUrl, { updateViaCache: 'none' });
  const worker = registration.active ?? registration.waiting ?? registration.installing;
  if (!worker) return null;
  if (worker.state !== 'activated') {
    await new Promise<void>((resolve, reject) => {
      worker.addEventListener('statechange', () => {
        if (worker.state === 'activated') resolve();
        else if (worker.state === 'redundant') reject(new Error('The worker did not start'));
      });
    });
  }
  return registration;
}

let started: Promise<ServiceWorkerRegistration | null> | null = null;

/** The app's service worker, started at the first call; null where the browser allows none. */
export function workerRegistration(): Promise<ServiceWorkerRegistration | null> {
  started ??= start().catch((error) => {
    log.warn('[worker] the app’s worker did not start', error);
    // The next call tries again.
    started = null;
    return null;
  });
  return started;
}

/** Gives the worker a task, and resolves to whether it is done. In development, without a list of files, there is none. */
async function haveWorker(
  taskOf: (running: string) => { readonly keepApp: string } | { readonly forgetApp: true },
): Promise<boolean> {
  const worker = (await workerRegistration())?.active;
  const files = document.getElementById('app-files');
  if (!files) return true;
  if (!worker) return false;
  const { port1, port2 } = new MessageChannel();
  const { data } = await new Promise<MessageEvent>((resolve) => {
    port1.onmessage = resolve;
    worker.postMessage(taskOf(files.outerHTML), [port2]);
  });
  port1.close();
  return data === 'done';
}

/** Keeps the newest version whole, so that it opens at the next start, also without a connection. */
export async function keepAppOffline(): Promise<void> {
  // The line may break during a first visit. The pauses grow, as a host may lack a file for good.
  for (let pause = 10_000; !(await haveWorker((running) => ({ keepApp: running }))); pause *= 2) {
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
}

/** Has the next start take the server's version, even where it comes slowly. */
export async function forgetKeptApp(): Promise<void> {
  await haveWorker(() => ({ forgetApp: true }));
}
