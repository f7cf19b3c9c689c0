import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { soakAll } from './parts';

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => void vi.restoreAllMocks());

test.each([1, 2, 3])('after many troubles all that was promised is true, seed %i', async (seed) => {
  const { complaints, diary } = await soakAll({ seed, faults: 60 });
  expect(complaints, diary.join('\n')).toEqual([]);
});
