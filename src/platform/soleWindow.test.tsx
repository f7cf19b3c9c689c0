import { expect, test, vi } from 'vitest';
import { notePending } from './pendingWork';
import { createSoleWindow, type SoleWindow } from './soleWindow';

const opener = () => {
  const name = crypto.randomUUID();
  return (patienceMs?: number) => createSoleWindow(name, navigator.locks, patienceMs);
};

const standings = (...windows: SoleWindow[]) => windows.map((one) => one.get());

test('the newest window comes in when the one before it has finished its work', async () => {
  const open = opener();
  const [first, second] = [open(), open()];
  await first.enter();
  let finish = () => {};
  const written = vi.fn();
  const write = new Promise<void>((resolve) => {
    finish = resolve;
  });
  // One write leads to the next, as when a key is made before the file that it seals.
  void notePending(write).then(async () => {
    await null;
    await notePending(new Promise((resolve) => setTimeout(resolve)));
    written(...standings(first, second));
  });

  const entering = second.enter();
  await expect.poll(() => standings(first, second)).toEqual(['elsewhere', 'waiting']);
  void first.leave();
  finish();
  await entering;
  expect(written.mock.calls).toEqual([['elsewhere', 'waiting']]);
  expect(standings(first, second)).toEqual(['elsewhere', 'live']);
});

test('of windows opened at once the last one stays', async () => {
  const open = opener();
  const windows = [open(), open(), open()] as const;
  for (const one of windows) {
    one.subscribe(() => one.get() === 'elsewhere' && void one.leave());
    void one.enter();
  }
  await expect.poll(() => standings(...windows)).toEqual(['elsewhere', 'elsewhere', 'live']);
});

test('a window that hangs is left behind', async () => {
  const open = opener();
  const [hanging, next] = [open(), open(10)];
  await hanging.enter();
  await next.enter();
  expect(standings(hanging, next)).toEqual(['elsewhere', 'live']);
});
