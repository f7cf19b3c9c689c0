// Loads the built app; a build puts this in front of the first script. The app comes as plain scripts, since a browser
// that has seen them keeps their compiled code and uses it again; modules are compiled anew each time by Chromium.

(() => {
  const first = document.currentScript.src;
  /** All scripts lie beside the first one. */
  const addressOf = (id) => new URL(id, first).href;
  /** Scripts that have arrived, by their address. */
  const scripts = new Map();
  /** The requests for scripts with all that they import. */
  const requests = new Map();
  /** Addresses that gave something else than their script. */
  const spoiled = new Set();

  globalThis.defineScript = ([id, ...imports], body) => {
    scripts.set(addressOf(id), { imports: imports.map(addressOf), body });
  };

  async function fetchScript(url) {
    // The browser's cache may hold what a host gave in place of the script while it was being updated.
    if (spoiled.has(url)) await (await fetch(url, { cache: 'reload' })).blob();
    await new Promise((resolve) => {
      const script = document.createElement('script');
      script.src = url;
      // Stays on the page until then: WebKit may forget the listeners of a script that is no longer there.
      script.onload = script.onerror = () => {
        script.remove();
        resolve();
      };
      document.head.append(script);
    });
    if (scripts.has(url)) return;
    spoiled.add(url);
    throw new TypeError(`Failed to fetch ${url}`);
  }

  async function fetchWhole(url) {
    if (!scripts.has(url)) await fetchScript(url);
    await Promise.all(scripts.get(url).imports.map(request));
  }

  /** What fails is fetched again when somebody asks for it again. */
  function request(url) {
    if (!requests.has(url)) {
      const whole = fetchWhole(url);
      requests.set(url, whole);
      whole.catch(() => requests.delete(url));
    }
    return requests.get(url);
  }

  /** What a script exports, once it is there. It runs when it is asked for the first time. */
  function require(id) {
    const script = scripts.get(addressOf(id));
    if (!script.exports) {
      script.exports = {};
      script.body(script.exports, require);
    }
    return script.exports;
  }

  /** Fetches a script with all that it imports. */
  require.load = (id) => request(addressOf(id));

  // The first script itself follows in this file, and is defined only then.
  queueMicrotask(() => require.load(first).then(() => require(first)));
})();
