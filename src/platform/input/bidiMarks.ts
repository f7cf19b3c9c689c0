// Invisible direction marks set names and dates in Hebrew or Arabic apart within the app's lines. They must not be
// copied with a name: no search, server or other program knows them.

/** The marks that `withinLine` adds. What people write may hold others, which belong to it. */
const ADDED = /\u200e?\u2068|\u2069/g;
const ANY = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

export const withoutAddedMarks = (text: string): string => text.replace(ADDED, '');

function onCopy(event: ClipboardEvent): void {
  // A field has a selection of its own.
  if (event.defaultPrevented || event.target instanceof HTMLTextAreaElement) return;
  if (event.target instanceof HTMLInputElement) return;
  const text = String(getSelection());
  const clean = withoutAddedMarks(text);
  if (clean === text) return;
  event.clipboardData?.setData('text/plain', clean);
  event.preventDefault();
}

/**
 * Removes all marks from what is pasted into fields of one line: names, codes, addresses and searches. In longer texts
 * the marks may be meant.
 */
function onPaste(event: ClipboardEvent): void {
  const { target, clipboardData, defaultPrevented } = event;
  if (defaultPrevented || !(target instanceof HTMLInputElement) || target.type === 'password') return;
  const text = clipboardData?.getData('text/plain') ?? '';
  const clean = text.replace(ANY, '');
  if (clean === text) return;
  event.preventDefault();
  // Only text that is inserted like this can be undone in the field.
  document.execCommand('insertText', false, clean);
}

/** Removes the marks from what is copied out of the app, and from what is pasted into its fields. */
export function keepMarksOut(): void {
  document.addEventListener('copy', onCopy);
  document.addEventListener('paste', onPaste);
}
