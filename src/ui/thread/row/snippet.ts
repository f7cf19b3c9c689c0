import { ATTACHMENT_PREVIEW } from '../../../vocabulary/chat/previews';
import { surrogateSafeEnd } from '../../../vocabulary/text';
import { SPOILER_COPY } from '../body/copyText';

const SNIPPET_MAX = 120;
const MARK = '||';

/**
 * Hides from the first spoiler mark to the last, with what stands between two spoilers: a mark inside code or
 * of another paragraph would pair up wrongly and uncover one. A cut may have taken the closing mark.
 */
function coverSpoilers(text: string): string {
  const pieces = text.split(MARK);
  const [start = '', end = ''] = [pieces[0], pieces.at(-1)];
  const marks = pieces.length - 1;
  if (marks === 0 || (marks === 1 && !/^\S/.test(end))) return text;
  return marks % 2 === 0 ? start + SPOILER_COPY + end : start + SPOILER_COPY;
}

/** A message in one short line, for quotes, banners and spoken labels. */
export function snippetOf(body: string | undefined): string {
  const line = coverSpoilers(body ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  if (!line) return ATTACHMENT_PREVIEW;
  return line.length > SNIPPET_MAX ? `${line.slice(0, surrogateSafeEnd(line, SNIPPET_MAX))}…` : line;
}
