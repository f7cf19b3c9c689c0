// Loads the built app; a build puts this in front of the first script. The app comes as plain scripts, since a browser
// that has seen them keeps their compiled code and uses it again; modules are compiled anew each time by Chromium.

(() => {
  /** Modules by their address, from the first request for them on. */
  const modules = new Map();
  const registered = new Map();
  /** Addresses that gave something else than their script. */
  const spoiled = new Set();
  const first = document.currentScript.src;

  globalThis.System = {
    register(imports, declare) {
      const { src } = document.currentScript;
      registered.set(src, { imports, declare });
      // The app's first script is on the page already.
      if (src === first) void load(first);
    },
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
    if (registered.has(url)) return;
    spoiled.add(url);
    throw new TypeError(`Failed to fetch ${url}`);
  }

  async function declareModule(module) {
    const { url, exports, importers } = module;
    if (!registered.has(url)) await fetchScript(url);
    const { imports, declare } = registered.get(url);
    const { setters, execute } = declare(
      (name, value) => {
        if (typeof name === 'string') exports[name] = value;
        else Object.assign(exports, name);
        for (const set of importers) set(exports);
        return value;
      },
      { import: (id) => load(new URL(id, url).href), meta: { url } },
    );
    module.execute = execute;
    module.imports = imports.map((id, at) => ({
      url: new URL(id, url).href,
      set: setters[at] ?? (() => {}),
    }));
  }

  /** Fetches a module and all that it stands on. What fails is fetched again when somebody asks for it again. */
  async function fetchWhole(url, seen = new Set()) {
    if (seen.has(url)) return;
    seen.add(url);
    let module = modules.get(url);
    if (!module) {
      module = { url, exports: {}, importers: [], imports: [] };
      modules.set(url, module);
      module.declared = declareModule(module).catch((error) => {
        modules.delete(url);
        throw error;
      });
    }
    await module.declared;
    await Promise.all(module.imports.map((one) => fetchWhole(one.url, seen)));
  }

  function run(module) {
    if (module.hasRun) return;
    module.hasRun = true;
    for (const { url, set } of module.imports) {
      const imported = modules.get(url);
      run(imported);
      set(imported.exports);
      imported.importers.push(set);
    }
    module.execute();
  }

  async function load(url) {
    await fetchWhole(url);
    const module = modules.get(url);
    run(module);
    return module.exports;
  }
})();
