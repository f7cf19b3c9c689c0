// The part of the app's worker that opens the app without a connection, and always whole: a newer version takes the
// place of the one that is kept only when all its files have arrived. A host that is just being updated lacks some of
// them, has others half, and may give its page for what it lacks.

const START = self.registration.scope;
const CACHE = `rozerivu ${START}`;
/** How long to wait for the server before the version that is kept opens. */
const PATIENCE_MS = 4000;
const PAGE_HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  // Or another page could show the app in a frame and make people press its buttons. Only a header forbids that.
  'Content-Security-Policy': "frame-ancestors 'none'",
  // Or a page that has opened the app could later put a false sign-in form in its place.
  'Cross-Origin-Opener-Policy': 'same-origin',
};

/** What a page of the app needs, by address, with the digest of each; nothing for any other page. */
function filesOf(page) {
  const [, list] = /<script type="application\/json" id="app-files">(.*?)<\/script>/.exec(page) ?? [];
  return list && new Map(Object.entries(JSON.parse(list)).map(([name, digest]) => [START + name, digest]));
}

const fetchFile = ([url, integrity]) =>
  // The browser's cache may hold what the host once gave in place of the file.
  fetch(url, { integrity }).catch(() => fetch(url, { integrity, cache: 'reload' }));

/** Stores a version of the app; resolves when all its files have arrived. */
async function keepVersion(page) {
  const cache = await caches.open(CACHE);
  const kept = new Set((await cache.keys()).map(({ url }) => url));
  const arrived = await Promise.all([...filesOf(page)].filter(([url]) => !kept.has(url)).map(fetchFile));
  try {
    await Promise.all(arrived.map((response) => cache.put(response.url, response)));
    // Comes last, so that the page which is kept has all that it needs.
    await cache.put(START, new Response(page, { headers: PAGE_HEADERS }));
  } catch (error) {
    console.warn('[worker] no room for the newer version, which runs from the server', error);
  }
}

let onItsWay = { page: '', whole: Promise.resolve() };

/** Like `keepVersion`, but calls for a version that is already on its way share its download. */
function bringVersion(page) {
  if (onItsWay.page !== page) {
    const whole = keepVersion(page).finally(() => {
      onItsWay = { page: '', whole };
    });
    onItsWay = { page, whole };
  }
  return onItsWay.whole;
}

/** Stores the server's newest version, and drops the files that no open page needs; `running` is the page that asks. */
async function keepNewest(running) {
  // Always the whole page: a host whose files always bear the same date would call the browser's own copy current.
  const page = await (await fetch(START, { cache: 'reload' })).text();
  if (filesOf(page)) await bringVersion(page);
  // The same goes for this script. The browser looks for a newer one by itself, and finds what this has brought.
  await (await fetch(self.location.href, { cache: 'reload' })).text();
  // Another window may run an older version, whose files the server no longer has.
  const windows = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  if (windows.length > 1) return;
  const cache = await caches.open(CACHE);
  const kept = await (await cache.match(START))?.text();
  const needed = new Set([START, ...[kept, running].flatMap((one) => [...(filesOf(one)?.keys() ?? [])])]);
  const old = (await cache.keys()).filter(({ url }) => !needed.has(url));
  await Promise.all(old.map((request) => cache.delete(request)));
}

self.addEventListener('activate', (event) => {
  // The very first worker also serves the page that started it, which may be open for days.
  event.waitUntil(self.clients.claim());
  // The cache of workers up to version 0.9, whose files were not always complete.
  event.waitUntil(caches.delete('rozerivu-app'));
});

/** Makes the next start take the server's page, however slowly its files come. */
const forgetPage = async () => (await caches.open(CACHE)).delete(START);

self.addEventListener('message', (event) => {
  const { keepApp, forgetApp } = event.data ?? {};
  if (keepApp === undefined && !forgetApp) return;
  // Without the server, the version that is kept stays as it is.
  const work = forgetApp ? forgetPage() : keepNewest(keepApp);
  const outcome = work.then(
    () => 'done',
    () => 'failed',
  );
  event.waitUntil(outcome.then((told) => event.ports[0]?.postMessage(told)));
});

self.addEventListener('fetch', (event) => {
  const { request } = event;
  if (request.method !== 'GET') return;
  if (request.mode === 'navigate') event.respondWith(openPage(request));
  // Everything else on this origin is the server's own and never kept.
  else if (request.url.startsWith(`${START}assets/`)) event.respondWith(openFile(request));
});

async function openFile(request) {
  // A file's name changes with its content, so a `Vary` header doesn't matter.
  return (await caches.match(request, { cacheName: CACHE, ignoreVary: true })) ?? fetch(request);
}

/** The server's page while there is one, since it may be newer. */
async function openPage(request) {
  const isStart = request.url.split(/[?#]/, 1)[0] === START;
  // Asks whether the browser's own copy, which may be days old, is current. Loading the whole page each time, as
  // `keepNewest` does, would keep people waiting on a slow line.
  const answer = fetch(request, { cache: 'no-cache' });
  const kept = await caches.match(START, { cacheName: CACHE });
  if (!kept) return answer;
  const late = new Promise((resolve) => setTimeout(resolve, PATIENCE_MS, kept));
  const newest = answer.then((response) => newestOf(response, { isStart, kept, late })).catch(() => kept);
  return isStart ? Promise.race([newest, late]) : newest;
}

async function newestOf(response, { isStart, kept, late }) {
  const { ok, status } = response;
  // Any other answer, such as a question for a password, is meant for the person.
  if (isStart && (status === 404 || status >= 500)) return kept;
  if (!response.headers.get('content-type')?.startsWith('text/html')) return response;
  const page = await response.clone().text();
  if (page === (await kept.clone().text())) return kept;
  if (isStart && ok && !page.includes('</html>')) return kept;
  if (!filesOf(page)) return response;
  const whole = bringVersion(page).then(() => new Response(page, { headers: PAGE_HEADERS }));
  return Promise.race([whole, late]);
}
