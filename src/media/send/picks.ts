// What the person has picked or taken with the camera, before it is ready to be sent.
import { safeFileName } from '../../vocabulary/files/mediaFiles';
import { newId } from '../../vocabulary/ids';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../../vocabulary/limits';

export interface Picked {
  readonly file: Blob;
  readonly name: string;
  /** The length of a video, when it is known already. */
  readonly durationMs?: number;
  /** The size of a photo or video that has just been taken. */
  readonly w?: number;
  readonly h?: number;
}

/** Shown in the composer's tray until the item is prepared. */
export interface PickPlaceholder {
  readonly id: string;
  readonly kind: 'image' | 'video' | 'file';
  /** The preview; for pictures only. */
  readonly file?: Blob;
  readonly name: string;
  readonly bytes?: number;
  readonly durationMs?: number;
  /** The file is larger than a phone may send. */
  readonly tooBig: boolean;
  /** The video is too large, and is being made smaller. */
  readonly shrinking?: boolean;
}

const TYPES_BY_ENDING: Readonly<Record<string, string>> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  mp4: 'video/mp4',
  webm: 'video/webm',
};

/** The type that the system gives, or else the one of the name's ending; "" when both are unknown. */
export function typeOfPick({ file, name }: Picked): string {
  const ending = /\.([a-z0-9]+)$/i.exec(name)?.[1]?.toLowerCase() ?? '';
  return file.type || (TYPES_BY_ENDING[ending] ?? '');
}

export const isVideoPick = (pick: Picked): boolean => typeOfPick(pick).startsWith('video/');

export const isTooBig = ({ file }: Picked): boolean => file.size > MOBILE_FILE_SEND_MAX_BYTES;

interface PlaceholderRules {
  /** Whether the picks are pictures and videos, not documents. */
  readonly media: boolean;
  readonly willShrink: (pick: Picked) => boolean;
}

export const placeholdersFor = (
  picks: readonly Picked[],
  { media, willShrink }: PlaceholderRules,
): PickPlaceholder[] =>
  picks.map((pick, index) => {
    const { file, name, durationMs } = pick;
    const kind = isVideoPick(pick) ? 'video' : media ? 'image' : 'file';
    // Documents are sent unchanged, and pictures are encoded again whatever their size.
    const shrinking = media && kind === 'video' && isTooBig(pick) && willShrink(pick);
    return {
      id: newId(),
      kind,
      name: name ? safeFileName(name) : `${kind === 'video' ? 'Video' : 'Picture'} ${index + 1}`,
      ...(kind === 'image' && { file }),
      ...(file.size > 0 && { bytes: file.size }),
      ...(durationMs && { durationMs }),
      tooBig: isTooBig(pick) && kind !== 'image' && !shrinking,
      ...(shrinking && { shrinking }),
    };
  });
