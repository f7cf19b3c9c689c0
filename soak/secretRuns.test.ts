import { expect, test } from 'vitest';
import { runSecretChats } from './secretRuns';

test.each([1, 2, 3, 4, 5])(
  'whatever happens, secret messages are read once by whom they are for, seed %i',
  async (seed) => {
    const { complaints, diary } = await runSecretChats(seed);
    expect(complaints, diary.join('\n')).toEqual([]);
  },
);
