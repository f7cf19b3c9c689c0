import { clipboard } from '../input/clipboard';

// Only these types are opened: a web page or an SVG drawing would run with the app's own rights, beside its keys.
const SAFE_TO_SHOW = /^(image\/(png|jpeg|gif|webp|avif|bmp)|(video|audio)\/[\w.-]+|application\/pdf)$/;

// A download reads the address a while after the click.
const SAVING_TAKES_MS = 60_000;

function click(file: Blob, prepare: (anchor: HTMLAnchorElement) => void): string {
  const anchor = document.createElement('a');
  anchor.href = URL.createObjectURL(file);
  prepare(anchor);
  anchor.click();
  return anchor.href;
}

/** Puts a file where the person keeps downloads. */
export function saveFile(file: Blob, name: string): void {
  // Without a type of its own, the name alone decides what it is.
  const address = click(new Blob([file], { type: 'application/octet-stream' }), (anchor) => {
    anchor.download = name;
  });
  setTimeout(() => URL.revokeObjectURL(address), SAVING_TAKES_MS);
}

export type OpenOutcome = 'opened' | 'saved';

/** Shows a file outside the app, or saves it if that is unsafe or the browser can't; the type is the sender's claim. */
export function openFile(file: Blob, name: string, mime: string): OpenOutcome {
  const type = mime.trim().toLowerCase();
  // What the browser can't show it would download under a name of its own, without an extension.
  const isShown =
    type === 'application/pdf'
      ? navigator.pdfViewerEnabled
      : type.startsWith('image/') || document.createElement('video').canPlayType(type) !== '';
  if (!SAFE_TO_SHOW.test(type) || !isShown) {
    saveFile(file, name);
    return 'saved';
  }
  // The address is never revoked: a video is read while it plays.
  click(new Blob([file], { type }), (anchor) => {
    anchor.target = '_blank';
    anchor.rel = 'noopener';
  });
  return 'opened';
}

/** Hands a text to the system's share sheet, or to the clipboard where there is none; rejects when the person closes it. */
export async function shareText(text: string): Promise<'shared' | 'copied'> {
  if (!navigator.share) {
    await clipboard.setText(text);
    return 'copied';
  }
  await navigator.share({ text });
  return 'shared';
}
