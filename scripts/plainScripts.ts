import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Plugin } from 'vite';

const LOADER = resolve(import.meta.dirname, '../src/platform/scriptLoader.js');

/** Builds the app as plain scripts, whose compiled code the browser keeps. See the loader for the reason. */
export const plainScripts = (): Plugin => ({
  name: 'plain-scripts',
  apply: 'build',
  config: () => ({
    build: {
      rollupOptions: {
        output: {
          format: 'system',
          // Each script costs a phone some milliseconds, however small it is.
          experimentalMinChunkSize: 40_000,
          banner: ({ isEntry }) => (isEntry ? readFileSync(LOADER, 'utf8') : ''),
        },
      },
    },
  }),
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replace(/<script type="module"( crossorigin)?/g, '<script defer'),
  },
});
