import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    /** The folder of the app as it is built for people. */
    pagesDir: string;
  }
}

const root = resolve(import.meta.dirname, '..');

/** Builds the app into a folder of its own. */
export async function buildApp(): Promise<{ readonly dir: string; remove(): void }> {
  const dir = mkdtempSync(join(tmpdir(), 'rozerivu-flows-'));
  await promisify(execFile)(
    process.execPath,
    [join(root, 'node_modules/vite/bin/vite.js'), 'build', '--outDir', dir, '--emptyOutDir'],
    { cwd: root, env: { ...process.env, NODE_ENV: 'production' } },
  );
  return { dir, remove: () => rmSync(dir, { recursive: true, force: true }) };
}

/** Builds it once for all flows. With BUILT_APP they try the one that lies in that folder already. */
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
