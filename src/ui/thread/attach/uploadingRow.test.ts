import { expect, test } from 'vitest';
import { uploadingThreadRow, uploadPercent } from './uploadingRow';

const noon = new Date(2024, 4, 2, 12).getTime();

test('a message that is being uploaded shows its caption and its progress', () => {
  const preview = { items: [], caption: ' look ', startedAt: noon };
  expect(uploadingThreadRow({ stopping: true, preview }, 'me', noon)).toMatchObject({
    body: 'look',
    ts: noon + 1,
    upload: { items: [], stopping: true },
  });
  expect([-0.1, 0.425, 0.999, 1].map(uploadPercent)).toEqual([0, 42, 99, 99]);
});
