// The part of the app's worker that opens the app without a connection. A build puts `APP` in front of it:
// the page itself, the address it has, and the addresses of the files that belong to this very page.

const CACHE = 'rozerivu-app';
/** A server that takes longer is as good as none. */
const PATIENCE_MS = 4000;

async function missingFiles(cache) {
  const kept = new Set((await cache.keys()).map(({ url }) => new URL(url).pathname));
  return APP.files.filter((file) => !kept.has(file));
}

async function keepFiles() {
  const cache = await caches.open(CACHE);
  await Promise.all((await missingFiles(cache)).map((file) => cache.add(file)));
}

async function dropOldFiles() {
  const cache = await caches.open(CACHE);
  const old = (await cache.keys()).filter(({ url }) => !APP.files.includes(new URL(url).pathname));
  await Promise.all(old.map((request) => cache.delete(request)));
}

self.addEventListener('install', (event) => {
  // The very first worker must be ready for notifications at once; the page asks it for the files later.
  if (self.registration.active) event.waitUntil(keepFiles());
});

// No page of the older version is open any more. The very first worker finds the page that started it, which may
// be open for days, without a connection or beside a server that has newer files only.
self.addEventListener('activate', (event) =>
  event.waitUntil(Promise.all([dropOldFiles(), self.clients.claim()])),
);

self.addEventListener('message', (event) => {
  if (event.data?.keepApp) event.waitUntil(keepFiles());
});

self.addEventListener('fetch', (event) => {
  const { request } = event;
  const { origin, pathname } = new URL(request.url);
  if (request.method !== 'GET' || origin !== self.location.origin) return;
  if (request.mode === 'navigate') event.respondWith(openPage(request, pathname === APP.start));
  // Everything else on this origin is the server's own and never kept.
  else if (APP.files.includes(pathname)) event.respondWith(openFile(request));
});

async function openFile(request) {
  return (await caches.match(request, { cacheName: CACHE })) ?? fetch(request);
}

/** The server's page while there is one, since it may be newer. */
async function openPage(request, isStart) {
  const answer = fetch(request);
  const late = new Promise((resolve) => {
    if (isStart) setTimeout(resolve, PATIENCE_MS);
  });
  const response = await Promise.race([answer, late]).catch(() => undefined);
  if (response && !(isStart && response.status >= 500)) return response;
  const isWhole = (await missingFiles(await caches.open(CACHE))).length === 0;
  return isWhole
    ? new Response(APP.page, { headers: { 'Content-Type': 'text/html; charset=utf-8' } })
    : answer;
}
