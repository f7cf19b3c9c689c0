import { expect, test } from 'vitest';
import { samplePerson } from './doubles/sampleCall';
import { withAccountNames } from './shownTiles';

test('an account’s name replaces the one that its device claims, and nobody can claim a friend’s name', () => {
  const friends = [{ userId: 'ben', displayName: 'Ben' }];
  const sources = { friends, groups: new Map(), communityRosters: new Map() };
  const people = [
    samplePerson('Benjamin', { userId: 'ben' }),
    samplePerson('ben ', { userId: 'emil' }),
    samplePerson('Ben', { userId: '' }),
    samplePerson('Cleo', { userId: 'cleo' }),
  ];
  expect(withAccountNames(people, sources).map(({ name }) => name)).toEqual([
    'Ben',
    'Someone named ben',
    'Someone named Ben',
    'Cleo',
  ]);
});
