// The app on a host of one's own, where newer versions are copied up while people use it.
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import type { Concern } from '../practice-server/concern';
import type { Route } from '../practice-server/http/routes';
import { withFiles } from '../scripts/offlineApp';

export interface HostHabits {
  /** Gives the page for whatever it doesn't have. */
  readonly givesPage: boolean;
  /** What it says of a file that it keeps, or of the page that it gives in place of one. */
  cacheHeaders(path: string): Readonly<Record<string, string>>;
}

export interface AppHost {
  readonly concern: Concern;
  /** Copies a version up as far as its page and half of each new script; those of the version before are gone. */
  copyHalf(version: number): void;
  /** Copies it up as a whole, or without the scripts that are called so. */
  copy(version: number, without?: readonly string[]): void;
  close(): void;
}

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.webmanifest': 'application/manifest+json',
};

const isText = (name: string) => extname(name) in TYPES;

/** The scripts of a version by their names, which differ from those of every other version, as their contents do. */
function scriptsOf(builtDir: string, version: number): ReadonlyMap<string, string> {
  const names = readdirSync(join(builtDir, 'assets')).filter(isText);
  const nameNow = (name: string) => name.replace('.js', `.v${version}.js`);
  const rename = (text: string) => names.reduce((done, name) => done.replaceAll(name, nameNow(name)), text);
  return new Map(
    names.map((name) => [
      `assets/${nameNow(name)}`,
      rename(readFileSync(join(builtDir, 'assets', name), 'utf8')),
    ]),
  );
}

/** All versions are made of the one that was built. */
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
    const scripts = scriptsOf(builtDir, version);
    const [entry = ''] = /assets\/index-[\w-]+\.js/.exec(builtPage) ?? [];
    const page = builtPage
      .replace(/<script type="application\/json".*?<\/script>/, '')
      .replace(entry, entry.replace('.js', `.v${version}.js`));
    rmSync(join(dir, 'assets'), { recursive: true, force: true });
    cpSync(builtDir, dir, {
      recursive: true,
      filter: (path) => !path.endsWith('.js') || path.endsWith('worker.js'),
    });
    writeFileSync(join(dir, 'index.html'), withFiles(page, scripts));
    let count = 0;
    for (const [name, content] of scripts) {
      count += 1;
      // Of the others, none has come yet.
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
