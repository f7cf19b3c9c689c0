import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { normalizePath, type Plugin, type Rollup } from 'vite';

/** As the build names it, with the same slashes on every system. */
const inProject = (path: string) => normalizePath(resolve(import.meta.dirname, '..', path));

const LOADER = inProject('src/platform/scriptLoader.js');
const GUARD = inProject('src/platform/firstScriptGuard.js');

/** What each person waits for who is signed in already: it comes in one piece, and brings nothing else along. */
const SIGNED_IN = [
  'src/phone/phone.ts',
  'src/state/secretCopy.ts',
  'src/ui/emoji/picker/emojiStore.ts',
  'src/app/lateScreens.tsx',
];

/** Must not slip into it by an import: a phone would compile and run it before the list of conversations stands there. */
const NOT_SIGNED_IN = /\/src\/ui\/(thread|time|community\/home)\/|\/(micromark|lottie-web|highlight\.js)\//;

/**
 * It only looks as if the first screen needed these, too: the toolkit's index names all that it has, and what the start
 * asks of the push service is nothing in a browser.
 */
const NAMED_AT_FIRST =
  /react-native-web\/dist\/\w+\/(Image|ImageLoader|AssetRegistry|PixelRatio|useWindowDimensions)\/|\/src\/platform\/push\.ts/;

/** What the person opens first, and which is made ready while they look at the first screen. */
const OPENED = 'src/app/shell/views/opened.ts';

/**
 * Chromium's word for a script of which all functions are compiled at once, and kept with it. Otherwise the browser
 * keeps only what ran at the very start, and compiles a thousand functions anew each time.
 */
const COMPILED_WHOLE = '//# allFunctionsCalledOnLoad\n';

/** All that runs together with these modules. */
function runsWith(ids: readonly string[], { getModuleInfo }: Rollup.ManualChunkMeta): Set<string> {
  const found = new Set(ids);
  for (const id of found) for (const next of getModuleInfo(id)?.importedIds ?? []) found.add(next);
  return found;
}

/** Scripts of which each needs the other first. None of them would run. */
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

/** Builds the app as plain scripts, whose compiled code the browser keeps. See the loader for the reason. */
export const plainScripts = (): Plugin => {
  /** The piece of each module that the first screens of whoever is signed in need. */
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
            // Each script costs a phone some milliseconds, however small it is.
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
