// The app sets names and dates in Hebrew or Arabic apart within its lines, by marks that nobody sees. Whoever copies a
// name from there wants to find somebody by it, and no search, server or other program knows the marks.

/** Those that `withinLine` adds. What people write may hold others, which belong to it. */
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

/** Fields of one line are for names, codes, addresses and searches; in longer texts the marks may be meant. */
function onPaste(event: ClipboardEvent): void {
  const { target, clipboardData, defaultPrevented } = event;
  if (defaultPrevented || !(target instanceof HTMLInputElement) || target.type === 'password') return;
  const text = clipboardData?.getData('text/plain') ?? '';
  const clean = text.replace(ANY, '');
  if (clean === text) return;
  event.preventDefault();
  // The only way that the field can undo.
  document.execCommand('insertText', false, clean);
}

/** Neither leaves the app with what is copied nor gets into its fields with what is pasted. */
export function keepMarksOut(): void {
  document.addEventListener('copy', onCopy);
  document.addEventListener('paste', onPaste);
}
