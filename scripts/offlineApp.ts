import { createHash } from 'node:crypto';
import { resolve } from 'node:path';
import { build, type Plugin, type Rollup } from 'vite';

const WORKER = 'worker.js';
const STAND_IN = '\0app-worker-url';
const WORKER_MODULE = resolve(import.meta.dirname, '../src/app/worker.ts');

/** The service worker with all that it imports, as one script: it can't load others later. */
async function workerCode(base: string): Promise<string> {
  const built = (await build({
    base,
    configFile: false,
    logLevel: 'warn',
    // The page registers the phone for push messages; the worker only receives them.
    define: { 'import.meta.env.VITE_PUSH_PROJECT': 'undefined' },
    build: {
      write: false,
      target: 'es2022',
      rollupOptions: { input: WORKER_MODULE, output: { format: 'iife', inlineDynamicImports: true } },
    },
  })) as Rollup.RollupOutput;
  return built.output[0].code;
}

/**
 * Adds a list of the app's files and their hashes to the page, for the service worker. The list stands at the end, so
 * that a page which was cut off has none.
 */
export function withFiles(
  page: string,
  files: Iterable<readonly [name: string, content: string | Uint8Array]>,
) {
  const digests = [...files].map(([name, content]) => [
    name,
    `sha256-${createHash('sha256').update(content).digest('base64')}`,
  ]);
  const list = JSON.stringify(Object.fromEntries(digests));
  return page.replace('</body>', `<script type="application/json" id="app-files">${list}</script></body>`);
}

/**
 * Lets people install the built app and open it offline. The service worker is written beside the page, since it only
 * reaches addresses below its own. It replaces the one that handles notifications alone.
 */
export function offlineApp(): Plugin {
  let base = '/';
  return {
    name: 'offline-app',
    apply: 'build',
    enforce: 'pre',
    configResolved(config) {
      base = config.base;
    },
    resolveId: (source) => (source.startsWith('./notificationWorker.js?') ? STAND_IN : undefined),
    load: (id) => (id === STAND_IN ? `export default ${JSON.stringify(base + WORKER)}` : undefined),
    transformIndexHtml: () => [
      { tag: 'link', attrs: { rel: 'manifest', href: `${base}manifest.webmanifest` }, injectTo: 'head' },
    ],
    generateBundle: {
      order: 'post',
      async handler(_, bundle) {
        const page = bundle['index.html'];
        if (page?.type !== 'asset') this.error('The built page is missing');
        const files = Object.values(bundle)
          .filter(({ fileName }) => fileName.startsWith('assets/') && !fileName.endsWith('.map'))
          .map((file) => [file.fileName, file.type === 'chunk' ? file.code : file.source] as const);
        page.source = withFiles(String(page.source), files);
        this.emitFile({ type: 'asset', fileName: WORKER, source: await workerCode(base) });
      },
    },
  };
}
