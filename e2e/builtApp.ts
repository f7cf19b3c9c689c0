import { execFile } from 'node:child_process';
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';

const PREFIX = 'rozerivu-e2e-';

const runs = (pid: number): boolean => {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
};

/**
 * The folder of the app as it is built for people, built once a test run. A run is known by the process that
 * starts its workers, so that several runs side by side don't take the files from one another.
 */
export async function builtApp(run = process.ppid): Promise<string> {
  const dir = join(tmpdir(), PREFIX + run);
  if (existsSync(join(dir, 'index.html'))) return dir;
  for (const name of readdirSync(tmpdir())) {
    const earlier = name.startsWith(PREFIX) && Number(name.slice(PREFIX.length));
    if (earlier && !runs(earlier)) rmSync(join(tmpdir(), name), { recursive: true, force: true });
  }
  const root = resolve(import.meta.dirname, '..');
  await promisify(execFile)(
    process.execPath,
    [join(root, 'node_modules/vite/bin/vite.js'), 'build', '--outDir', dir, '--emptyOutDir'],
    { cwd: root, env: { ...process.env, NODE_ENV: 'production' } },
  );
  return dir;
}
