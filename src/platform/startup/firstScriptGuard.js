// Part of the built page itself. While a host is being updated, the app's first script may be missing or incomplete, or
// the host's page may come in its place: then the page loads again until the script is there.
addEventListener('load', async () => {
  if (hindrance) {
    document.body.textContent = hindrance;
    document.body.style.cssText = 'padding: 32px; color: #e7eaf3; font: 18px sans-serif';
    return;
  }
  if (globalThis.defineScript) return;
  await new Promise((resolve) => setTimeout(resolve, 3000));
  // The browser's cache may hold what came in place of the script.
  const { src } = document.querySelector('script[src]');
  await fetch(src, { cache: 'reload' })
    .then((answer) => answer.blob())
    .catch(() => {});
  location.reload();
});

// Loading again doesn't help a browser that lacks or refuses what the scripts use.
const hindrance = isTooOld()
  ? 'This browser is too old for Rozerivu. Update it, or use another one.'
  : isStorageRefused() &&
    'This browser doesn’t let Rozerivu store anything. Allow it in the browser’s settings, then load this page again.';
// Behind this message, the app would ring for calls. A script that has left its page doesn't start.
if (hindrance) new Document().adoptNode(document.querySelector('script[src]'));

/** True before Chrome 119, Firefox 128 and Safari 16.4, which were the first to know this way of naming a color. */
function isTooOld() {
  return !CSS.supports('color', 'lab(from red l a b)');
}

/** Then the browser refuses databases and locks as well. */
function isStorageRefused() {
  try {
    void localStorage;
    return false;
  } catch {
    return true;
  }
}
