import type { Attachment } from '../../vocabulary/files/media';
import { newId } from '../../vocabulary/ids';
import type { PreparedMedia } from '../types';

/**
 * The attachment of a message as an item to send again. `name` comes separately, because a Direct-only attachment has
 * none.
 */
export function preparedFrom(attachment: Attachment, file: Blob, name: string): PreparedMedia {
  const { kind, mime, bytes, sha256, w = 0, h = 0, durationMs, blurhash = '' } = attachment;
  const base = { id: newId(), name, mime, bytes, sha256, file };
  if (kind === 'image') return { ...base, w, h, blurhash };
  return { ...base, kind: 'file', ...(kind === 'video' && { video: { w, h, durationMs, blurhash } }) };
}
