import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { request } from './http';

let server: Server;
let base: string;

beforeAll(async () => {
  server = createServer((incoming, answer) => {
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
