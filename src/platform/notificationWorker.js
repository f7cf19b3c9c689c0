// Runs apart from the page, so that a notification outlives it and may carry buttons.
self.addEventListener('notificationclick', (event) => {
  // Chrome's own notice that the app was updated in the background has no data.
  const { id = '', page, start = self.registration.scope, decline } = event.notification.data ?? {};
  const press = { id, pressActionId: event.action || 'default' };
  event.notification.close();
  if (decline && event.action === 'decline') {
    const body = JSON.stringify(decline.body);
    event.waitUntil(
      fetch(decline.url, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body }),
    );
    return;
  }
  event.waitUntil(openApp([page, start], press));
});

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
