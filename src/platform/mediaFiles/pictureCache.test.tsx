import { beforeEach, expect, test } from 'vitest';
import { heldPicture, holdPicture, nameHeldPicture, releasePictures } from './pictureCache';

beforeEach(releasePictures);

const large = () => new Blob([new Uint8Array(7_000_000)]);

test('those that were shown longest ago make room for others', () => {
  for (const id of ['a', 'b', 'a', 'c']) holdPicture(id, large());
  expect(['a', 'b', 'c'].map((id) => heldPicture(id) !== null)).toEqual([true, false, true]);
});

test('a sent picture keeps its URL under its media id', () => {
  const file = large();
  const url = holdPicture(file, file);
  nameHeldPicture(file, 'a');
  expect([heldPicture('a'), heldPicture(file)]).toEqual([url, null]);
});
