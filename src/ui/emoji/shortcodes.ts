// Finds the emoji name that is being typed after a colon. No screen uses this yet.
type EmojiQuery = { readonly query: string; readonly start: number };

/** The shortcode being typed before the caret (":smi"), with the place of its colon. */
export function detectEmojiQuery(text: string, caret: number): EmojiQuery | null {
  // Looks at the word before the caret only, so that a keystroke costs the same in a long text.
  let start = caret - 1;
  while (start >= 0 && /[a-z0-9_+-]/i.test(text.charAt(start))) start--;
  if (text.charAt(start) !== ':' || caret - start < 3) return null;
  if (start > 0 && !/\s/.test(text.charAt(start - 1))) return null;
  return { query: text.slice(start + 1, caret).toLowerCase(), start };
}
