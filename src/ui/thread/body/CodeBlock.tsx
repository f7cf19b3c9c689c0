import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { HitArea } from '../../controls/HitArea';
import { createStyles } from '../../createStyles';
import { Text, WrittenText } from '../../Text';
import { type MarkdownPalette, MONOSPACE, markdown, radius, space, touch, typeScale } from '../../theme';
import type { HighlightRun, SyntaxToken } from './codeHighlight';

/** Code with more lines is folded, so that it doesn't push the conversation out of view. */
const CODE_FOLD_THRESHOLD = 15;
const CODE_FOLDED_LINES = 12;

const TOGGLE_HEIGHT = 32;

function coloursOf(palette: MarkdownPalette) {
  const tokens = Object.entries(palette.syntax).map(([token, color]) => [token, { color }]);
  return {
    ...createStyles({
      box: { backgroundColor: palette.codeBg, borderColor: palette.codeBorder },
      border: { borderColor: palette.codeBorder },
      label: { color: palette.codeLabel },
      code: { color: palette.codeFg },
    }),
    syntax: StyleSheet.create<Record<SyntaxToken, { color: string }>>(Object.fromEntries(tokens)),
  };
}

type Colours = ReturnType<typeof coloursOf>;

const sides = { mine: coloursOf(markdown.mine), theirs: coloursOf(markdown.theirs) };

type Highlighter = typeof import('./codeHighlight');

let loaded: Highlighter | null = null;

/** Null until the highlighter has loaded, which starts with the first block that has a language. */
function useHighlighter(wanted: boolean): Highlighter | null {
  const [highlighter, setHighlighter] = useState(loaded);
  useEffect(() => {
    if (!wanted || highlighter) return;
    let listening = true;
    import('./codeHighlight').then(
      (chunk) => {
        loaded = chunk;
        if (listening) setHighlighter(chunk);
      },
      () => {}, // If loading fails, code stays in one colour.
    );
    return () => {
      listening = false;
    };
  }, [wanted, highlighter]);
  return highlighter;
}

function codeRuns(runs: readonly HighlightRun[], { syntax }: Colours): ReactNode[] {
  return runs.map(({ text, token, italic, bold }, i) =>
    token || italic || bold ? (
      <WrittenText
        // biome-ignore lint/suspicious/noArrayIndexKey: a run is known by its place alone
        key={i}
        style={[token && syntax[token], italic && styles.italic, bold && styles.bold]}
      >
        {text}
      </WrittenText>
    ) : (
      text
    ),
  );
}

interface CodeBlockProps {
  text: string;
  lang?: string | undefined;
  /** The message is the person's own. */
  mine: boolean;
  /** Never folds. */
  unclipped: boolean;
}

export function CodeBlock({ text, lang, mine, unclipped }: CodeBlockProps) {
  const colours = mine ? sides.mine : sides.theirs;
  const [open, setOpen] = useState(false);
  const lines = useMemo(() => text.split('\n'), [text]);
  const folds = !unclipped && lines.length > CODE_FOLD_THRESHOLD;
  const folded = folds && !open;

  const highlighter = useHighlighter(lang !== undefined);
  const runs = useMemo(() => highlighter?.highlightCode(text, lang) ?? null, [highlighter, text, lang]);
  const code = useMemo(() => {
    if (runs && highlighter) {
      return codeRuns(folded ? highlighter.takeLines(runs, CODE_FOLDED_LINES) : runs, colours);
    }
    return folded ? lines.slice(0, CODE_FOLDED_LINES).join('\n') : text;
  }, [runs, highlighter, folded, lines, text, colours]);

  return (
    <View style={[styles.box, colours.box]}>
      {lang !== undefined && (
        <Text numberOfLines={1} style={[styles.label, colours.label]}>
          {lang}
        </Text>
      )}
      <ScrollView horizontal showsHorizontalScrollIndicator={false} contentContainerStyle={styles.strip}>
        <WrittenText style={[styles.code, colours.code]}>{code}</WrittenText>
      </ScrollView>
      {folds && (
        <Pressable
          role="button"
          aria-expanded={open}
          onPress={() => setOpen(!open)}
          style={[styles.toggle, colours.border]}
        >
          <HitArea y={(touch.min - TOGGLE_HEIGHT) / 2} />
          <Text style={[styles.toggleText, colours.label]}>
            {open ? 'Show less' : `Show ${lines.length - CODE_FOLDED_LINES} more lines`}
          </Text>
        </Pressable>
      )}
    </View>
  );
}

const styles = createStyles({
  box: { maxWidth: '100%', borderWidth: StyleSheet.hairlineWidth, borderRadius: radius.sm },
  label: { fontSize: typeScale.micro, paddingHorizontal: space.sm, paddingTop: space.xs },
  strip: { paddingHorizontal: space.sm, paddingVertical: space.xs + 2 },
  code: { fontFamily: MONOSPACE, fontSize: typeScale.body, lineHeight: 18 },
  italic: { fontStyle: 'italic' },
  bold: { fontWeight: '700' },
  toggle: {
    minHeight: TOGGLE_HEIGHT,
    justifyContent: 'center',
    paddingHorizontal: space.sm,
    borderTopWidth: StyleSheet.hairlineWidth,
  },
  toggleText: { fontSize: typeScale.meta },
});
