/** Stands where a text without markup would give away what a spoiler hides. */
export const SPOILER_COPY = '[spoiler]';
const MARK = '||';

/**
 * Hides from the first spoiler mark to the last, with what stands between two spoilers: a mark inside code or
 * of another paragraph would pair up wrongly and uncover one. A cut may have taken the closing mark.
 */
export function coverSpoilers(text: string): string {
  const pieces = text.split(MARK);
  const [start = '', end = ''] = [pieces[0], pieces.at(-1)];
  const marks = pieces.length - 1;
  if (marks === 0 || (marks === 1 && !/^\S/.test(end))) return text;
  return marks % 2 === 0 ? start + SPOILER_COPY + end : start + SPOILER_COPY;
}
