import { expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { arrival } from './batchedUpdates';
import { useStore } from './hooks/useStore';
import { createStore } from './store';

const picture = () => new Promise((done) => requestAnimationFrame(done));

test('changes that arrive between two repaints are drawn once, those by the person at once', async () => {
  const store = createStore(0);
  const drawn: number[] = [];
  const { unmount } = await renderHook(() => drawn.push(useStore(store)));
  const heard: number[] = [];
  store.subscribe(() => heard.push(store.get()));
  await picture();
  for (const value of [1, 2, 3]) arrival(() => store.set(value));
  expect([heard, drawn]).toEqual([[1, 2, 3], [0]]);
  await expect.poll(() => drawn).toEqual([0, 3]);
  store.set(4);
  await Promise.resolve();
  expect(drawn).toEqual([0, 3, 4]);
  arrival(() => store.set(5));
  await unmount();
  await picture();
  await picture();
  expect(drawn).toEqual([0, 3, 4]);
});

test('changes that arrive while a button is being pressed are drawn after the press', async () => {
  const store = createStore(0);
  const { result } = await renderHook(() => useStore(store));
  window.dispatchEvent(new PointerEvent('pointerdown'));
  arrival(() => store.set(1));
  for (let pictures = 0; pictures < 3; pictures++) await picture();
  expect(result.current).toBe(0);
  window.dispatchEvent(new PointerEvent('click'));
  await expect.poll(() => result.current).toBe(1);
});
