import { readFile } from 'node:fs/promises';
import { extname, join, normalize, resolve, sep } from 'node:path';
import { type Answer, plain, type Route } from './routes';

const MIME: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.txt': 'text/plain; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
};

/** Serves the files of the built app. Any path without a file extension is a place inside the app. */
export const appPages =
  (dir: string | undefined): Route =>
  async ({ method, path }) => {
    const nothing = plain('Not found', 404);
    if (method !== 'GET' || !dir) return nothing;
    const full = resolve(join(dir, extname(path) ? normalize(path) : '/index.html'));
    const content = full.startsWith(resolve(dir) + sep) && (await readFile(full).catch(() => undefined));
    const type = MIME[extname(full)] ?? 'application/octet-stream';
    if (!content) return nothing;
    // The app loads its scripts twice, to run them and to keep them, and their names change with their content.
    const headers: Answer['headers'] = path.startsWith('/assets/')
      ? { 'Cache-Control': 'max-age=31536000, immutable' }
      : {};
    return { status: 200, headers, body: new Blob([content], { type }) };
  };
