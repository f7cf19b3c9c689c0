import { expect, test } from 'vitest';
import { cmpVersion, entriesSince, parseWhatsNew, parseWhatsNewSection } from './releaseNotes';

const NOTES = `Hello
## MOBILE releases
For whoever writes here.
### [Unreleased] - soon
- Hidden
### [1.9.0] - 2026-01-02
- **Old.** Yes
### A note
### [1.10.0] -  2026-02-03

- New

## Desktop
### [7.0.0] - 2026-03-04
- Elsewhere
`;

test.each([NOTES, NOTES.replaceAll('\n', '\r\n')])(
  'a section gives its versions, the newest first',
  (text) => {
    expect(parseWhatsNewSection(text, 'Mobile releases')).toEqual([
      { version: '1.10.0', date: '2026-02-03', body: '- New' },
      { version: '1.9.0', date: '2026-01-02', body: '- **Old.** Yes\n### A note' },
    ]);
    expect(parseWhatsNewSection(text, 'Tablets')).toEqual([]);
  },
);

test('in a text that holds nothing else, versions are headings of the second level', () => {
  const [entry, ...others] = parseWhatsNew('## [2.0] - May\nNow\n### [3.0] - June');
  expect([entry?.body, others]).toEqual(['Now\n### [3.0] - June', []]);
});

test('versions compare by their numbers', () => {
  const signs = [
    ['1.10', '1.9'],
    ['1.0', '1'],
    ['2', '10'],
    ['1.0-beta', '1.0'],
  ].map(([a, b]) => Math.sign(cmpVersion(a!, b!)));
  expect(signs).toEqual([1, 0, -1, 0]);
  const entries = parseWhatsNewSection(NOTES, 'mobile releases');
  expect(entriesSince(entries, '1.9.0').map(({ version }) => version)).toEqual(['1.10.0']);
  expect(entriesSince(entries, '')).toEqual(entries);
});
