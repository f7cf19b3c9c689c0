import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { normalizePath, type Plugin, type ResolvedConfig } from 'vite';

/**
 * Lets a host serve the very folder in which it builds: the earlier version goes only once the new one stands. Like Vite,
 * it deletes nothing in a folder outside the project, where other things may be.
 */
export function servedFolder(): Plugin {
  let config: ResolvedConfig;
  return {
    name: 'served-folder',
    apply: 'build',
    config: ({ build }) => ({ build: { emptyOutDir: build?.emptyOutDir ?? false } }),
    configResolved(resolved) {
      config = resolved;
    },
    writeBundle({ dir = '' }, bundle) {
      if (!normalizePath(dir).startsWith(`${config.root}/`)) return;
      const assets = join(dir, 'assets');
      const old = readdirSync(assets).filter((name) => !(`assets/${name}` in bundle));
      for (const name of old) rmSync(join(assets, name), { recursive: true });
    },
  };
}
