import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Plugin } from 'vite';

const WORKER = 'worker.js';
const STAND_IN = '\0app-worker-url';
const PARTS = ['offlineWorker.js', 'notificationWorker.js'].map((name) =>
  resolve(import.meta.dirname, '../src/platform', name),
);

/**
 * Makes the built app one that can be installed and opens without a connection. The worker lies beside the
 * page, since it only reaches what lies below it, and takes the place of the one for notifications alone.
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
      handler(_, bundle) {
        const page = bundle['index.html'];
        if (page?.type !== 'asset') this.error('The built page is missing');
        const files = Object.keys(bundle)
          .filter((name) => !/\.(html|map)$/.test(name))
          .map((name) => base + name);
        const app = { page: String(page.source), start: base, files };
        const source = [
          `const APP = ${JSON.stringify(app)};`,
          ...PARTS.map((path) => readFileSync(path, 'utf8')),
        ];
        this.emitFile({ type: 'asset', fileName: WORKER, source: source.join('\n') });
      },
    },
  };
}
