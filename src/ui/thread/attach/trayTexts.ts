// Texts of the tray above the composer.
import type { PickPlaceholder } from '../../../media/send/picks';
import { formatBytes } from '../../../vocabulary/bytes';
import type { UploadRefusal } from '../../../vocabulary/files/media';
import { formatVideoDuration, mediaUploadRefusedText } from '../../../vocabulary/files/mediaTexts';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../../../vocabulary/limits';

const UPLOAD_ERRORS: ReadonlyMap<string, string> = new Map([
  ['offline', "Can't reach Rozerivu right now. Your attachments are still here — try again in a moment."],
  ['refused', "The server wouldn't take these attachments. They're still here if you want to try again."],
  ['upload-failed', "The upload didn't finish. Your attachments are still here — tap send to retry."],
  [
    'no-room',
    'No room left on this device. Your attachments are still here — free some space, then tap send to retry.',
  ],
]);

export function uploadErrorText(error: string | null, refusal: UploadRefusal | null): string | null {
  if (error === 'refused' && refusal) return mediaUploadRefusedText(refusal, formatBytes);
  return error && (UPLOAD_ERRORS.get(error) ?? UPLOAD_ERRORS.get('upload-failed')!);
}

export const droppedText = (count: number): string =>
  `${count === 1 ? '1 item' : `${count} items`} couldn't be attached — unreadable, unsupported, or too large.`;

/** The status of all attachments in preparation. */
export function preparingText(placeholders: readonly PickPlaceholder[]): string {
  if (placeholders.length === 0) return 'Preparing…';
  const [first, ...more] = placeholders.filter(({ tooBig }) => !tooBig);
  if (!first) {
    const what =
      placeholders.length === 1 ? `${placeholders[0]!.name} is` : `${placeholders.length} items are`;
    return `${what} too large to send from a phone`;
  }
  if (more.length > 0) return `Preparing ${more.length + 1} items`;
  return first.shrinking ? `Making ${first.name} smaller. This can take a minute` : `Preparing ${first.name}`;
}

/** The line under the name of one item. */
export function placeholderLine({ tooBig, shrinking, bytes, durationMs }: PickPlaceholder): string {
  if (tooBig) return `Too large · over ${formatBytes(MOBILE_FILE_SEND_MAX_BYTES)}`;
  if (shrinking) return 'Making it smaller — 720p…';
  const facts = [bytes && formatBytes(bytes), formatVideoDuration(durationMs)].filter(Boolean);
  return facts.join(' · ') || 'Preparing…';
}
