import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { normalizePath, type Plugin, type Rollup } from 'vite';

/** A module's path as the build names it: with forward slashes on every system. */
const inProject = (path: string) => normalizePath(resolve(import.meta.dirname, '..', path));

const LOADER = inProject('src/platform/startup/scriptLoader.js');
const GUARD = inProject('src/platform/startup/firstScriptGuard.js');

/** What everybody who is signed in waits for. It becomes one script, which contains nothing else. */
const SIGNED_IN = [
  'src/phone/phone.ts',
  'src/state/secretCopy.ts',
  'src/ui/emoji/picker/emojiStore.ts',
  'src/app/lazyScreens.tsx',
];

/**
 * Code that must not get into the `signedIn` script by an import: phones would compile and run it before they show the
 * list of conversations.
 */
const NOT_SIGNED_IN = /\/src\/ui\/(thread|time|community\/home)\/|\/(micromark|lottie-web|highlight\.js)\//;

/** Modules that the first screen imports but doesn't need: react-native-web's index names all its components. */
const NAMED_AT_FIRST =
  /react-native-web\/dist\/\w+\/(Image|ImageLoader|AssetRegistry|PixelRatio|useWindowDimensions)\//;

/** The views that people open first. Their script is loaded while the first screen is on show. */
const OPENED = 'src/app/shell/views/opened.ts';

/**
 * A first line by which Chromium compiles all functions of a script at once and caches them. Otherwise it caches only
 * those that ran during the start, and compiles a thousand others each time.
 */
const COMPILED_WHOLE = '//# allFunctionsCalledOnLoad\n';

/** These modules and everything that they import, except what loads late. */
function runsWith(ids: readonly string[], { getModuleInfo }: Rollup.ManualChunkMeta): Set<string> {
  const found = new Set(ids);
  for (const id of found) for (const next of getModuleInfo(id)?.importedIds ?? []) found.add(next);
  return found;
}

/** Finds scripts that import one another in a circle: one of them would run before its imports are there. */
function findCircle(importsOf: ReadonlyMap<string, readonly string[]>): readonly string[] | null {
  const sound = new Set<string>();
  const follow = (name: string, way: readonly string[]): readonly string[] | null => {
    if (way.includes(name)) return [...way.slice(way.indexOf(name)), name];
    if (sound.has(name)) return null;
    for (const next of importsOf.get(name) ?? []) {
      const circle = follow(next, [...way, name]);
      if (circle) return circle;
    }
    sound.add(name);
    return null;
  };
  for (const name of importsOf.keys()) {
    const circle = follow(name, []);
    if (circle) return circle;
  }
  return null;
}

/**
 * Builds the app as plain scripts instead of modules, because browsers cache their compiled code; see
 * `src/platform/startup/scriptLoader.js`.
 */
export const plainScripts = (): Plugin => {
  /** The name of the script for each module that people need for their first screens once they are signed in. */
  let pieces: ReadonlyMap<string, string> | null = null;
  const findPieces = (modules: Rollup.ManualChunkMeta): ReadonlyMap<string, string> => {
    const entries = [...modules.getModuleIds()].filter((id) => modules.getModuleInfo(id)?.isEntry);
    const first = runsWith(entries, modules);
    const found = new Map<string, string>();
    for (const [piece, paths] of [
      ['signedIn', SIGNED_IN],
      ['opened', [OPENED]],
    ] as const) {
      for (const id of runsWith(paths.map(inProject), modules)) {
        if (first.has(id) || found.has(id)) continue;
        if (piece === 'signedIn' && NOT_SIGNED_IN.test(id))
          throw new Error(`The list of conversations would wait for ${id}: import it late, as ${OPENED} is`);
        found.set(id, piece);
      }
    }
    return found;
  };
  const chunkOf: Rollup.GetManualChunk = (id, modules) => {
    pieces ??= findPieces(modules);
    return pieces.get(id) ?? (NAMED_AT_FIRST.test(id) ? 'signedIn' : undefined);
  };
  return {
    name: 'plain-scripts',
    apply: 'build',
    config: () => ({
      build: {
        rollupOptions: {
          output: {
            format: 'system',
            // Each further script costs a phone some milliseconds, however small it is.
            experimentalMinChunkSize: 10_000,
            manualChunks: chunkOf,
            onlyExplicitManualChunks: true,
            banner: ({ isEntry }) => (isEntry ? readFileSync(LOADER, 'utf8') : ''),
          },
        },
      },
    }),
    generateBundle(_, bundle) {
      const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
      const starts = chunks.filter(
        ({ isEntry, moduleIds }) => isEntry || moduleIds.includes(inProject(OPENED)),
      );
      if (starts.length < 2) this.error(`No script of its own holds ${OPENED}`);
      const circle = findCircle(new Map(chunks.map(({ fileName, imports }) => [fileName, imports])));
      if (circle) this.error(`These scripts wait for one another: ${circle.join(' → ')}`);
      const names = new Set(starts.map(({ fileName }) => fileName));
      for (const name of names) {
        const chunk = bundle[name];
        if (chunk?.type !== 'chunk') continue;
        chunk.code = COMPILED_WHOLE + chunk.code;
        for (const next of chunk.imports) names.add(next);
      }
    },
    transformIndexHtml: {
      order: 'post',
      handler: (html) => ({
        html: html.replace(/<script type="module"( crossorigin)?/g, '<script defer'),
        tags: [{ tag: 'script', children: readFileSync(GUARD, 'utf8'), injectTo: 'head' }],
      }),
    },
  };
};
