// What can be attached to a message, and what the send button does while something is.
import { formatBytes } from '../../../vocabulary/bytes';
import { MAX_MEDIA_ATTACHMENTS_PER_MSG } from '../../../vocabulary/files/media';
import {
  effectiveRetentionPick,
  mediaTierApplies,
  type RetentionPick,
  retentionPicks,
} from '../../../vocabulary/files/retention';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../../../vocabulary/limits';
import type { Conversation } from '../conversation';

/** Which attachments the messages of a conversation can have now. */
export interface MediaMeans {
  readonly attachable: boolean;
  readonly videos: boolean;
  readonly files: boolean;
  /** The sender can choose how long the server keeps the attachments. */
  readonly tiers: boolean;
  /** Attachments can be sent directly from phone to phone. */
  readonly direct: boolean;
}

const NO_MEANS: MediaMeans = { attachable: false, videos: false, files: false, tiers: false, direct: false };

export function mediaMeans({
  media,
  ref,
  writing,
}: Pick<Conversation, 'media' | 'ref' | 'writing'>): MediaMeans {
  if (!media || !ref) return NO_MEANS;
  const { canSend, videos, files, tiers, epochs, direct } = media.offers();
  return {
    attachable: canSend && writing.canAttach,
    videos,
    files,
    direct,
    tiers: tiers && mediaTierApplies(ref, epochs),
  };
}

export interface RetentionChoice {
  readonly value: RetentionPick;
  readonly options: readonly RetentionPick[];
}

/** How long the server keeps the attachments; null where the sender can't choose. */
export function retentionChoice(
  { tiers, direct }: MediaMeans,
  picked: RetentionPick | null,
  preferred: RetentionPick,
): RetentionChoice | null {
  const options = retentionPicks({ tiers, direct });
  const value = effectiveRetentionPick(picked ?? preferred, options);
  return value ? { value, options } : null;
}

export interface SendSituation {
  /** The text as it stands in the field. */
  readonly text: string;
  /** Number of attachments of the next message. */
  readonly attached: number;
  /** Attachments are being picked or prepared. */
  readonly picking: boolean;
  /** A message with media is being uploaded. Texts can be sent meanwhile, other media have to wait. */
  readonly uploading: boolean;
}

/** What a press on the send button would send. */
export function sendPlan({ text, attached, picking, uploading }: SendSituation): 'none' | 'text' | 'media' {
  if (picking) return 'none';
  if (attached > 0) return uploading ? 'none' : 'media';
  return text.trim() === '' ? 'none' : 'text';
}

/** `many`: the word for several such files. */
export function tooBigNotice(tooBig: readonly { readonly name: string }[], many: 'videos' | 'files'): string {
  const limit = formatBytes(MOBILE_FILE_SEND_MAX_BYTES);
  const what = tooBig.length === 1 ? `${tooBig[0]!.name} is` : `${tooBig.length} ${many} are`;
  return `${what} over ${limit} — too large to send from a phone.`;
}

export const overNotice = (over: number): string =>
  `A message takes up to ${MAX_MEDIA_ATTACHMENTS_PER_MSG} items — ${over} ${over === 1 ? 'was' : 'were'} left out.`;

export type AttachAction =
  | { readonly key: 'gallery' | 'camera'; readonly fileMode?: undefined }
  | {
      readonly key: 'file';
      /** Sent as part of a message, or handed over by the screen's own file transfer. */
      readonly fileMode: 'attachment' | 'transfer';
    };

export interface AttachMeans {
  /** The conversation can carry media. */
  readonly attachable: boolean;
  /** Files can be sent as attachments. */
  readonly filesEnabled: boolean;
  /** The screen has a file transfer of its own. */
  readonly legacyFile: boolean;
}

export function attachActions({
  attachable,
  filesEnabled,
  legacyFile,
}: AttachMeans): readonly AttachAction[] {
  const actions: AttachAction[] = attachable ? [{ key: 'gallery' }, { key: 'camera' }] : [];
  if (attachable && filesEnabled) actions.push({ key: 'file', fileMode: 'attachment' });
  else if (legacyFile) actions.push({ key: 'file', fileMode: 'transfer' });
  return actions;
}

type PaperclipBehaviour = 'hidden' | 'direct' | 'sheet';

export const paperclipBehaviour = ({ length }: readonly AttachAction[]): PaperclipBehaviour =>
  length === 0 ? 'hidden' : length === 1 ? 'direct' : 'sheet';

export function paperclipLabel(actions: readonly AttachAction[], videos: boolean): string {
  if (actions.length === 1 && actions[0]?.fileMode === 'transfer') return 'Send a file';
  const parts: string[] = [];
  if (actions.some(({ key }) => key !== 'file')) parts.push(videos ? 'a photo or video' : 'a photo');
  if (actions.some(({ key }) => key === 'file')) parts.push('a file');
  return `Attach ${parts.join(' or ')}`;
}

type TrailingTool = 'format' | 'camera';

/** The button at the end of the text field. */
export const trailingTool = (field: {
  readonly fmtOpen: boolean;
  readonly attachable: boolean;
  readonly draft: string;
}): TrailingTool => (!field.fmtOpen && field.attachable && field.draft === '' ? 'camera' : 'format');
