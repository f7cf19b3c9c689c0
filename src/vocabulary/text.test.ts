import { expect, test } from 'vitest';
import { formatBytes } from './bytes';
import { stripInvisible, stripNameInvisible } from './invisible';
import { pruneKeys, pruneWhere, withKey, withoutKey } from './maps';
import {
  editRejectedNotice,
  oneLine,
  surrogateSafeEnd,
  textBudget,
  textOverReason,
  utf8ByteLength,
} from './text';

test.each([
  [Number.NaN, '0 B'],
  [-5, '0 B'],
  [0.5, '1 B'],
  [1023.6, '1024 B'],
  [1024, '1 KB'],
  [1.25 * 1024, '1.3 KB'],
  [10239, '10 KB'],
  [12939428, '12.3 MB'],
  [1048575, '1024 KB'],
  [5000 * 1024 ** 4, '5000 TB'],
])('%d bytes read "%s"', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});

test('strips invisible characters, keeping the joiners in names', () => {
  const text = 'a\u200b\u200c\u200d\u200e\u200f\u0000\u009f\u2065\ufeff b';
  expect(stripInvisible(text)).toBe('a\u2065 b');
  expect(stripNameInvisible(text)).toBe('a\u200c\u200d\u2065 b');
});

test('measures a draft by its trimmed text and cuts the untrimmed one', () => {
  expect(textBudget('  hi  ', 2)).toEqual({ length: 2, over: 0, fitsAt: 6, showCounter: true });
  expect(textBudget(`   ${'x'.repeat(2001)}`, 2000)).toMatchObject({ over: 1, fitsAt: 2003 });
  const split = textBudget(' a😀', 2);
  expect(split.fitsAt).toBe(2);
  expect(textOverReason(split)).toBe('Too long by 1 character — shorten it to send');
  expect(textOverReason(textBudget('a😀', 1))).toBe('Too long by 2 characters — shorten it to send');
  expect(textBudget('x'.repeat(1799), 2000).showCounter).toBe(false);
  expect(surrogateSafeEnd('ab', -4)).toBe(0);
  expect(surrogateSafeEnd('ab\ud83d', 9)).toBe(2);
});

test.each(['a', 'é', '€', '😀', 'x\ud83d', '\ud83d€', '\ude00\ud83d'])(
  'counts the UTF-8 bytes of %j',
  (text) => {
    expect(utf8ByteLength(text)).toBe(new TextEncoder().encode(text).length);
  },
);

test('a refused edit has a notice whatever the reason', () => {
  expect(editRejectedNotice('stale').full).toContain('— send to replace that edit.');
  expect(editRejectedNotice('constructor').short).toBe('Not saved — send again');
});

test('map changes give the same map back when nothing changed', () => {
  const map: ReadonlyMap<string, number | undefined> = new Map([
    ['a', 1],
    ['b', 2],
  ]);
  expect(withKey(map, 'a', 1)).toBe(map);
  expect(withKey(map, 'c', undefined).has('c')).toBe(true);
  expect(withoutKey(map, 'c')).toBe(map);
  expect(pruneKeys(map, new Set(['a', 'b']))).toBe(map);
  expect([...pruneKeys(map, new Set(['b']))]).toEqual([['b', 2]]);
  expect([...pruneWhere(map, (value) => value === 2)]).toEqual([['a', 1]]);
  expect(map.size).toBe(2);
});

test('a text of one line has no second one that somebody else could seem to have written', () => {
  const gaps = ['\n', '\r\n\n', '\u2028', '\u00a0'.repeat(60), ' \u200b\u2800 '];
  expect(new Set(gaps.map((gap) => oneLine(`Mo: ok${gap}Cleo: hi`)))).toEqual(new Set(['Mo: ok Cleo: hi']));
});
