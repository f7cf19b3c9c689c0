// Push messages reach the app's worker, also while no page is open. What shows them is a script of its own, since the
// worker also starts before each page, and has to be quick.

/** The address of that script, which the build writes here. */
const PUSH_SCRIPT = '%PUSH_SCRIPT%';

self.addEventListener('install', (event) => {
  // Later a worker can load only what it loaded while it was installed, but that without a connection, too.
  event.waitUntil((async () => importScripts(PUSH_SCRIPT))());
  // Phones keep the app open for weeks, and the worker until now may know nothing of push messages.
  self.skipWaiting();
});

self.addEventListener('push', (event) => {
  if (!self.takePushMessage) importScripts(PUSH_SCRIPT);
  event.waitUntil(self.takePushMessage(event.data?.text()));
});
