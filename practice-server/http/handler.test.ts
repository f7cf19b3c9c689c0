import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { request as ask } from 'node:http';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Concern } from '../concern';
import { concerns } from '../concerns';
import { type Practice, startPractice } from '../practiceDevice';
import { part, type World } from '../world';
import { isFromHere } from './origins';

const filesIn = part((_: World) => new Map<string, Blob>());

const files: Concern = {
  routes: {
    'POST /echo': ({ body }) => ({ status: 200, body }),
    'PUT /files/:name': async ({ params, headers, body }, { world }) => {
      if (headers['x-grant'] !== 'yes') return { status: 403 };
      filesIn(world).set(params.name ?? '', new Blob(await body.toArray()));
      return { status: 201 };
    },
    'GET /files/:name'({ params }, { world }) {
      const body = filesIn(world).get(params.name ?? '');
      return body ? { status: 200, headers: { ETag: '"v1"' }, body } : { status: 404 };
    },
  },
};

let practice: Practice;
let address: string;
beforeAll(async () => {
  practice = await startPractice({ concerns: [...concerns, files] });
  address = `http://127.0.0.1:${practice.server.port}`;
});
afterAll(() => practice.end());

const put = (name: string, body: string, grant = 'yes') =>
  fetch(`${address}/files/${name}`, { method: 'PUT', headers: { 'X-Grant': grant }, body });

test('a response can begin before its request is complete', async () => {
  const upload = ask(`${address}/echo`, { method: 'POST' });
  const [sent, received] = [createHash('sha256'), createHash('sha256')];
  const answered = once(upload, 'response');
  let back: AsyncIterator<Buffer> | undefined;
  for (let part = 0; part < 20; part++) {
    const megabyte = Buffer.alloc(1 << 20, `part ${part} `);
    sent.update(megabyte);
    upload.write(megabyte);
    back ??= (await answered)[0][Symbol.asyncIterator]() as AsyncIterator<Buffer>;
    // The next chunk is sent only after this one has come back.
    for (let left = megabyte.length; left > 0; ) {
      const { value } = await back.next();
      received.update(value);
      left -= value.length;
    }
  }
  upload.end();
  expect((await back?.next())?.done).toBe(true);
  expect(received.digest('hex')).toBe(sent.digest('hex'));
});

test.each([
  { range: undefined, status: 200, text: '0123456789' },
  { range: 'bytes=2-4', status: 206, text: '234', told: 'bytes 2-4/10' },
  { range: 'bytes=7-', status: 206, text: '789', told: 'bytes 7-9/10' },
  { range: 'bytes=8-99', status: 206, text: '89', told: 'bytes 8-9/10' },
  { range: 'bytes=-3', status: 206, text: '789', told: 'bytes 7-9/10' },
  { range: 'bytes=10-', status: 416, text: '', told: 'bytes */10' },
  { range: 'bytes=-0', status: 416, text: '', told: 'bytes */10' },
  { range: 'bytes=4-2', status: 200, text: '0123456789' },
  { range: 'bytes=0-1,4-5', status: 200, text: '0123456789' },
  { range: 'bytes=2-4', ifRange: '"v1"', status: 206, text: '234', told: 'bytes 2-4/10' },
  { range: 'bytes=2-4', ifRange: '"v0"', status: 200, text: '0123456789' },
])('the range $range of a file, if it is still $ifRange, is answered with $status', async (c) => {
  expect((await put('digits', '0123456789')).status).toBe(201);
  const headers = { ...(c.range ? { Range: c.range } : {}), ...(c.ifRange ? { 'If-Range': c.ifRange } : {}) };
  const answer = await fetch(`${address}/files/digits`, { headers });
  expect([answer.status, await answer.text()]).toEqual([c.status, c.text]);
  expect(answer.headers.get('content-range')).toBe(c.told ?? null);
});

test('a page from another port of this machine may send any header and read any, and no other page', async () => {
  const ask = { 'Access-Control-Request-Method': 'PUT', 'Access-Control-Request-Headers': 'range,x-odd' };
  for (const Origin of ['http://localhost:5173', 'https://example.org', 'null']) {
    const preflight = await fetch(`${address}/files/new`, { method: 'OPTIONS', headers: { ...ask, Origin } });
    expect(preflight.status).toBe(204);
    expect(Object.fromEntries(preflight.headers)).toMatchObject({
      'access-control-allow-methods': 'PUT',
      'access-control-allow-headers': 'range,x-odd',
    });
    const answers = [preflight];
    for (const path of ['/files/new', '/practice']) {
      answers.push(await fetch(address + path, { headers: { Origin } }));
      expect(answers.at(-1)!.headers.get('access-control-expose-headers')).toBe('*');
    }
    const allowed = Origin.includes('localhost') ? Origin : null;
    expect(answers.map(({ headers }) => headers.get('access-control-allow-origin'))).toEqual(
      answers.map(() => allowed),
    );
  }
});

test('a test can cut the connection halfway through a request or a response, or lose the response', async () => {
  const { mischief } = practice.server;
  const long = 'All there is to say. '.repeat(50_000);
  mischief.breakAfter('PUT /files/:name', 1000);
  await expect(put('story', long)).rejects.toThrow();
  expect(filesIn(practice.world).has('story')).toBe(false);
  mischief.swallow('PUT /files/:name');
  await expect(put('story', long)).rejects.toThrow();
  expect(filesIn(practice.world).get('story')?.size).toBe(long.length);

  mischief.breakAfter('GET /files/:name', 500_000);
  const received: Uint8Array[] = [];
  const download = async () => {
    const reader = (await fetch(`${address}/files/story`)).body!.getReader();
    for (let at = await reader.read(); !at.done; at = await reader.read()) received.push(at.value);
  };
  await expect(download()).rejects.toThrow();
  const start = Buffer.concat(received);
  expect(start.length).toBeLessThanOrEqual(500_000);
  const rest = await fetch(`${address}/files/story`, { headers: { Range: `bytes=${start.length}-` } });
  expect(start.toString() + (await rest.text())).toBe(long);

  mischief.reply('GET /files/:name', () => ({ status: 403 }));
  expect((await fetch(`${address}/files/story`)).status).toBe(403);
  expect((await fetch(`${address}/files/story`)).status).toBe(200);
});

test.each([
  { address: '127.0.0.1', host: 'localhost:8080', isHere: true },
  { address: '::1', host: '[::1]:8080', isHere: true },
  { address: '::ffff:127.0.0.1', host: '127.0.0.1', isHere: true },
  { address: '192.0.2.7', host: 'localhost:8080', isHere: false },
  { address: '127.0.0.1', host: 'chat.example.org', isHere: false },
  { address: '127.0.0.1', host: undefined, isHere: false },
  { address: '127.0.0.1', host: 'localhost', forwarded: 'for=192.0.2.7', isHere: false },
  { address: '127.0.0.1', host: 'localhost', 'x-forwarded-for': '192.0.2.7', isHere: false },
])('a person at this machine is told from others by the connection and the headers: %o', (request) => {
  const { address, isHere, ...headers } = request;
  expect(isFromHere(address, headers)).toBe(isHere);
});

test('only a person at this machine can open the mails and the sign-in codes', async () => {
  const statusOf = async (path: string, headers = {}) => (await fetch(address + path, { headers })).status;
  for (const path of ['/practice', '/practice/', '/practice/link', '/practice?a']) {
    expect(await statusOf(path, { 'X-Forwarded-Proto': 'https' })).toBe(403);
  }
  expect(await statusOf('/practice')).toBe(200);
});

test('HEAD tells what GET would, without the content', async () => {
  await put('digits', '0123456789');
  const answer = await fetch(`${address}/files/digits`, { method: 'HEAD' });
  expect([answer.status, answer.headers.get('content-length'), await answer.text()]).toEqual([200, '10', '']);
});

test.each([
  { what: 'without a permission', path: '/files/x', method: 'PUT', body: 'x'.repeat(2 << 20), status: 403 },
  { what: 'of a name that is none', path: '/files/%ff', status: 400 },
  { what: 'of an address that is none', path: '//', status: 404 },
  { what: 'with broken fields', path: '/auth/login', method: 'POST', body: '{', status: 400 },
  {
    what: 'with endless fields',
    path: '/auth/login',
    method: 'POST',
    body: 'x'.repeat(2 << 20),
    status: 400,
  },
])('a request $what is refused, and the server keeps running', async ({ path, status, ...options }) => {
  expect((await fetch(address + path, options)).status).toBe(status);
});
