import { execFile } from 'node:child_process';
import { cpSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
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

interface BuiltApp {
  readonly dir: string;
  remove(): void;
}

function temporaryFolder(): BuiltApp {
  const dir = mkdtempSync(join(tmpdir(), 'rozerivu-flows-'));
  return { dir, remove: () => rmSync(dir, { recursive: true, force: true }) };
}

/** Builds the app into a temporary folder. */
export async function buildApp(settings: NodeJS.ProcessEnv = {}): Promise<BuiltApp> {
  const built = temporaryFolder();
  await promisify(execFile)(
    process.execPath,
    [join(root, 'node_modules/vite/bin/vite.js'), 'build', '--outDir', built.dir, '--bypass-lock'],
    { cwd: root, env: { ...process.env, NODE_ENV: 'production', VITEST: '', ...settings } },
  );
  return built;
}

const PUSH_PROJECT = {
  apiKey: 'key',
  appId: '1:2:web:3',
  projectId: 'practice',
  messagingSenderId: '2',
  vapidKey: Buffer.alloc(65, 4).toString('base64url'),
};

/** A build that takes push messages: a copy of the one in this folder if it does, too. */
export async function buildWithPush(pagesDir: string): Promise<BuiltApp> {
  const takesPush = readFileSync(join(pagesDir, 'worker.js'), 'utf8').includes("'push'");
  if (!takesPush) return buildApp({ VITE_PUSH_PROJECT: JSON.stringify(PUSH_PROJECT) });
  const copy = temporaryFolder();
  cpSync(pagesDir, copy.dir, { recursive: true });
  return copy;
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
