import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openDownload, request } from './http';

const file = Buffer.from('in two pieces');
let server: Server;
let base: string;

beforeAll(async () => {
  server = createServer((incoming, answer) => {
    if (incoming.url === '/file') {
      const from = Number(/\d+/.exec(incoming.headers.range ?? '0'));
      const length = file.length - from;
      answer.writeHead(from > 0 ? 206 : 200, {
        'Content-Length': length,
        ...(from > 0 && { 'Content-Range': `bytes ${from}-${file.length - 1}/${file.length}` }),
      });
      if (from > 0) answer.end(file.subarray(from));
      else answer.write(file.subarray(0, 4), () => answer.destroy());
      return;
    }
    answer.writeHead(incoming.url === '/refused' ? 429 : 200, { 'X-Method': incoming.method });
    if (incoming.url === '/stalls') answer.write('the first half');
    else incoming.pipe(answer);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test('any status is an answer', async () => {
  const answer = await request({ url: `${base}/refused`, method: 'POST', body: '{"é":1}' });
  expect([answer.status, answer.header('x-method'), answer.text()]).toEqual([429, 'POST', '{"é":1}']);
});

test('time and the caller end a request even while its body arrives', async () => {
  await expect(request({ url: `${base}/stalls`, timeoutMs: 50 })).rejects.toThrow(/too long/);
  const caller = new AbortController();
  const waiting = request({ url: `${base}/stalls`, signal: caller.signal });
  setTimeout(() => caller.abort(new Error('left the screen')), 50);
  await expect(waiting).rejects.toThrow('left the screen');
  await expect(request({ url: base, signal: caller.signal })).rejects.toThrow('left the screen');
});

test('a download that breaks off gives what came, and the rest is asked for', async () => {
  let got = '';
  const take = async (headers?: Record<string, string>) => {
    const { status, start, pieces } = await openDownload(`${base}/file`, { headers });
    const from = { status, start };
    for await (const piece of pieces) got += new TextDecoder().decode(piece);
    return from;
  };
  await expect(take()).rejects.toThrow();
  expect(got).toBe('in t');
  expect(await take({ Range: 'bytes=4-' })).toEqual({ status: 206, start: 4 });
  expect(got).toBe('in two pieces');
  const refused = await openDownload(`${base}/refused`);
  expect(refused.status).toBe(429);
  for await (const _ of refused.pieces) throw new Error('A refusal has no pieces');
});
