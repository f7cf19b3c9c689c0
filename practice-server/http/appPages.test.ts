import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PracticeServer, startPracticeServer } from '../server';

const dir = mkdtempSync(join(tmpdir(), 'rozerivu-pages-'));
let server: PracticeServer;
beforeAll(async () => {
  mkdirSync(join(dir, 'assets'));
  for (const name of ['index.html', 'worker.js', 'assets/chat-1a2b.js']) writeFileSync(join(dir, name), name);
  server = await startPracticeServer({ pagesDir: dir });
});
afterAll(async () => {
  await server.close();
  rmSync(dir, { recursive: true });
});

test.each([
  ['/assets/chat-1a2b.js', 'assets/chat-1a2b.js', true],
  ['/worker.js', 'worker.js', false],
  ['/', 'index.html', false],
  ['/invite/LAKESIDE', 'index.html', false],
  ['/assets/of-another-version.js', 'Not found', false],
])('%s gives %s; browsers may keep it without asking again: %s', async (path, content, isKept) => {
  const answer = await fetch(`http://127.0.0.1:${server.port}${path}`);
  expect(await answer.text()).toBe(content);
  expect(answer.headers.has('Cache-Control')).toBe(isKept);
});
