import { expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { createStore } from '../store';
import { useStore } from './useStore';

test('a component draws again only for what it selects', async () => {
  const store = createStore({ name: 'Ada', typing: 0 });
  let drawings = 0;
  const { result, rerender, act } = await renderHook(
    (field?: 'name' | 'typing') => {
      drawings++;
      return useStore(store, (value) => value[field ?? 'name']);
    },
    { initialProps: 'name' },
  );
  await act(() => store.set({ name: 'Ada', typing: 1 }));
  expect([result.current, drawings]).toEqual(['Ada', 1]);
  await act(() => store.set({ name: 'Bo', typing: 1 }));
  expect([result.current, drawings]).toEqual(['Bo', 2]);
  await rerender('typing');
  expect(result.current).toBe(1);
});
