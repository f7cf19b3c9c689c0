import { expect, test } from 'vitest';
import { exportName, viewType } from './handingOn';

const PLAIN = 'application/octet-stream';

test.each<[name: string, claimed: string | undefined, type: string]>([
  ['photo.JPG', 'application/pdf', 'image/jpeg'],
  ['notes', ' Text/Plain; charset=utf-8', 'text/plain'],
  ['notes', undefined, PLAIN],
  ['notes', 'text', PLAIN],
  ['.pdf', 'text/plain', 'text/plain'],
  ['setup.apk', 'application/pdf', PLAIN],
  ['setup.apk#.pdf', 'application/pdf', PLAIN],
  ['setup.pdf?.apk', undefined, PLAIN],
  ['setup%2eapk', 'application/pdf', PLAIN],
  ['100%.pdf', undefined, 'application/pdf'],
  ['setup', 'application/vnd.android.package-archive', PLAIN],
])('%j, said to be %j, is shown as %s', (name, claimed, type) => {
  expect(viewType(name, claimed)).toBe(type);
});

test.each<[name: string, mime: string, exported: string]>([
  ['../../etc', 'image/png', '_.._etc.png'],
  ['holiday', 'IMAGE/JPEG; q=1', 'holiday.jpeg'],
  ['holiday', 'application/zip', 'holiday'],
  ['holiday.png', 'image/jpeg', 'holiday.png'],
  [' .\u202e\t.. ', '', 'received-file'],
  [`${'a'.repeat(300)}.pdf`, '', `${'a'.repeat(196)}.pdf`],
  ['a'.repeat(300), '', 'a'.repeat(200)],
  [`a.${'b'.repeat(300)}`, '', `a.${'b'.repeat(198)}`],
])('%j of type %j is saved as %j', (name, mime, exported) => {
  expect(exportName(name, mime)).toBe(exported);
});
