// A host that serves the app, and to which tests copy newer versions while people use it.
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import type { Concern } from '../practice-server/concern';
import type { Route } from '../practice-server/http/routes';
import { withFiles } from '../scripts/offlineApp';

export interface HostHabits {
  /** Whether an unknown address gets the app's page instead of a 404. */
  readonly givesPage: boolean;
  /** The caching headers for a requested path, also where the page is sent in place of a file. */
  cacheHeaders(path: string): Readonly<Record<string, string>>;
}

export interface AppHost {
  readonly concern: Concern;
  /** Copies a version halfway: its page, and the first half of every other script. The version before is gone. */
  copyHalf(version: number): void;
  /** Copies a whole version, except for scripts whose names begin with one of `without`. */
  copy(version: number, without?: readonly string[]): void;
  close(): void;
}

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.webmanifest': 'application/manifest+json',
};

const isText = (name: string) => extname(name) in TYPES;

/** A version's scripts by name, and its service worker. Each name contains the version, and so do the imports. */
function scriptsOf(builtDir: string, version: number) {
  const names = readdirSync(join(builtDir, 'assets')).filter(isText);
  const nameNow = (name: string) => name.replace('.js', `.v${version}.js`);
  const read = (path: string) =>
    names.reduce(
      (text, name) => text.replaceAll(name, nameNow(name)),
      readFileSync(join(builtDir, path), 'utf8'),
    );
  const scripts = new Map(names.map((name) => [`assets/${nameNow(name)}`, read(`assets/${name}`)]));
  return { scripts, worker: read('worker.js') };
}

/** All versions are copies of the one build, with other file names. */
export function startAppHost(builtDir: string, { givesPage, cacheHeaders }: HostHabits): AppHost {
  const dir = mkdtempSync(join(tmpdir(), 'rozerivu-host-'));
  const builtPage = readFileSync(join(builtDir, 'index.html'), 'utf8');
  const read = (path: string) => {
    try {
      return readFileSync(join(dir, path));
    } catch {
      return undefined;
    }
  };

  const answer: Route = ({ path }) => {
    const own = path === '/' ? 'index.html' : path;
    const name = read(own) || !givesPage ? own : 'index.html';
    const content = read(name);
    if (!content) return { status: 404 };
    const type = TYPES[extname(name)] ?? 'application/octet-stream';
    return { status: 200, headers: cacheHeaders(path), body: new Blob([content], { type }) };
  };

  const copyUp = (version: number, isHalf: boolean) => {
    const { scripts, worker } = scriptsOf(builtDir, version);
    const [entry = ''] = /assets\/index-[\w-]+\.js/.exec(builtPage) ?? [];
    const page = builtPage
      .replace(/<script type="application\/json".*?<\/script>/, '')
      .replace(entry, entry.replace('.js', `.v${version}.js`));
    rmSync(join(dir, 'assets'), { recursive: true, force: true });
    cpSync(builtDir, dir, { recursive: true, filter: (path) => !path.endsWith('.js') });
    writeFileSync(join(dir, 'worker.js'), worker);
    writeFileSync(join(dir, 'index.html'), withFiles(page, scripts));
    let count = 0;
    for (const [name, content] of scripts) {
      count += 1;
      // Halfway, every other script is missing and the rest are cut off.
      if (!isHalf) writeFileSync(join(dir, name), content);
      else if (count % 2) writeFileSync(join(dir, name), content.slice(0, content.length / 2));
    }
  };

  return {
    concern: { routes: { 'GET /': answer, 'GET /:file': answer, 'GET /:folder/:file': answer } },
    copyHalf: (version) => copyUp(version, true),
    copy(version, without = []) {
      copyUp(version, false);
      for (const file of readdirSync(join(dir, 'assets'))) {
        if (without.some((name) => file.startsWith(`${name}-`))) rmSync(join(dir, 'assets', file));
      }
    },
    close: () => rmSync(dir, { recursive: true, force: true }),
  };
}
