import { expect, test } from 'vitest';
import { inTurn } from './turns';

test('work waits for its turn, but not for a page that was frozen during its own', async () => {
  const done: string[] = [];
  const slow = async () => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    done.push('first');
  };
  const first = inTurn('a turn', slow);
  await inTurn('a turn', async () => done.push('second'));
  await first;
  expect(done).toEqual(['first', 'second']);

  void navigator.locks.request('another turn', () => new Promise(() => {}));
  expect(await inTurn('another turn', async () => 'done')).toBe('done');
  await expect(inTurn('a turn', () => Promise.reject(new Error('failed')))).rejects.toThrow('failed');
});
