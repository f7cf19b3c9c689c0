import { MAX_TEXT_LEN } from '../limits';

/** Replaces a spoiler where a text is shown without markup. */
export const SPOILER_COPY = '[spoiler]';
const MARK = '||';

/**
 * Hides everything from the first spoiler mark to the last, even the text between two spoilers: a mark inside code or
 * in another paragraph would pair up wrongly and uncover one. The closing mark may have been cut off.
 * `leastCut`: shorter texts are whole, so that "a || b" hides nothing. The server cuts long messages, beside an emoji one
 * character earlier.
 */
export function coverSpoilers(text: string, leastCut = MAX_TEXT_LEN - 1): string {
  const pieces = text.split(MARK);
  const [start = '', end = ''] = [pieces[0], pieces.at(-1)];
  const marks = pieces.length - 1;
  if (marks === 0 || (marks === 1 && !/^\S/.test(end) && text.length < leastCut)) return text;
  return marks % 2 === 0 ? start + SPOILER_COPY + end : start + SPOILER_COPY;
}
