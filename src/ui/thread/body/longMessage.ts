// Cuts a long message for its thread, and splits it into the pieces that its reader draws.

import type { Mention } from '../../../vocabulary/chat/messages';
import { MAX_TEXT_LEN } from '../../../vocabulary/limits';
import { surrogateSafeEnd } from '../../../vocabulary/text';
import { closesFence, type Fence, isPlainText, MarkupBudget, openedFence } from './markupGuards';
import { findMentionSpans } from './mentionSpans';
import { type BodyBlock, type BodyInline, parseMessageBody } from './messageBody';

/** How many characters before a cut are searched for white space. */
const PREFER_BREAK_WITHIN = 200;
/** How often a cut is moved to the "||" before it. After that, it jumps to the first one. */
const SPOILER_CUT_TRIES = 16;
const CHUNK_TARGET = 1500;
/** In units of `MarkupBudget`: enough to parse the longest text once while looking for cuts. */
const CUT_BUDGET = 1500;
/** Minimum number of characters in a slice of a long code block. */
const FENCE_SLICE_MIN = 750;

const EDGE = '||';

export const isLongBody = (text: string): boolean => text.length > MAX_TEXT_LEN;

export const groupDigits = (n: number): string => String(Math.trunc(n)).replace(/\B(?=(\d{3})+$)/g, ',');

export const longShowMoreLabel = (n: number): string => `Show more · ${groupDigits(n)} characters`;
export const LONG_LOADING_LABEL = 'Loading the rest…';
export const LONG_FAILED_LABEL = "Couldn't load the rest — try again";

const showsEdge = (inline: BodyInline): boolean =>
  inline.k === 'text' ? inline.text.includes(EDGE) : 'kids' in inline && inline.kids.some(showsEdge);

function blockShowsEdge(block: BodyBlock): boolean {
  switch (block.k) {
    case 'p':
    case 'h':
      return block.kids.some(showsEdge);
    case 'quote':
      return block.kids.some(blockShowsEdge);
    case 'list':
      return block.items.some((item) => item.some(blockShowsEdge));
    default:
      return false;
  }
}

/**
 * Whether the end of the text, drawn on its own, shows a "||" as typed: a cut there would show what a spoiler hides.
 * Also true once the budget is used up, so that the text stays whole.
 */
function rendersLoneSpoilerOpener(text: string, budget: MarkupBudget): boolean {
  if (!text.includes(EDGE)) return false;
  if (!budget.spend(text)) return true;
  const { blocks } = parseMessageBody(text);
  if (!blocks) return true;
  const last = blocks.at(-1);
  return last !== undefined && blockShowsEdge(last);
}

/** The last white space shortly before the wanted cut, so that no word is torn. */
function wordSafeCut(text: string, cut: number): number {
  if (/\s/.test(text.charAt(cut))) return cut;
  for (let at = cut - 1; at > cut - PREFER_BREAK_WITHIN; at--) {
    if (/\s/.test(text.charAt(at))) return at;
  }
  return cut;
}

function spoilerSafeCut(text: string, wanted: number, budget: MarkupBudget): number {
  let cut = wanted;
  for (let tries = 1; cut > 0; tries++) {
    const before = text.slice(0, cut);
    if (!rendersLoneSpoilerOpener(before, budget)) break;
    cut = tries < SPOILER_CUT_TRIES ? before.lastIndexOf(EDGE) : before.indexOf(EDGE);
  }
  return cut;
}

export function longPreviewEnd(text: string, mentions: readonly Mention[] = []): number {
  if (!isLongBody(text)) return text.length;
  let end = wordSafeCut(text, MAX_TEXT_LEN);
  // The longest name decides how far a mention can reach over the cut.
  const reach = Math.max(0, ...mentions.map(({ name }) => name.length)) + 2;
  const torn = findMentionSpans(text.slice(0, end + reach), mentions).find(
    (span) => span.start < end && span.end > end,
  );
  if (torn) end = torn.start;
  return surrogateSafeEnd(text, spoilerSafeCut(text, end, new MarkupBudget(CUT_BUDGET)));
}

export function splitLongBody(
  text: string,
  mentions: readonly Mention[] = [],
): { readonly preview: string; readonly longLen: number | null } {
  if (!isLongBody(text)) return { preview: text, longLen: null };
  return { preview: text.slice(0, longPreviewEnd(text, mentions)).trimEnd(), longLen: text.length };
}

export interface LongChunk {
  readonly text: string;
  /** Continues the paragraph of the chunk before, and so is drawn close to it. */
  readonly tight: boolean;
}

/** Splits the text at blank lines, except for those inside fenced code. */
function paragraphsOf(text: string): string[] {
  const paragraphs: string[] = [];
  let lines: string[] = [];
  let fence: Fence | undefined;
  for (const line of text.split(/\r\n|\r|\n/)) {
    const inside = fence !== undefined;
    if (!fence) fence = openedFence(line);
    else if (closesFence(line, fence)) fence = undefined;
    if (!inside && lines.length > 0 && line.trim() === '') {
      paragraphs.push(lines.join('\n'));
      lines = [];
    } else {
      lines.push(line);
    }
  }
  if (lines.length > 0) paragraphs.push(lines.join('\n'));
  return paragraphs;
}

/** The whole text in pieces that the reader's list can draw one by one. */
export function longChunks(text: string): readonly LongChunk[] {
  const chunks: LongChunk[] = [];
  const budget = new MarkupBudget(CUT_BUDGET);
  let mayMerge = false;
  for (const paragraph of paragraphsOf(text)) {
    const last = chunks.at(-1);
    if (paragraph.length > CHUNK_TARGET) {
      chunks.push(...splitOversized(paragraph, budget).map((piece, i) => ({ text: piece, tight: i > 0 })));
      mayMerge = false;
    } else if (mayMerge && last && last.text.length + paragraph.length + 2 <= CHUNK_TARGET) {
      chunks[chunks.length - 1] = { ...last, text: `${last.text}\n\n${paragraph}` };
    } else {
      chunks.push({ text: paragraph, tight: false });
      mayMerge = true;
    }
  }
  return chunks.length > 0 ? chunks : [{ text: '', tight: false }];
}

/**
 * Collects the lines of the next piece, and keeps them together while a cut after them would show what a spoiler hides.
 */
class HeldLines {
  private lines: string[] = [];
  private length = 0;
  private refusals = 0;
  private testAgainAt = 0;
  private mayHaveClosed = true;

  constructor(
    private readonly pieces: string[],
    private readonly budget: MarkupBudget,
  ) {}

  add(text: string, room = text.length + 1): void {
    this.lines.push(text);
    this.length += room;
    // A line without markup neither closes the spoiler nor begins another block.
    this.mayHaveClosed ||= text.trim() === '' || !isPlainText(text, false);
  }

  get isEmpty(): boolean {
    return this.lines.length === 0;
  }

  /**
   * The first line is too long, but `cutLongLine` could not cut it because of a lone "||". More text doesn't change
   * that.
   */
  get isUncuttable(): boolean {
    return (this.lines[0]?.length ?? 0) > CHUNK_TARGET;
  }

  makeRoomFor(length: number): void {
    if (this.length > 0 && this.length + length + 1 > CHUNK_TARGET) this.emitUnlessInSpoiler();
  }

  emit(): void {
    if (!this.isEmpty) this.pieces.push(this.take());
  }

  /**
   * Each test parses all held lines. After a lone "||", thousands of lines would need thousands of ever longer tests,
   * so after some refusals the next test waits until the text has doubled.
   */
  emitUnlessInSpoiler(): void {
    if (this.isEmpty || !this.mayHaveClosed || this.length < this.testAgainAt) return;
    if (!rendersLoneSpoilerOpener(this.lines.join('\n'), this.budget)) {
      this.emit();
      return;
    }
    this.mayHaveClosed = false;
    this.refusals++;
    if (this.refusals >= SPOILER_CUT_TRIES) this.testAgainAt = 2 * this.length;
  }

  take(): string {
    const text = this.lines.join('\n');
    this.lines = [];
    this.length = 0;
    this.refusals = 0;
    this.testAgainAt = 0;
    this.mayHaveClosed = true;
    return text;
  }
}

function splitOversized(paragraph: string, budget: MarkupBudget): string[] {
  const pieces: string[] = [];
  const held = new HeldLines(pieces, budget);
  const lines = paragraph.split('\n');
  for (let i = 0; i < lines.length; i++) {
    const line = lines[i] ?? '';
    const fence = openedFence(line);
    if (fence) {
      let close = i + 1;
      while (close < lines.length && !closesFence(lines[close] ?? '', fence)) close++;
      const block = lines.slice(i, close + 1).join('\n');
      if (block.length <= CHUNK_TARGET) {
        held.makeRoomFor(block.length);
        held.add(block);
      } else {
        held.emit();
        pieces.push(...fenceSlices(fence, lines.slice(i + 1, close)));
      }
      i = close;
    } else if (line.length > CHUNK_TARGET) {
      held.emitUnlessInSpoiler();
      if (held.isUncuttable) {
        held.add(line);
      } else {
        const rest = cutLongLine(held.isEmpty ? line : `${held.take()}\n${line}`, pieces, budget);
        held.add(rest, rest.length);
      }
    } else {
      held.makeRoomFor(line.length);
      held.add(line);
    }
  }
  held.emit();
  return pieces;
}

/** Returns what is left after the last cut. */
function cutLongLine(text: string, pieces: string[], budget: MarkupBudget): string {
  let rest = text;
  while (rest.length > CHUNK_TARGET) {
    const end = surrogateSafeEnd(rest, spoilerSafeCut(rest, wordSafeCut(rest, CHUNK_TARGET), budget));
    if (end === 0) break;
    pieces.push(rest.slice(0, end).trimEnd());
    rest = rest.slice(end).trimStart();
  }
  return rest;
}

/** Every slice is a fenced block of its own, in the same language. */
function fenceSlices({ run, openingLine }: Fence, lines: readonly string[]): string[] {
  const budget = Math.max(FENCE_SLICE_MIN, CHUNK_TARGET - openingLine.length - run.length - 2);
  const slices: string[] = [];
  let slice: string[] = [];
  let length = 0;
  const close = () => {
    if (slice.length > 0) slices.push([openingLine, ...slice, run].join('\n'));
    slice = [];
    length = 0;
  };
  for (let line of lines) {
    while (line.length > budget) {
      close();
      const end = surrogateSafeEnd(line, budget);
      slice.push(line.slice(0, end));
      close();
      line = line.slice(end);
    }
    if (length > 0 && length + line.length + 1 > budget) close();
    slice.push(line);
    length += line.length + 1;
  }
  close();
  return slices;
}
