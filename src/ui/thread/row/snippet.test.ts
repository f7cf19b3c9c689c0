import { expect, test } from 'vitest';
import { snippetOf } from './snippet';

test.each([
  ['  two\n\n lines ', 'two lines'],
  ['', '📷 Attachment'],
  ['a ||secret|| b', 'a [spoiler] b'],
  ['`||` then\n\n||secret|| b', '`[spoiler]'],
  ['seen ||one|| and ||two, cut off', 'seen [spoiler]'],
  ['||cut off', '[spoiler]'],
  ['if (a || b)', 'if (a || b)'],
  ['x'.repeat(120), 'x'.repeat(120)],
  [`${'x'.repeat(119)}😀 more`, `${'x'.repeat(119)}…`],
])('%j reads %j', (body, snippet) => {
  expect(snippetOf(body)).toBe(snippet);
});
