import { expect, test } from 'vitest';
import { samplePerson } from './doubles/sampleCall';
import { withAccountNames } from './shownTiles';

test('nobody appears under the name of somebody else', () => {
  const friends = [{ userId: 'ben', displayName: 'Ben' }];
  const sources = { friends, groups: new Map(), communityRosters: new Map() };
  const people = ['ben', 'emil', ''].map((userId) => samplePerson('Ben', { userId }));
  expect(withAccountNames(people, sources).map(({ name }) => name)).toEqual([
    'Ben',
    'Someone named Ben',
    'Someone named Ben',
  ]);
});
