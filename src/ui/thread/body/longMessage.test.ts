import { describe, expect, test } from 'vitest';
import { groupDigits, longChunks, longPreviewEnd, splitLongBody } from './longMessage';

const words = (length: number) => 'word '.repeat(length / 5 + 1).slice(0, length);
const texts = (text: string) => longChunks(text).map((chunk) => chunk.text);

test('digits stand in groups of three', () => {
  expect([0, 999, 1234.9, 50_000, 1_234_567].map(groupDigits)).toEqual([
    '0',
    '999',
    '1,234',
    '50,000',
    '1,234,567',
  ]);
});

describe('the preview', () => {
  test('is only cut from a text over 2000 characters', () => {
    expect(splitLongBody('a'.repeat(2000))).toEqual({ preview: 'a'.repeat(2000), longLen: null });
    expect(splitLongBody('a'.repeat(2001))).toEqual({ preview: 'a'.repeat(2000), longLen: 2001 });
  });

  test.each([
    ['at the blank that follows', `${'a'.repeat(2000)} b`, 2000],
    ['at the last blank of the 200 before', `${'a'.repeat(1900)} ${'b'.repeat(300)}`, 1900],
    ['within a word that is longer', `${'a'.repeat(1800)} ${'b'.repeat(300)}`, 2000],
    ['before a lone "||"', `${'a'.repeat(1000)}||${'b'.repeat(1500)}`, 1000],
    ['behind a closed spoiler', `||a|| ${'b'.repeat(2500)}`, 2000],
    ['behind a "||" of an earlier paragraph', `a || b\n\n${'c'.repeat(2500)}`, 2000],
    ['behind a "||" in code', `a:\n    b\n\n    c || d\n${'    e\n'.repeat(400)}`, 2000],
    ['before a spoiler when too much markup follows', `a ||b||\n\n${'- [ ] c d e f\n'.repeat(150)}`, 2],
    ['to nothing when a lone "||" begins it', `||${'b'.repeat(2500)}`, 0],
    ['before half an emoji', `${'a'.repeat(1999)}👋${'b'.repeat(100)}`, 1999],
  ])('ends %s', (_, text, end) => expect(longPreviewEnd(text)).toBe(end));

  test('ends before a mention that it would tear', () => {
    const text = `${'a'.repeat(1994)} @Ann Lee ${'b'.repeat(50)}`;
    expect(longPreviewEnd(text, [{ userId: 'u', name: 'Ann Lee' }])).toBe(1995);
  });
});

describe('the chunks', () => {
  test('gather short paragraphs and keep the blank lines between them', () => {
    const p = 'a'.repeat(400);
    expect(texts([p, p, p, p].join('\n\n'))).toEqual([[p, p, p].join('\n\n'), p]);
    expect(texts('a\r\n\r\n\r\n\r\nb')).toEqual(['a\n\n\n\nb']);
    expect(texts('')).toEqual(['']);
  });

  test('cut a long paragraph at blanks', () => {
    const text = words(4999);
    const chunks = longChunks(text);
    expect(chunks.map(({ tight }) => tight)).toEqual([false, true, true, true]);
    expect(chunks.every((chunk) => chunk.text.length <= 1500)).toBe(true);
    expect(chunks.map((chunk) => chunk.text).join(' ')).toBe(text);
  });

  test('repeat the fence around each slice of long code', () => {
    const lines = Array.from({ length: 400 }, (_, i) => `line ${i};`);
    const chunks = texts(['||before', '~~~js', ...lines, '~~~', 'after'].join('\n'));
    expect([chunks[0], chunks.at(-1)]).toEqual(['||before', 'after']);
    const slices = chunks.slice(1, -1);
    expect(slices.length).toBeGreaterThan(2);
    const inside = slices.map((slice) => /^~~~js\n(.*)\n~~~$/s.exec(slice)?.[1]);
    expect(inside.join('\n')).toBe(lines.join('\n'));
  });

  test('cut a line of code that is too long, but no character', () => {
    const line = '👋'.repeat(2000);
    const slices = texts(`\`\`\`\n${line}\n\`\`\``).map((slice) => slice.split('\n')[1]);
    expect(slices.length).toBe(3);
    expect(slices.every((slice) => /^👋+$/u.test(slice ?? ''))).toBe(true);
    expect(slices.join('')).toBe(line);
  });

  test('never open a spoiler', () => {
    const lines = Array.from({ length: 60 }, (_, i) => `line ${i} ${words(40)}`);
    lines[10] = '||hidden';
    lines[50] = 'until here||';
    const chunks = texts(lines.join('\n'));
    expect(chunks.filter((chunk) => chunk.includes('||'))).toHaveLength(1);
    expect(chunks.join('\n')).toBe(lines.join('\n'));
  });

  test('are made quickly, also after a lone "||"', () => {
    const started = performance.now();
    for (const line of [
      'x\n',
      '- x\n',
      '*||a* hello\n',
      `${'*||a* hello there '.repeat(90)}\n`,
      'some *words*\n',
    ]) {
      const text = `||${line.repeat(50_000 / line.length)}`;
      expect(texts(text).join('').replace(/\s/g, '')).toBe(text.replace(/\s/g, ''));
    }
    // Parsing all held lines again for each new one takes minutes.
    expect(performance.now() - started).toBeLessThan(10_000);
  });
});
