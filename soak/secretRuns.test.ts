import { expect, test } from 'vitest';
import { runSecretChats } from './secretRuns';

// In these runs much happens: stolen phones and passwords, fresh starts, other ways in, and a chat that stays closed for
// long.
test.each([8, 10, 26, 30, 119, 377, 1489])(
  'each secret message shows exactly once, on the phones that may read it and on no others, seed %i',
  async (seed) => {
    const { complaints, diary } = await runSecretChats(seed);
    expect(complaints, diary.join('\n')).toEqual([]);
  },
);
