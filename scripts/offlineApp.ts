import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { build, type Plugin, type ResolvedConfig, type Rolldown } from 'vite';

const WORKER = 'worker.js';
const STAND_IN = '\0app-worker-url';
const inServiceWorker = (name: string) => resolve(import.meta.dirname, '../src/platform/serviceWorker', name);
const PARTS = ['offlineWorker.js', 'notificationWorker.js'].map(inServiceWorker);
const PUSH_SCRIPT = resolve(import.meta.dirname, '../src/app/pushScript.ts');

/** What the service worker loads when a push message comes, with all that it imports, as one script. */
async function buildPushScript({ root, mode, base, envDir, define }: ResolvedConfig): Promise<string> {
  const built = await build({
    root,
    mode,
    base,
    envDir,
    define,
    configFile: false,
    logLevel: 'warn',
    // Some facilities work differently in a service worker.
    resolve: { extensions: ['.worker.ts', '.ts', '.js'] },
    build: {
      write: false,
      target: 'es2022',
      rolldownOptions: { input: PUSH_SCRIPT, output: { format: 'iife' } },
    },
  });
  return (built as Rolldown.RolldownOutput).output[0].code;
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
  let config: ResolvedConfig;
  return {
    name: 'offline-app',
    apply: 'build',
    enforce: 'pre',
    configResolved(resolved) {
      config = resolved;
    },
    resolveId: (source) => (source.startsWith('./notificationWorker.js?') ? STAND_IN : undefined),
    load: (id) => (id === STAND_IN ? `export default ${JSON.stringify(config.base + WORKER)}` : undefined),
    transformIndexHtml: () => [
      {
        tag: 'link',
        attrs: { rel: 'manifest', href: `${config.base}manifest.webmanifest` },
        injectTo: 'head',
      },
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
        const parts = PARTS.map((path) => readFileSync(path, 'utf8'));
        if (config.env.VITE_PUSH_PROJECT) {
          const code = await buildPushScript(config);
          // With the content's hash in its name, a changed script also changes the worker, which browsers then update.
          const hash = createHash('sha256').update(code).digest('hex').slice(0, 8);
          const fileName = `assets/push-${hash}.js`;
          this.emitFile({ type: 'asset', fileName, source: code });
          parts.push(
            readFileSync(inServiceWorker('pushWorker.js'), 'utf8').replace(
              '%PUSH_SCRIPT%',
              config.base + fileName,
            ),
          );
        }
        this.emitFile({ type: 'asset', fileName: WORKER, source: parts.join('\n') });
      },
    },
  };
}
