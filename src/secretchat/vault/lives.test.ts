import { expect, test } from 'vitest';
import { liveThrough } from './doubles/lives';

// `LIVES=500` runs that many seeds.
const lives = Number(process.env.LIVES) || 4;

test.each(Array.from({ length: lives }, (_, seed) => seed))(
  'whatever happens to their phones, people read all that was meant for them (seed %i)',
  async (seed) => {
    expect(await liveThrough(seed)).toEqual([]);
  },
  30_000,
);
