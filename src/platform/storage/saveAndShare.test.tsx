import { afterEach, expect, test, vi } from 'vitest';
import { openFile } from './saveAndShare';

afterEach(() => vi.restoreAllMocks());

test.each<[mime: string, outcome: string, type: string]>([
  ['image/PNG ', 'opened', 'image/png'],
  ['application/pdf', 'opened', 'application/pdf'],
  ['audio/mpeg', 'opened', 'audio/mpeg'],
  // The browser can't play it.
  ['video/quicktime', 'saved', 'application/octet-stream'],
  // All of these can hold script.
  ...['text/html', 'image/svg+xml', 'video/x+xml', 'image/png,text/html', ''].map(
    (mime): [string, string, string] => [mime, 'saved', 'application/octet-stream'],
  ),
])('a file said to be %j is %s', async (mime, outcome, type) => {
  let clicked: HTMLAnchorElement | undefined;
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    clicked = this;
  });
  expect(openFile(new Blob(['<script>'], { type: 'text/html' }), 'a.html', mime)).toBe(outcome);
  expect(clicked?.download).toBe(outcome === 'saved' ? 'a.html' : '');
  expect((await (await fetch(clicked!.href)).blob()).type).toBe(type);
});

test('a PDF keeps its name where the browser can only download it', () => {
  vi.spyOn(navigator, 'pdfViewerEnabled', 'get').mockReturnValue(false);
  const clicked = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  expect(openFile(new Blob(['%PDF']), 'Plan.pdf', 'application/pdf')).toBe('saved');
  expect((clicked.mock.contexts[0] as HTMLAnchorElement).download).toBe('Plan.pdf');
});
