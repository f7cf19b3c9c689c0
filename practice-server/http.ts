import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, normalize, resolve, sep } from 'node:path';

export interface Answer {
  readonly status: number;
  readonly body?: unknown;
  /** A sentence shown on a page of its own. */
  readonly page?: string;
  readonly html?: string;
}

/** Answers one path; it gets the fields of the query or the body, texts only, and the address it was asked at. */
export type Route = (fields: Record<string, string | undefined>, host: string) => Answer | Promise<Answer>;

const MAX_BODY_BYTES = 1 << 20;

const MIME: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
};

const CORS = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': 'Content-Type, Cache-Control',
  'Access-Control-Allow-Methods': 'GET, POST, PUT, OPTIONS',
  'Access-Control-Expose-Headers': 'Last-Modified',
};

/** A page that a link in a mail leads to. */
export const plainPage = (content: string): string => `<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Rozerivu</title>
<body style="font: 18px/1.5 system-ui, sans-serif; max-width: 32rem; margin: 3rem auto; padding: 0 1rem">
${content}</html>`;

export function createHttpHandler(routes: Readonly<Record<string, Route>>, pagesDir: string | undefined) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const url = new URL(request.url ?? '/', 'http://practice');
    const reply = (status: number, type: string, content: string | Buffer) => {
      response.writeHead(status, { ...CORS, 'Content-Type': type, 'X-Content-Type-Options': 'nosniff' });
      response.end(content);
    };
    try {
      if (request.method === 'OPTIONS') return void response.writeHead(204, CORS).end();
      const key = `${request.method} ${url.pathname}`;
      const route = Object.hasOwn(routes, key) ? routes[key] : undefined;
      if (route) {
        const { status, body, page, html } = await route(
          await fieldsOf(request, url),
          request.headers.host ?? '',
        );
        if (body !== undefined) return reply(status, 'application/json', JSON.stringify(body));
        return reply(
          status,
          'text/html; charset=utf-8',
          html ?? plainPage(`<p>${page ?? ''}</p><p><a href="/">Open Rozerivu</a></p>`),
        );
      }
      const file = request.method === 'GET' && pagesDir ? await readPage(pagesDir, url.pathname) : undefined;
      if (file) return reply(200, file.type, file.content);
      reply(404, 'text/plain', 'Not found');
    } catch {
      if (!response.headersSent) reply(400, 'text/plain', 'Bad request');
    }
  };
}

async function fieldsOf(request: IncomingMessage, url: URL): Promise<Record<string, string>> {
  if (request.method === 'GET') return Object.fromEntries(url.searchParams);
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Error('too large');
    chunks.push(chunk);
  }
  const sent = Buffer.concat(chunks).toString();
  if (request.headers['content-type']?.startsWith('application/x-www-form-urlencoded')) {
    return Object.fromEntries(new URLSearchParams(sent));
  }
  const parsed: unknown = sent ? JSON.parse(sent) : {};
  return Object.fromEntries(
    Object.entries(parsed ?? {}).filter((field): field is [string, string] => typeof field[1] === 'string'),
  );
}

/** A file of the built app; any other address without an ending is a place inside the app. */
async function readPage(dir: string, path: string) {
  const wanted = extname(path) ? normalize(decodeURIComponent(path)) : '/index.html';
  const full = resolve(join(dir, wanted));
  if (!full.startsWith(resolve(dir) + sep)) return undefined;
  const content = await readFile(full).catch(() => undefined);
  return content && { content, type: MIME[extname(full)] ?? 'application/octet-stream' };
}
