import { expect, test } from 'vitest';
import { createFakeClipboard } from '../platform/doubles/clipboard';
import { createFakeClock } from '../platform/doubles/clock';
import type { PlainStore } from '../platform/storage/plainStore';
import { createSecretCopy, SECRET_COPY_MS } from './secretCopy';

function setUp() {
  const board = createFakeClipboard();
  const kept = new Map<string, string>();
  const store: PlainStore = {
    get: (key) => kept.get(key) ?? null,
    set: (key, text) => kept.set(key, text).has(key),
    delete: (key) => void kept.delete(key),
  };
  /** Starts the app anew: the timers of the last run are gone. */
  const start = () => {
    const clock = createFakeClock();
    return { clock, ...createSecretCopy(board, clock, store) };
  };
  return { board, kept, start, ...start() };
}

test('a secret leaves the clipboard after a minute, but nothing else does', async () => {
  const { board, clock, copy } = setUp();
  const { willBeCleared } = await copy('first');
  await clock.advance(SECRET_COPY_MS - 1);
  await copy('second');
  await clock.advance(SECRET_COPY_MS - 1);
  expect([await willBeCleared, board.text]).toEqual([true, 'second']);
  await clock.advance(1);
  expect(board.text).toBe('');
  await copy('third');
  board.text = 'a recipe';
  await clock.advance(SECRET_COPY_MS);
  expect([board.text, board.listeners, clock.pending]).toEqual(['a recipe', 0, 0]);
});

test('a phone that sets its time right in the meantime clears the secret all the same', async () => {
  const { board, clock, copy } = setUp();
  await copy('secret');
  clock.setNow(clock.now() - 1);
  await clock.advance(SECRET_COPY_MS);
  expect(board.text).toBe('');
});

test('a secret that was taken to another window is cleared on the way back', async () => {
  const { board, clock, copy } = setUp();
  await copy('secret');
  board.inFront = false;
  await clock.advance(2 * SECRET_COPY_MS);
  expect(board.text).toBe('secret');
  board.return();
  await clock.advance(0);
  expect([board.text, board.listeners]).toEqual(['', 0]);
});

test('an empty clipboard is looked at four times more, as it may only be waking up', async () => {
  const { board, clock, copy } = setUp();
  await copy('secret');
  board.text = '';
  await clock.advance(SECRET_COPY_MS + 1500);
  board.text = 'secret';
  await clock.advance(500);
  expect(board.text).toBe('');
  await copy('secret');
  board.text = '';
  await clock.advance(SECRET_COPY_MS + 2000);
  expect([board.listeners, clock.pending]).toEqual([0, 0]);
});

test('copying a secret fails when nothing was copied, and tells when the copy will stay', async () => {
  const { board, clock, copy } = setUp();
  board.mayRead = false;
  const { willBeCleared } = await copy('secret');
  expect([await willBeCleared, clock.pending, board.text]).toEqual([false, 0, 'secret']);
  board.inFront = false;
  await expect(copy('next')).rejects.toThrow();
});

test('the next start clears the secret that the last one left, and nothing else', async () => {
  const { board, kept, start, copy } = setUp();
  await copy('secret');
  expect(JSON.stringify([...kept])).not.toContain('secret"');
  const next = start();
  await next.resume();
  await next.clock.advance(SECRET_COPY_MS - 1);
  expect(board.text).toBe('secret');
  await next.clock.advance(1);
  expect([board.text, kept.size]).toEqual(['', 0]);

  await copy('secret');
  board.text = 'a recipe';
  const later = start();
  await later.resume();
  await later.clock.advance(SECRET_COPY_MS);
  expect([board.text, kept.size]).toEqual(['a recipe', 0]);

  await copy('secret');
  board.asked = false;
  await start().resume();
  expect([board.text, board.asked, kept.size], 'nobody is asked, and nothing cleared unseen').toEqual([
    'secret',
    false,
    0,
  ]);
});
