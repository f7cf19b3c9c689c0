import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { soakAll } from './parts';

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => void vi.restoreAllMocks());

test.each([1, 2, 3])('after random faults every subsystem has kept its promises, seed %i', async (seed) => {
  const { complaints, diary } = await soakAll({ seed, faults: 60 });
  expect(complaints, diary.join('\n')).toEqual([]);
});
