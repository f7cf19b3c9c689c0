import { expect, test } from 'vitest';
import { canHighlight, highlightCode, RunEmitter, takeLines } from './codeHighlight';

test('code comes back whole, in coloured runs', () => {
  const code = 'const a = 1; // why\n<b>x</b>';
  const runs = highlightCode(code, 'js') ?? [];
  expect(runs.map(({ text }) => text).join('')).toBe(code);
  expect(runs).toContainEqual({ text: 'const', token: 'keyword' });
  expect(runs).toContainEqual({ text: '// why', token: 'comment', italic: true });
});

test('only known languages are coloured', () => {
  expect(['bash', 'sh', 'zsh', 'py', 'gyp', 'ipython', 'html'].every(canHighlight)).toBe(true);
  expect([highlightCode('a', 'go'), highlightCode('', 'js'), highlightCode('a', undefined)]).toEqual([
    null,
    null,
    null,
  ]);
  // For a single endless word, the highlighter's time grows with the square of the length.
  expect(highlightCode('a'.repeat(50_000), 'ts')).toBeNull();
});

test('a scope passes its style on to the scopes inside it', () => {
  const outer = new RunEmitter();
  outer.startScope('comment.line');
  outer.openNode('strong');
  outer.addText('a');
  outer.addText('b');
  outer.closeNode();
  outer.startScope('title.function');
  outer.addText('c');
  outer.endScope();
  const inner = new RunEmitter();
  inner.addText('d');
  inner.startScope('keyword');
  inner.addText('e');
  outer.__addSublanguage(inner);
  outer.endScope();
  outer.endScope();
  outer.addText('f');
  expect(outer.runs).toEqual([
    { text: 'ab', token: 'comment', italic: true, bold: true },
    { text: 'c', token: 'title', italic: true },
    { text: 'd', token: 'comment', italic: true },
    { text: 'e', token: 'keyword', italic: true },
    { text: 'f' },
  ]);
});

test('the first lines end before a line break', () => {
  const runs = [{ text: 'a\n' }, { text: 'b', bold: true as const }, { text: '\nc\nd' }];
  const lines = (n: number) =>
    takeLines(runs, n)
      .map(({ text }) => text)
      .join('');
  expect([1, 2, 3, 9].map(lines)).toEqual(['a', 'a\nb', 'a\nb\nc', 'a\nb\nc\nd']);
});
