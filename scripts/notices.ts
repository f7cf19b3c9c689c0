import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Plugin } from 'vite';

const FILE = 'licenses.txt';

/** Writes the license notices into the built app: `LICENSES.md`, and then those of all packages in it. */
export const notices = (): Plugin => ({
  name: 'notices',
  apply: 'build',
  config: () => ({ build: { license: { fileName: FILE } } }),
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      const packages = bundle[FILE];
      if (packages?.type !== 'asset') this.error('The notices of the packages are missing');
      const ownNotices = readFileSync(resolve(import.meta.dirname, '../LICENSES.md'), 'utf8');
      packages.source = `${ownNotices}\n${packages.source}`;
    },
  },
});
