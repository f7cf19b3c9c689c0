import { expect, test } from 'vitest';
import type { Mention } from '../../../vocabulary/chat/messages';
import type { MentionCandidate } from '../threadAuthors';
import { applyMentionPick, detectMentionQuery, searchMentions, survivingMentions } from './mentionPicks';

test.each([
  ['@', { query: '', start: 0 }],
  ['hi @Ada Lov', { query: 'Ada Lov', start: 3 }],
  ['hi\n@Ada @Bo', { query: 'Bo', start: 8 }],
  ['ada@example', null],
  ['@Ada\nhello', null],
  [`@${'x'.repeat(32)}`, { query: 'x'.repeat(32), start: 0 }],
  [`@${'x'.repeat(33)}`, null],
])('the mention being typed in %j', (text, expected) => {
  expect(detectMentionQuery(text, text.length)).toEqual(expected);
});

test('a mention is only looked for before the caret, and outside the excluded spans', () => {
  expect(detectMentionQuery('@Ada', 0)).toBe(null);
  expect(detectMentionQuery('@Ada', 2)).toEqual({ query: 'A', start: 0 });
  expect(detectMentionQuery('a @b', 4, [{ start: 0, end: 3 }])).toBe(null);
  expect(detectMentionQuery('a @b', 4, [{ start: 0, end: 2 }])).not.toBe(null);
});

test('people are found by the start of their name first, the shortest first', () => {
  const people = ['Joanna', 'Anna', 'Ann Lee', 'Ann', 'Bo', 'Işıl', 'Łukasz'].map(
    (name): MentionCandidate => ({ userId: name, name }),
  );
  const found = (query: string, limit?: number) =>
    searchMentions(people, query, limit).map(({ name }) => name);
  expect(found('ANN')).toEqual(['Ann', 'Anna', 'Ann Lee', 'Joanna']);
  expect(found('ann ')).toEqual(['Ann Lee']);
  expect(found('', 3)).toEqual(['Ann', 'Ann Lee', 'Anna']);
  expect(found('  ')).toEqual([]);
  expect([found('ış'), found('ISI'), found('luk')]).toEqual([['Işıl'], ['Işıl'], ['Łukasz']]);
});

test('a message mentions those picked whose name is still in it, each once', () => {
  expect(applyMentionPick('hi @an, you', 3, 6, 'Ann')).toEqual({ text: 'hi @Ann , you', caret: 8 });
  const ann = { userId: '1', name: 'Ann' };
  const tanaka = { userId: '5', name: '田中' };
  const annLee = { userId: '7', name: 'Ann Lee' };
  const known = [ann, tanaka, { userId: '6', name: '田中一郎' }, annLee];
  const bot = { userId: '1', name: 'Helper', kind: 'bot' } as const;
  const kept = (text: string, picks: readonly Mention[]) => survivingMentions(text, picks, known);
  expect(kept('@Ann and @Helper', [ann, bot, ann, { userId: '2', name: 'ann' }])).toEqual([bot, ann]);
  // Somebody was picked by mistake, and their name was deleted again.
  const [anna, otherAnn] = [
    { userId: '3', name: 'Anna' },
    { userId: '4', name: 'Ann' },
  ];
  expect(kept('@Anna, hi', [ann, anna])).toEqual([anna]);
  expect(kept('@Ann, hi', [ann, otherAnn])).toEqual([otherAnn]);
  expect(kept('@Ann and @Ann', [ann, otherAnn])).toEqual([ann, otherAnn]);
  expect(kept('Ann', [ann])).toBe(undefined);
  expect(kept('@Anns Vorschlag', [ann])).toEqual([ann]);
  expect(kept('@Annas Vorschlag', [ann, anna])).toEqual([anna]);
  expect(kept('@Ann Lees Vorschlag', [annLee])).toEqual([annLee]);
  expect(survivingMentions('@Annas Vorschlag', [ann], [ann, anna])).toBe(undefined);
  expect(kept('@Ann Leeds gefällt mir', [ann])).toEqual([ann]);
  // Longer names that begin with a picked one are those of other people.
  expect(kept('@田中さん、明日', [tanaka])).toEqual([tanaka]);
  expect(kept('@田中一郎さん、@Ann Lee', [tanaka, ann])).toBe(undefined);
});
