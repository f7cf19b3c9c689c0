import { expect, test } from 'vitest';
import { createFakeClipboard } from '../platform/doubles/clipboard';
import { createFakeClock } from '../platform/doubles/clock';
import { createSecretCopy, SECRET_COPY_MS } from './secretCopy';

function setUp() {
  const [board, clock] = [createFakeClipboard(), createFakeClock()];
  return { board, clock, copy: createSecretCopy(board, clock) };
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

test('who copies hears that nothing was copied, or that it will stay', async () => {
  const { board, clock, copy } = setUp();
  board.mayRead = false;
  const { willBeCleared } = await copy('secret');
  expect([await willBeCleared, clock.pending, board.text]).toEqual([false, 0, 'secret']);
  board.inFront = false;
  await expect(copy('next')).rejects.toThrow();
});
