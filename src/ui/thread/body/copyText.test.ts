import { expect, test } from 'vitest';
import { fullDate } from '../../../vocabulary/dates/timeLabels';
import { bodyCopyText, type CopyMessage, formatMessagesForCopy } from './copyText';

const copied = (body: string) => bodyCopyText(body, { mentions: [{ userId: 'u', name: 'Ann' }] }).plain;

test.each([
  ['as _typed', 'as _typed'],
  ['a **b** ||secret *x*|| @Ann', 'a b [spoiler] @Ann'],
  ['[site](https://a.bc) [a.bc](https://x.example)', 'site a.bc (⚠ goes to x.example)'],
  ['# a\n\n3. a\n4. b\n\n   c', 'a\n\n3. a\n4. b\n\n   c'],
  ['> a\n>\n> b\n\n---', '> a\n> \n> b\n\n---'],
  ['> a\n*b*\n\n> c\n\nd', '> a\nb\n\n> c\n\nd'],
  ['```js\n*a*\n\n```', '*a*'],
  // Passwords, paths and code stay complete.
  ['is ab*cd*ef! or x!*y* and **all** of "*it*"', 'is ab*cd*ef! or x!*y* and all of "it"'],
  ['+ *a*\n+ b\n- c', '+ a\n+ b\n- c'],
  ['a/__tests__/b and __c__', 'a/__tests__/b and c'],
  ['*.a in C:\\_b\\*.txt, \\\\host\\c, *d*', '*.a in C:\\_b\\*.txt, \\\\host\\c, d'],
  ['run *a* \\\n    -b\n\n  c\n\n\td\n\t\te', 'run a \\\n    -b\n\n  c\n\n\td\n\t\te'],
  ['a:\n  - b: *1*\n    c: 2\n  - d\ne', 'a:\n\n  - b: 1\n    c: 2\n  - d\ne'],
  ['这是**重点**内容', '这是重点内容'],
  ['\\`||a||\\` [a\\_b](https://a.bc/d\\_e)', '\\`[spoiler]\\` a\\_b'],
])('%j copies as %j', (body, plain) => expect(copied(body)).toBe(plain));

test('a text with too much markup to be parsed at once keeps its spoilers hidden', () => {
  const text = `${'*a* b `c` \n\n'.repeat(1000)}and ||secret||`;
  expect(copied(text)).toMatch(/and \[spoiler\]$/);
  expect(copied(text)).not.toContain('secret');
  const script = `cd a || exit 1${'\ncp a/*.b c/*.d && rm *_7*'.repeat(100)}`;
  expect(copied(script)).toBe(script);
});

test('a long text in which nothing is marked up is copied as it is', () => {
  const text = `a || b\n\n${'c '.repeat(1500)}`;
  expect(copied(text)).toBe(text);
});

test('several messages are copied with their authors and times', () => {
  const noon = new Date(2024, 4, 1, 12, 5).getTime();
  const nextDay = new Date(2024, 4, 2, 9, 0).getTime();
  const message = (fields: Partial<CopyMessage>): CopyMessage => ({
    authorName: 'Ann',
    ts: noon,
    body: '',
    mentions: [],
    ...fields,
  });
  const attachments = ['image', 'videonote'].map((kind, i) => ({ id: `${i}`, kind, name: `n${i}` })) as never;
  const all = [
    message({ body: ' ', attachments }),
    message({ body: 'secret', hiddenAs: 'Blocked message', forwardedFrom: 'Bob', attachments }),
    message({ body: ' 🎲 ', diceValue: 4 }),
    message({ body: '*long*', truncated: true, forwardedFrom: 'Bob' }),
  ];
  expect(formatMessagesForCopy(all).plain.split('\n\n')).toEqual([
    'Ann — 12:05\n[Image: n0]\n[Video message: n1]',
    'Ann — 12:05\nBlocked message',
    'Ann — 12:05\n🎲 4',
    'Ann — 12:05\nForwarded from Bob\nlong\n[…message continues — open it to copy all of it]',
  ]);
  expect(formatMessagesForCopy([message({ body: 'a' }), message({ ts: nextDay, body: 'b' })]).plain).toBe(
    `Ann — ${fullDate(noon)} 12:05\na\n\nAnn — ${fullDate(nextDay)} 09:00\nb`,
  );
});
