import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Plugin, Rollup } from 'vite';

const LOADER = resolve(import.meta.dirname, '../src/platform/scriptLoader.js');

/** What each person waits for who is signed in already: it comes in one piece, and brings nothing else along. */
const SIGNED_IN = [
  'src/phone/phone.ts',
  'src/state/secretCopy.ts',
  'src/ui/emoji/picker/emojiStore.ts',
  'src/app/lateScreens.tsx',
];

/** All that runs together with these modules. */
function runsWith(ids: readonly string[], moduleOf: Rollup.GetModuleInfo): Set<string> {
  const found = new Set(ids);
  for (const id of found) for (const next of moduleOf(id)?.importedIds ?? []) found.add(next);
  return found;
}

/** Builds the app as plain scripts, whose compiled code the browser keeps. See the loader for the reason. */
export const plainScripts = (): Plugin => {
  let signedIn: ReadonlySet<string> | null = null;
  const findSignedIn = ({ getModuleIds, getModuleInfo }: Rollup.ManualChunkMeta) => {
    const entries = [...getModuleIds()].filter((id) => getModuleInfo(id)?.isEntry);
    const first = runsWith(entries, getModuleInfo);
    const screens = SIGNED_IN.map((path) => resolve(import.meta.dirname, '..', path));
    return new Set([...runsWith(screens, getModuleInfo)].filter((id) => !first.has(id)));
  };
  const chunkOf: Rollup.GetManualChunk = (id, modules) => {
    signedIn ??= findSignedIn(modules);
    return signedIn.has(id) ? 'signedIn' : undefined;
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
    transformIndexHtml: {
      order: 'post',
      handler: (html) => html.replace(/<script type="module"( crossorigin)?/g, '<script defer'),
    },
  };
};
