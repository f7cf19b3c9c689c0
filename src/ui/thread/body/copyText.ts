// Turns messages into plain text for the clipboard, without what their spoilers hide.

import type { Mention } from '../../../vocabulary/chat/messages';
import { coverSpoilers, SPOILER_COPY } from '../../../vocabulary/chat/spoilers';
import { dayKey } from '../../../vocabulary/dates/calendar';
import { fullDate, timeLabel } from '../../../vocabulary/dates/timeLabels';
import type { Attachment } from '../../../vocabulary/files/media';
import { isLongBody, longChunks } from './longMessage';
import { MarkupBudget } from './markupGuards';
import { type BodyBlock, type BodyInline, type ParsedMessageBody, parseMessageBody } from './messageBody';

/**
 * For a text with too much markup to be parsed at once: how much of it is parsed all the same, in units of
 * `MarkupBudget`.
 */
const COPY_BUDGET = 800;
const LONG_COPY_MARKER = '[…message continues — open it to copy all of it]';

/** Stands behind a link whose text names another host than it leads to. */
export const linkWarning = (host: string): string => ` (⚠ goes to ${host})`;

interface CopyText {
  readonly plain: string;
}

export interface CopyMessage {
  readonly authorName: string;
  readonly ts: number;
  readonly body: string;
  readonly mentions: readonly Mention[];
  readonly attachments?: readonly Attachment[] | undefined;
  readonly forwardedFrom?: string | undefined;
  readonly diceValue?: number | undefined;
  /** Copied in place of the message's content. */
  readonly hiddenAs?: string | undefined;
  /** The body is only the beginning of a text that could not be loaded. */
  readonly truncated?: boolean | undefined;
}

type CopyOptions = Pick<CopyMessage, 'mentions'>;

const inlinesPlain = (inlines: readonly BodyInline[]): string => inlines.map(inlinePlain).join('');

function inlinePlain(inline: BodyInline): string {
  switch (inline.k) {
    case 'text':
    case 'code':
      return inline.text;
    case 'br':
      return '\n';
    case 'spoiler':
      return SPOILER_COPY;
    case 'mention':
      return `@${inline.name}`;
    case 'link':
      return inlinesPlain(inline.kids) + (inline.warnHost === undefined ? '' : linkWarning(inline.warnHost));
    default:
      return inlinesPlain(inline.kids);
  }
}

const blocksPlain = (blocks: readonly BodyBlock[]): string =>
  blocks.reduce((above, block, i) => {
    const gap = i === 0 ? '' : block.close ? '\n' : '\n\n';
    return above + gap + (block.indent ?? '') + blockPlain(block);
  }, '');

function blockPlain(block: BodyBlock): string {
  switch (block.k) {
    case 'p':
    case 'h':
      return inlinesPlain(block.kids);
    case 'pre':
      return block.text.replace(/\n$/, '');
    case 'quote':
      return blocksPlain(block.kids).replace(/^/gm, '> ');
    case 'list':
      return block.items
        .map(
          (item, i) =>
            (block.numbers ? `${block.numbers[i]}. ` : block.plus ? '+ ' : '- ') + blocksPlain(item),
        )
        .join(`\n${block.indent ?? ''}`);
    case 'hr':
      return '---';
  }
}

const parsedPlain = (parsed: ParsedMessageBody): string =>
  parsed.kind === 'plain' ? parsed.text : blocksPlain(parsed.blocks);

export function bodyCopyText(body: string, { mentions }: CopyOptions): CopyText {
  const parsed = parseMessageBody(body, { mentions, toCopy: true });
  if (parsed.blocks || !isLongBody(body) || !body.includes('||')) return { plain: parsedPlain(parsed) };
  // The text has too much markup to be parsed at once. The reader shows it in pieces and hides their spoilers, so the
  // copy is made of the same pieces.
  const budget = new MarkupBudget(COPY_BUDGET);
  const plain = longChunks(body).reduce((before, { text, tight }, i) => {
    const gap = i === 0 ? '' : tight ? '\n' : '\n\n';
    const isRead = budget.spend(text);
    return (
      before +
      gap +
      (isRead
        ? parsedPlain(parseMessageBody(text, { mentions, toCopy: true }))
        : coverSpoilers(text, Number.POSITIVE_INFINITY))
    );
  }, '');
  return { plain };
}

export const truncatedCopyText = (body: string, options: CopyOptions): CopyText => ({
  plain: `${bodyCopyText(body, options).plain}\n${LONG_COPY_MARKER}`,
});

const ATTACHMENT_WORDS: ReadonlyMap<string, string> = new Map([
  ['video', 'Video'],
  ['file', 'File'],
  ['voice', 'Voice message'],
  ['videonote', 'Video message'],
]);

function contentLines(message: CopyMessage): string[] {
  const { body, diceValue, attachments = [] } = message;
  const lines: string[] = [];
  if (diceValue !== undefined) {
    lines.push(`${body.trim()} ${diceValue}`);
  } else {
    if (body.trim() !== '') lines.push(bodyCopyText(body, message).plain);
    if (message.truncated) lines.push(LONG_COPY_MARKER);
  }
  for (const { kind, name } of attachments) lines.push(`[${ATTACHMENT_WORDS.get(kind) ?? 'Image'}: ${name}]`);
  return lines;
}

/** Several messages, each under its author and time, in the order given. */
export function formatMessagesForCopy(messages: readonly CopyMessage[]): CopyText {
  const severalDays = new Set(messages.map(({ ts }) => dayKey(ts))).size > 1;
  const copied = messages.map((message) => {
    const { authorName, ts, forwardedFrom, hiddenAs } = message;
    const header = `${authorName} — ${severalDays ? `${fullDate(ts)} ` : ''}${timeLabel(ts)}`;
    if (hiddenAs !== undefined) return hiddenAs === '' ? header : `${header}\n${hiddenAs}`;
    const credit = forwardedFrom === undefined ? [] : [`Forwarded from ${forwardedFrom}`];
    return [header, ...credit, ...contentLines(message)].join('\n');
  });
  return { plain: copied.join('\n\n') };
}
