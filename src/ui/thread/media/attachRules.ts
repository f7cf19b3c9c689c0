// What can be attached to a message, and what the send button does while something is.
import type { Mention } from '../../../vocabulary/chat/messages';
import type { RetentionPick } from '../../../vocabulary/files/media';

/** A media send on its way. */
export interface SendFlight<Item = unknown> {
  readonly items: readonly Item[];
  /** The composer's text as it was taken, untrimmed. */
  readonly caption: string;
  readonly picked: readonly Mention[];
  readonly retention: RetentionPick | null;
  readonly replyToId: string | null;
  /** The composer no longer holds the caption. */
  readonly emptied: boolean;
}

export type SendPlan<Item> =
  { readonly kind: 'none' | 'text' } | { readonly kind: 'media'; readonly items: readonly Item[] };

export interface SendSituation<Item> {
  /** The text as it stands in the field. */
  readonly raw: string;
  readonly tray: readonly Item[];
  /** Media is being picked for this conversation. */
  readonly picking: boolean;
  readonly uploading: boolean;
  readonly flight: Pick<SendFlight<Item>, 'items' | 'caption' | 'emptied'> | null;
}

/** What the send button does now. */
export function sendPlan<Item>({
  raw,
  tray,
  picking,
  uploading,
  flight,
}: SendSituation<Item>): SendPlan<Item> {
  if (picking) return { kind: 'none' };
  const items = flight ? tray.filter((item) => !flight.items.includes(item)) : tray;
  const busy = uploading || flight !== null;
  if (items.length > 0) return busy ? { kind: 'none' } : { kind: 'media', items };
  // The text in the field may still be the caption that is on its way.
  const holdsCaption = flight !== null && !flight.emptied && flight.caption.trim() !== '';
  return { kind: raw.trim() === '' || holdsCaption ? 'none' : 'text' };
}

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
