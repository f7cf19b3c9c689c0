import { expect, test } from 'vitest';
import { runSecretChats } from './secretRuns';

test.each([1, 2, 3, 4, 5])(
  'each secret message shows exactly once, on the phones that may read it and on no others, seed %i',
  async (seed) => {
    const { complaints, diary } = await runSecretChats(seed);
    expect(complaints, diary.join('\n')).toEqual([]);
  },
);
