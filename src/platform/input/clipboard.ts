import { withoutAddedMarks } from './bidiMarks';

export interface Clipboard {
  /** Rejects when nothing was copied. `sensitive` keeps the text out of previews where the system can. */
  setText(text: string, options?: { sensitive?: boolean }): Promise<void>;
  /** Rejects when the person does not allow it, and while another window is in front. */
  getText(): Promise<string>;
  /** Whether `getText` will work later too, without a press. With `asks`, the person may be asked to allow it. */
  canReadLater(options: { readonly asks: boolean }): Promise<boolean>;
  /** The listener runs when the app's window comes to the front, where the clipboard can be reached. */
  onReturn(listener: () => void): () => void;
}

/**
 * Copies by the old `copy` command, the only way on plain http. The text is put into the browser's copy event, since
 * selecting it in a field would need the focus, which an open sheet does not let go.
 */
function copyByCommand(text: string) {
  const hand = (event: ClipboardEvent) => {
    event.clipboardData?.setData('text/plain', text);
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('copy', hand, true);
  const copied = document.execCommand('copy');
  window.removeEventListener('copy', hand, true);
  if (!copied) throw new Error('The text could not be copied');
}

export const clipboard: Clipboard = {
  // Browsers have no way to mark a text as sensitive.
  async setText(shown) {
    const text = withoutAddedMarks(shown);
    if (navigator.clipboard) await navigator.clipboard.writeText(text);
    else copyByCommand(text);
  },
  async getText() {
    if (!navigator.clipboard) throw new Error('The clipboard can’t be read here');
    return navigator.clipboard.readText();
  },
  async canReadLater({ asks }) {
    try {
      // Browsers that don't know this permission want a press each time.
      const { state } = await navigator.permissions.query({ name: 'clipboard-read' as PermissionName });
      if (state !== 'prompt') return state === 'granted';
      if (asks) await clipboard.getText();
      return asks;
    } catch {
      return false;
    }
  },
  onReturn(listener) {
    window.addEventListener('focus', listener);
    return () => window.removeEventListener('focus', listener);
  },
};
