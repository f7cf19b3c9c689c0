// Stands in the built page itself. A host that is just being updated may lack the app's first script, have only half of
// it or give its page for it: then the app starts as soon as the script is there.
addEventListener('load', async () => {
  if (globalThis.System) return;
  await new Promise((resolve) => setTimeout(resolve, 3000));
  // The browser may hold what came in its place.
  const { src } = document.querySelector('script[src]');
  await fetch(src, { cache: 'reload' })
    .then((answer) => answer.blob())
    .catch(() => {});
  location.reload();
});
