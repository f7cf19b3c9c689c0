import { expect, test } from 'vitest';
import { withLock } from './locks';

test('work waits for its turn, but not for a page that was frozen during its own', async () => {
  const done: string[] = [];
  const slow = async () => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    done.push('first');
  };
  const first = withLock('a turn', slow);
  await withLock('a turn', async () => done.push('second'));
  await first;
  expect(done).toEqual(['first', 'second']);

  void navigator.locks.request('another turn', () => new Promise(() => {}));
  expect(await withLock('another turn', async () => 'done')).toBe('done');
  await expect(withLock('a turn', () => Promise.reject(new Error('failed')))).rejects.toThrow('failed');
});
