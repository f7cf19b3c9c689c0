import { Children, isValidElement, type ReactNode, type Ref } from 'react';
import { Text as PlatformText, type TextProps as PlatformTextProps } from 'react-native';
import { readsFromTheRight } from '../vocabulary/text';
import { inWordOrder, isNameFromTheRight } from '../vocabulary/wordOrder';
import { type EmojiRun, splitEmojiRuns } from './emoji/runs';
import './emoji/emojiFont';

export type TextProps = PlatformTextProps & { ref?: Ref<PlatformText> };

/** Sets only the font: size, colour and line height come from the surrounding text. */
const EMOJI_TEXT_STYLE = { fontFamily: 'NotoColorEmoji' } as const;

const inPieces = (runs: readonly EmojiRun[]): ReactNode =>
  runs.map((run, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a run is known by its place alone
    <PlatformText key={i} style={run.emoji && EMOJI_TEXT_STYLE}>
      {run.text}
    </PlatformText>
  ));

/**
 * Puts emoji in the colour font. Text beside elements gets an element of its own, and text alone becomes one string: when
 * the browser translates the page, it replaces bare text, which React could then neither change nor remove.
 */
function emojiChildren(children: ReactNode): ReactNode {
  const parts = Children.toArray(children);
  if (parts.some(isValidElement)) {
    return parts.map((part) => (isValidElement(part) ? part : inPieces(splitEmojiRuns(`${part}`))));
  }
  const text = parts.join('');
  const runs = splitEmojiRuns(text);
  return runs.some(({ emoji }) => emoji) ? inPieces(runs) : text;
}

/** Arabic and Hebrew names and snippets start at the left edge too, like the lines around them. */
const SNIPPET_STYLE = { textAlign: 'left' } as const;
const SNIPPET_LINES = 2;

/** For letters in a small box or a picture: at most so many times their own size, however large the phone's letters are. */
const lettersUpTo = (times: number): object => ({
  textSizeAdjust: `calc(100% * min(${times}, var(--letters)))`,
});

const drawn = ({ children, style, maxFontSizeMultiplier: most, ...rest }: TextProps) => {
  const isSnippet = rest.numberOfLines !== undefined && rest.numberOfLines <= SNIPPET_LINES;
  const written = isSnippet ? [SNIPPET_STYLE, style] : style;
  return (
    <PlatformText {...rest} style={most ? [written, lettersUpTo(most)] : written}>
      {emojiChildren(children)}
    </PlatformText>
  );
};

/** Keeps the height of a line that has nothing to say: one of ordinary spaces has none in the browser. */
export const EMPTY_LINE = '\u00a0';

/** Text written by people: each paragraph takes its direction from its first word. */
export const WrittenText = (props: TextProps) => drawn(props);

const hasNameFromTheRight = (child: ReactNode) => typeof child === 'string' && readsFromTheRight(child);
const partInOrder = (child: ReactNode) => (typeof child === 'string' ? inWordOrder(child) : child);

function lineInOrder(children: ReactNode): ReactNode {
  if (Array.isArray(children)) {
    return children.some(hasNameFromTheRight) ? children.map(partInOrder) : children;
  }
  return typeof children === 'string' && isNameFromTheRight(children) ? children : partInOrder(children);
}

/** Text that may be nested in a line keeps its own direction there, as names do. */
const PIECE: object = { dir: 'auto' };
const LINE: object = { dir: 'ltr' };

/** The app's own English text, which may contain names in right-to-left scripts. */
export const Text = ({ children, ...rest }: TextProps) =>
  drawn({ ...(Array.isArray(children) ? LINE : PIECE), ...rest, children: lineInOrder(children) });
