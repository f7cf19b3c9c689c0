import { Fragment, memo, type ReactNode, useState } from 'react';
import { Platform, StyleSheet, View } from 'react-native';
import { links } from '../../../platform/links';
import type { Mention } from '../../../vocabulary/chat/messages';
import { botDisplayLabel } from '../../../vocabulary/people/names';
import { byParagraph, inOwnDirection } from '../../browserProps';
import { createStyles } from '../../createStyles';
import { type ServerOnScreen, useServer } from '../../serverContext';
import { WrittenText } from '../../Text';
import { type MarkdownPalette, MONOSPACE, markdown, space, typeScale } from '../../theme';
import { BOT_SPOKEN } from '../row/BotChip';
import { CodeBlock } from './CodeBlock';
import { linkWarning } from './copyText';
import { urlTransform } from './linkSafety';
import { type BodyBlock, type BodyInline, heldMessageBody } from './messageBody';

const coloursOf = (palette: MarkdownPalette) =>
  createStyles({
    text: { color: palette.text },
    quoteText: { color: palette.quoteText },
    quoteBar: { borderColor: palette.rule },
    rule: { backgroundColor: palette.rule },
    code: { backgroundColor: palette.codeBg, color: palette.codeFg },
    link: { color: palette.link },
    warning: { color: palette.warn },
    mention: { backgroundColor: palette.mentionBg, color: palette.mentionText },
    mentionOfMe: { backgroundColor: palette.mentionMeBg, color: palette.mentionMeText },
    spoiler: { backgroundColor: palette.spoilerBg },
    revealed: { backgroundColor: palette.spoilerRevealedBg, color: palette.text },
  });

const sides = { mine: coloursOf(markdown.mine), theirs: coloursOf(markdown.theirs) };

interface Ink extends Pick<ServerOnScreen, 'openInvite'> {
  readonly mine: boolean;
  readonly colours: ReturnType<typeof coloursOf>;
  readonly quoted: boolean;
  /** Inside a covered spoiler, where the content takes up its room but must not be seen. */
  readonly covered: boolean;
  readonly unclipped: boolean;
}

// `role="button"` alone would make an HTML button, whose text can't run on over several lines.
const IN_LINE_BUTTON: object = { role: Platform.OS === 'web' ? 'button none' : 'button', tabIndex: 0 };

const pressedBy = (keys: readonly string[], press: () => void): object => ({
  onPress: press,
  onKeyDown: (event: { key: string; preventDefault(): void }) => {
    if (!keys.includes(event.key)) return;
    event.preventDefault();
    press();
  },
});

function openLink(href: string, { openInvite }: Ink): void {
  const address = urlTransform(href);
  if (address === '' || openInvite(address)) return;
  links.openUrl(address).catch(() => {});
}

function Spoiler({ kids, ink }: { kids: readonly BodyInline[]; ink: Ink }) {
  const [revealed, setRevealed] = useState(false);
  if (revealed) {
    return (
      <WrittenText selectable aria-expanded style={ink.colours.revealed}>
        {drawInlines(kids, ink)}
      </WrittenText>
    );
  }
  return (
    <WrittenText
      {...IN_LINE_BUTTON}
      {...pressedBy(['Enter', ' '], () => setRevealed(true))}
      aria-label="Spoiler, tap to reveal"
      aria-expanded={false}
      selectable={false}
      style={ink.colours.spoiler}
    >
      {/* Transparent also hides emoji, which have colours of their own. */}
      <WrittenText aria-hidden style={styles.covered}>
        {drawInlines(kids, { ...ink, covered: true })}
      </WrittenText>
    </WrittenText>
  );
}

const drawInlines = (kids: readonly BodyInline[], ink: Ink): ReactNode[] =>
  kids.map((kid, i) => drawInline(kid, i, ink));

function drawInline(inline: BodyInline, key: number, ink: Ink): ReactNode {
  const { colours, covered } = ink;
  switch (inline.k) {
    case 'text':
      return inline.text;
    case 'br':
      return '\n';
    case 'code':
      return (
        <WrittenText key={key} style={[styles.code, !covered && colours.code]}>
          {inline.text}
        </WrittenText>
      );
    case 'mention': {
      const { bot, me } = inline;
      const name = `@${inline.name}`;
      return (
        <WrittenText
          key={key}
          {...inOwnDirection}
          aria-label={bot ? `${name}, ${BOT_SPOKEN}` : undefined}
          style={[styles.mention, !covered && (me ? colours.mentionOfMe : colours.mention)]}
        >
          {bot ? botDisplayLabel(name) : name}
        </WrittenText>
      );
    }
    case 'link': {
      const { href, warnHost } = inline;
      const kids = drawInlines(inline.kids, ink);
      const warning = warnHost !== undefined && linkWarning(warnHost);
      if (covered) return [kids, warning];
      return (
        <WrittenText key={key} {...inOwnDirection}>
          <WrittenText
            role="link"
            {...inOwnDirection}
            {...pressedBy(['Enter'], () => openLink(href, ink))}
            style={[styles.link, colours.link]}
          >
            {kids}
          </WrittenText>
          {warning && (
            <WrittenText {...inOwnDirection} style={[styles.warning, colours.warning]}>
              {warning}
            </WrittenText>
          )}
        </WrittenText>
      );
    }
    case 'spoiler':
      if (covered) return drawInlines(inline.kids, ink);
      return <Spoiler key={key} kids={inline.kids} ink={ink} />;
    default:
      return (
        <WrittenText key={key} style={styles[inline.k]}>
          {drawInlines(inline.kids, ink)}
        </WrittenText>
      );
  }
}

function drawBlock(block: BodyBlock, key: number, ink: Ink): ReactNode {
  const { colours, quoted } = ink;
  const colour = quoted ? colours.quoteText : colours.text;
  switch (block.k) {
    case 'p':
      return (
        <WrittenText key={key} style={[styles.body, colour]}>
          <WrittenText style={byParagraph}>{drawInlines(block.kids, ink)}</WrittenText>
        </WrittenText>
      );
    case 'h':
      return (
        <WrittenText
          key={key}
          role="heading"
          {...{ 'aria-level': block.level }}
          style={[styles.body, styles[`h${block.level}`], colour]}
        >
          {drawInlines(block.kids, ink)}
        </WrittenText>
      );
    case 'pre':
      return (
        <CodeBlock key={key} text={block.text} lang={block.lang} mine={ink.mine} unclipped={ink.unclipped} />
      );
    case 'quote':
      return (
        <View key={key} style={[styles.quote, colours.quoteBar]}>
          {drawBlocks(block.kids, { ...ink, quoted: true })}
        </View>
      );
    case 'list': {
      const { numbers } = block;
      const digits = String(Math.max(1, ...(numbers ?? []))).length;
      return (
        <View key={key} role="list" style={styles.list}>
          {block.items.map((item, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: an item is known by its place alone
            <View key={i} role="listitem" style={styles.item}>
              <WrittenText
                style={[styles.body, styles.marker, digits > 1 && { minWidth: 12 + 9 * digits }, colour]}
              >
                {numbers ? `${numbers[i]}.` : block.plus ? '+' : '•'}
              </WrittenText>
              <View style={styles.itemBlocks}>{drawBlocks(item, ink)}</View>
            </View>
          ))}
        </View>
      );
    }
    case 'hr':
      return <View key={key} role="separator" style={[styles.rule, colours.rule]} />;
  }
}

const drawBlocks = (blocks: readonly BodyBlock[], ink: Ink): ReactNode[] =>
  blocks.map((block, i) => drawBlock(block, i, ink));

interface MessageMarkdownProps {
  body: string;
  mentions?: readonly Mention[] | undefined;
  selfId?: string | undefined;
  /** Draws on the bubble of the person's own messages. */
  mine?: boolean;
  /** For the reader of long messages, where code never folds. */
  unclipped?: boolean;
}

export const MessageMarkdown = memo(function MessageMarkdown({
  body,
  mentions,
  selfId,
  mine = false,
  unclipped = false,
}: MessageMarkdownProps) {
  const parsed = heldMessageBody(body, { mentions, selfId });
  const colours = mine ? sides.mine : sides.theirs;
  const { openInvite } = useServer();
  if (parsed.kind === 'plain') {
    return (
      <WrittenText style={[styles.body, colours.text]}>
        <WrittenText style={byParagraph}>{parsed.text}</WrittenText>
      </WrittenText>
    );
  }
  const ink: Ink = { mine, colours, quoted: false, covered: false, unclipped, openInvite };
  const [only, ...others] = parsed.blocks;
  const isParagraph = only?.k === 'p' && others.length === 0;
  return (
    // The key covers the spoilers of an edited message again: a revealed one would show what the new text hides.
    <Fragment key={body}>
      {isParagraph ? (
        drawBlock(only, 0, ink)
      ) : (
        <View style={styles.blocks}>{drawBlocks(parsed.blocks, ink)}</View>
      )}
    </Fragment>
  );
});

const styles = createStyles({
  blocks: { gap: space.sm },
  body: { fontSize: typeScale.title, lineHeight: 20 },
  h1: { fontSize: 17, lineHeight: 22, fontWeight: '700' },
  h2: { fontSize: typeScale.titleLg, lineHeight: 21, fontWeight: '700' },
  h3: { fontWeight: '700' },
  strong: { fontWeight: '700' },
  em: { fontStyle: 'italic' },
  u: { textDecorationLine: 'underline' },
  strike: { textDecorationLine: 'line-through' },
  code: { fontFamily: MONOSPACE, fontSize: typeScale.body },
  mention: { fontWeight: '600' },
  link: { textDecorationLine: 'underline' },
  warning: { fontSize: typeScale.meta },
  covered: { color: 'transparent' },
  quote: { borderLeftWidth: 3, paddingLeft: space.sm, gap: space.sm },
  list: { gap: space.xs },
  item: { flexDirection: 'row' },
  marker: { minWidth: 20, paddingEnd: space.xs, flexShrink: 0 },
  itemBlocks: { flexShrink: 1, minWidth: 0, gap: space.sm },
  rule: { height: StyleSheet.hairlineWidth },
});
