// Runs apart from the page, so that a notification outlives it and may carry buttons.
self.addEventListener('notificationclick', (event) => {
  // Chrome's own notice that the app was updated in the background has no data.
  const { id = '', page, start = self.registration.scope, decline } = event.notification.data ?? {};
  const press = { id, pressActionId: event.action || 'default' };
  event.notification.close();
  if (decline && event.action === 'decline') {
    event.waitUntil(declineCall(decline));
    return;
  }
  event.waitUntil(openApp([page, start], press));
});

/** No call rings longer. */
const DECLINE_FOR_MS = 60_000;
const DECLINE_EVERY_MS = 3000;

/** Tries again until the server answers: the phone may have no connection at the moment. */
async function declineCall({ url, body }) {
  const request = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  };
  for (const until = Date.now() + DECLINE_FOR_MS; Date.now() < until; ) {
    const pause = new Promise((resolve) => setTimeout(resolve, DECLINE_EVERY_MS));
    try {
      // A request that began without a connection may wait long after there is one again.
      await fetch(url, { ...request, signal: AbortSignal.timeout(2 * DECLINE_EVERY_MS) });
      return;
    } catch {
      await pause;
    }
  }
}

async function openApp(pages, press) {
  // The most recently used window comes first. Pages of the server's own may be open beside the app.
  const windows = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  const running = windows.find(({ url }) => pages.includes(url.split(/[?#]/, 1)[0]));
  if (!running) {
    await self.clients.openWindow(
      `${pages.at(-1)}#notification=${encodeURIComponent(JSON.stringify(press))}`,
    );
    return;
  }
  running.postMessage({ notificationPress: press });
  await running.focus();
}
