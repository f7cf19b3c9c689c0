import { log } from './log';
// A build puts a larger worker in its place, which also keeps the app's files: see scripts/offlineApp.ts.
import workerUrl from './notificationWorker.js?url&no-inline';

async function start(): Promise<ServiceWorkerRegistration | null> {
  if (!navigator.serviceWorker) return null;
  const registration = await navigator.serviceWorker.register(workerUrl);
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

/** What runs apart from the page; null where the browser allows none. */
export function appWorker(): Promise<ServiceWorkerRegistration | null> {
  started ??= start().catch((error) => {
    log.warn('[worker] the app’s worker did not start', error);
    // Whoever needs it next tries again.
    started = null;
    return null;
  });
  return started;
}

/** Has the worker keep what is missing of the app's files, so that the app opens without a connection. */
export async function keepAppOffline(): Promise<void> {
  (await appWorker())?.active?.postMessage({ keepApp: true });
}
