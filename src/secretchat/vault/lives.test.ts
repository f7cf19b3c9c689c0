import { expect, test } from 'vitest';
import { liveThrough } from './doubles/lives';

test.each([1, 2, 3, 4, 5, 6])(
  'whatever happens to their phones, people read all that was meant for them (%i)',
  async (seed) => {
    expect(await liveThrough(seed)).toEqual([]);
  },
);
