export interface Clipboard {
  /** Rejects when nothing was copied. `sensitive` keeps the text out of previews where the system can. */
  setText(text: string, options?: { sensitive?: boolean }): Promise<void>;
  /** Rejects when the person does not allow it. */
  getText(): Promise<string>;
}

/** The old way, the only one on plain http. */
function copySelection(text: string) {
  const field = document.createElement('textarea');
  field.value = text;
  field.readOnly = true;
  field.style.cssText = 'position:fixed;top:0;opacity:0';
  const before = document.activeElement;
  document.body.append(field);
  field.select();
  const copied = document.execCommand('copy');
  field.remove();
  if (before instanceof HTMLElement) before.focus();
  if (!copied) throw new Error('The text could not be copied');
}

export const clipboard: Clipboard = {
  // Browsers have no way to mark a text as sensitive.
  async setText(text) {
    if (navigator.clipboard) await navigator.clipboard.writeText(text);
    else copySelection(text);
  },
  async getText() {
    if (!navigator.clipboard) throw new Error('The clipboard can’t be read here');
    return navigator.clipboard.readText();
  },
};
