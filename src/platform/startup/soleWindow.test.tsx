import { expect, test, vi } from 'vitest';
import { notePending } from '../storage/pendingWork';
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

test('a window that the browser has loaded ahead loses patience only after it is opened', async () => {
  const open = opener();
  const [hanging, ahead] = [open(), open(10)];
  await hanging.enter();
  Object.defineProperty(document, 'prerendering', { configurable: true, value: true });
  const entering = ahead.enter();
  Reflect.deleteProperty(document, 'prerendering');
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(ahead.get()).toBe('waiting');
  document.dispatchEvent(new Event('prerenderingchange'));
  await entering;
});

test('a window that is needed is left only for the one that insists, or when it is closed', async () => {
  const open = opener();
  const windows = [open(), open(), open()] as const;
  const [first, second, third] = windows;
  for (const one of windows) one.subscribe(() => one.get() === 'elsewhere' && void one.leave());
  await first.enter();
  first.stay(true);
  const browserAsks = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(browserAsks()).toBe(true);
  const entering = second.enter();
  void third.enter();
  await expect.poll(() => standings(...windows)).toEqual(['live', 'kept-out', 'kept-out']);
  second.insist();
  await entering;
  expect(standings(...windows)).toEqual(['elsewhere', 'live', 'elsewhere']);
  expect(browserAsks()).toBe(false);

  second.stay(true);
  const last = open();
  void last.enter();
  await expect.poll(last.get).toBe('kept-out');
  await second.leave();
  await expect.poll(last.get).toBe('live');
});

test('a window that was left hears when the others are gone, and not while one of them starts anew', async () => {
  const open = opener();
  const [first, second, third] = [open(100), open(), open()];
  const gone = vi.fn();
  first.subscribe(() => first.get() === 'elsewhere' && void first.leave());
  await first.enter();
  await second.enter();
  void first.allGone().then(gone);
  await second.leave();
  await third.enter();
  // The first window has looked once, and waits again.
  const waits = async () => (await navigator.locks.query()).pending?.some(({ mode }) => mode === 'shared');
  await expect.poll(waits).toBe(true);
  expect(gone).not.toHaveBeenCalled();
  await third.leave();
  await expect.poll(() => gone.mock.calls.length).toBe(1);
});
