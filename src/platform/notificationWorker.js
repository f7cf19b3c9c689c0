// Runs apart from the page, so that a notification outlives it and may carry buttons.
self.addEventListener('notificationclick', (event) => {
  const { id, page } = event.notification.data;
  const press = { id, pressActionId: event.action || 'default' };
  event.notification.close();
  event.waitUntil(open(page, press));
});

async function open(page, press) {
  // The most recently used comes first.
  const [running] = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  if (!running) {
    await self.clients.openWindow(`${page}#notification=${encodeURIComponent(JSON.stringify(press))}`);
    return;
  }
  running.postMessage({ notificationPress: press });
  await running.focus();
}
