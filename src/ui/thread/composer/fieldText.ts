// How typing and the composer's actions change the text of the field and its caret.

export interface TextSpan {
  readonly start: number;
  /** Exclusive. */
  readonly end: number;
}

export interface CaretText {
  readonly text: string;
  readonly caret: number;
}

/**
 * Where the caret is after the text of the field has changed. The field reports its selection only a moment later, and
 * the bars must not go by the old one until then.
 */
export function caretAfter(
  before: { readonly text: string; readonly selection: TextSpan },
  text: string,
): number {
  const rest = before.text.slice(before.selection.end);
  return text.endsWith(rest) ? text.length - rest.length : text.length;
}

export function insertAtCaret(text: string, selection: TextSpan, insert: string): CaretText {
  const within = (place: number) => Math.min(Math.max(place, 0), text.length);
  const from = within(Math.min(selection.start, selection.end));
  const to = within(Math.max(selection.start, selection.end));
  return { text: text.slice(0, from) + insert + text.slice(to), caret: from + insert.length };
}

const SENT_ECHO_MS = 600;

/** A text that the composer took out of its field. */
export interface SentEcho {
  readonly text: string;
  /** What the field shows in place of that text: nothing after a send, the earlier draft after an edit. */
  readonly base: string;
  readonly at: number;
}

/**
 * Until the keyboard learns that the field was emptied, it may report what is typed together with the sent text, or with
 * its last word, which Android's keyboards hold for corrections. This leaves only what is new. `before` is the text that
 * the field held until then: more than one new character is a word that was inserted at once, and stays whole.
 */
export function stripSentEcho(
  echo: SentEcho | null,
  before: string,
  text: string,
  now: number,
): { readonly text: string; readonly echo: SentEcho | null } {
  if (!echo?.text || now - echo.at > SENT_ECHO_MS) return { text, echo: null };
  const most = before.length - echo.base.length + 1;
  const held = [echo.text, before + echo.text.trim().split(/\s/).at(-1)].find((part) => {
    const typed = text.length - part.length;
    return text.startsWith(part) && typed > 0 && typed <= most;
  });
  return held ? { text: echo.base + text.slice(held.length), echo } : { text, echo: null };
}
