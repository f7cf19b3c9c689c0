import { fromMarkdown } from 'mdast-util-from-markdown';
import { bodyCopyText } from '../src/ui/thread/body/copyText';
import { longChunks } from '../src/ui/thread/body/longMessage';
import { MAX_LONG_TEXT_LEN } from '../src/vocabulary/limits';
import { type Figure, quickest } from './measure';

const filled = (start: string, piece: string) =>
  (start + piece.repeat(MAX_LONG_TEXT_LEN / piece.length)).slice(0, MAX_LONG_TEXT_LEN);

/** Texts that are slow to parse, each in its own way. All begin with a spoiler that is never closed. */
const HOSTILE = ['1. a\n', 'words and a@b.cd ', 'words and *a', 'www.a.bc ', 'some x\n=\n', 'a|b\n-|-\n'].map(
  (piece) => filled('||', piece),
);

function hostileMessages(): Figure {
  const plain = filled('', 'Nothing but words in a row. ');
  const times = HOSTILE.map((text) => {
    const { whole, bare } = quickest(5, {
      whole: () => () => void [longChunks(text), bodyCopyText(text, { mentions: [] })],
      bare: () => () => void fromMarkdown(plain),
    });
    return { whole, bare, ratio: whole / bare };
  });
  const { whole, bare, ratio } = times.reduce((a, b) => (a.ratio > b.ratio ? a : b));
  return {
    name: 'A long message made to be slow, opened and copied, against the bare parser on plain words',
    ratio,
    limit: 60,
    measured: `${whole.toFixed(0)} ms against ${bare.toFixed(0)} ms`,
  };
}

export const markup = (): Figure[] => [hostileMessages()];
