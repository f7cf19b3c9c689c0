import { expect, test } from 'vitest';
import { fuzzAll } from './parts';

test('no spoiled input throws, takes long or opens anything', async () => {
  expect(await fuzzAll({ seed: 1, rounds: 600 })).toEqual([]);
});
