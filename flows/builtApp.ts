import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    /** The folder with the production build. */
    pagesDir: string;
  }
}

const root = resolve(import.meta.dirname, '..');

/** Builds the app into a temporary folder. */
export async function buildApp(): Promise<{ readonly dir: string; remove(): void }> {
  const dir = mkdtempSync(join(tmpdir(), 'rozerivu-flows-'));
  await promisify(execFile)(
    process.execPath,
    [join(root, 'node_modules/vite/bin/vite.js'), 'build', '--outDir', dir, '--emptyOutDir'],
    { cwd: root, env: { ...process.env, NODE_ENV: 'production' } },
  );
  return { dir, remove: () => rmSync(dir, { recursive: true, force: true }) };
}

/** Builds the app once for all flows. With BUILT_APP they use the build in that folder instead. */
export default async function setup(project: TestProject): Promise<(() => void) | undefined> {
  const { BUILT_APP } = process.env;
  if (BUILT_APP) {
    project.provide('pagesDir', resolve(root, BUILT_APP));
    return undefined;
  }
  const { dir, remove } = await buildApp();
  project.provide('pagesDir', dir);
  return remove;
}
