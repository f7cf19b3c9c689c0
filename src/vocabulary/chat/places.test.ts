import { expect, test } from 'vitest';
import { type ChatPlace, placeOfRef, refOf } from './places';

test.each<[ChatPlace, string]>([
  [{ kind: 'dm', id: 'u:1' }, 'dm:u:1'],
  [{ kind: 'group', id: 'g' }, 'group:g'],
  [{ kind: 'channel', id: 'h', communityId: 'c' }, 'chan:h'],
])('%j is named %s, and found by that name', (place, ref) => {
  expect(refOf(place)).toBe(ref);
  expect(placeOfRef(refOf(place), 'c')).toEqual(place);
});
