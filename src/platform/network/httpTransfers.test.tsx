import { expect, test } from 'vitest';
import { downloadBlob, uploadBlob } from './http';

const file = new Blob([new Uint8Array(8_000_000)]);

test('a file goes up and comes down with its progress', async () => {
  const heard: number[][] = [];
  const onProgress = (...progress: number[]) => heard.push(progress);
  // The tests' own server takes no files, which is an answer too.
  expect(await uploadBlob('/', file, { onProgress })).toBe(404);
  expect(heard.at(-1)).toEqual([file.size, file.size]);
  const { status, body } = await downloadBlob('/package.json', { onProgress });
  expect([status, JSON.parse(await body.text()).name]).toEqual([200, 'rozerivu']);
  expect(heard.at(-1)).toEqual([body.size, body.size]);
});

test('a transfer ends when its caller gives it up, before it starts or halfway', async () => {
  const leaving = new AbortController();
  const options = { signal: leaving.signal, onProgress: () => leaving.abort(new Error('left the screen')) };
  await expect(uploadBlob('/', file, options)).rejects.toThrow('left the screen');
  await expect(downloadBlob('/package.json', options)).rejects.toThrow('left the screen');
});
