import { ATTACHMENT_PREVIEW } from '../../../vocabulary/chat/previews';
import { coverSpoilers } from '../../../vocabulary/chat/spoilers';
import { surrogateSafeEnd } from '../../../vocabulary/text';

const SNIPPET_MAX = 120;

/** A message in one short line, for quotes, banners and spoken labels. */
export function snippetOf(body: string | undefined): string {
  const line = coverSpoilers(body ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  if (!line) return ATTACHMENT_PREVIEW;
  return line.length > SNIPPET_MAX ? `${line.slice(0, surrogateSafeEnd(line, SNIPPET_MAX))}…` : line;
}
