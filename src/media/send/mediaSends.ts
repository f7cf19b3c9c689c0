import type { Clock } from '../../platform/clock';
import { batch } from '../../state/signal';
import type { DraftStore } from '../../state/stores/drafts';
import type { NoticeBoard } from '../../state/stores/transientNotice';
import type { SendExtras } from '../../vocabulary/chat/messages';
import type { ConversationRef } from '../../vocabulary/chat/places';
import type { RetentionPick, UploadRefusal } from '../../vocabulary/files/media';
import { newId } from '../../vocabulary/ids';
import type { PreparedMedia, PreparedPicks, UploadResult } from '../types';
import type { Picking } from './picking';
import { isVideoPick, type Picked } from './picks';
import type { RunningSend, RunningSends, SendPreviewItem } from './runningSends';
import type { SentRetentions } from './sentRetentions';
import type { SentDraft, UnsentMedia } from './unsentMedia';
import type { Uploads } from './upload';

interface FailedUpload {
  readonly reason: Extract<UploadResult, { ok: false }>['reason'] | 'unusable';
  readonly refusal?: UploadRefusal;
}

/** A message with media, from the press of "Send" on. It needs no screen any more. */
export interface MediaMessage extends SentDraft {
  readonly ref: ConversationRef;
  /** Whom it goes to, in words. */
  readonly title: string;
  /** How long the server is to keep the media. */
  readonly keepFor?: RetentionPick;
  /** What goes along besides, such as the message that it answers. */
  readonly extras?: SendExtras;
  /** Hands the finished message to the outbox. */
  readonly post: (text: string, extras: SendExtras) => void;
}

export type MediaSendOutcome =
  /** `tier`: how the server keeps it. */
  | { readonly kind: 'sent'; readonly tier?: string }
  /** It stands in its composer again, or in the draft. */
  | { readonly kind: 'returned' }
  /** Only its text does: what the camera took can't be sent. */
  | { readonly kind: 'unusable'; readonly picks: PreparedPicks };

export interface MediaSendHosts {
  readonly clock: Clock;
  readonly running: RunningSends;
  readonly unsent: Pick<UnsentMedia, 'note' | 'giveBack' | 'asPicked'>;
  readonly retentions: Pick<SentRetentions, 'note'>;
  readonly uploads: Uploads;
  readonly picking: Pick<Picking, 'prepare'>;
  readonly drafts: Pick<DraftStore, 'handBack'>;
  readonly notices: Pick<NoticeBoard, 'showNotice'>;
}

const kindOf = (item: PreparedMedia): SendPreviewItem['kind'] =>
  item.kind ? (item.video ? 'video' : 'file') : 'image';

const previewOf = (item: PreparedMedia): SendPreviewItem => {
  const { id, name, bytes, file } = item;
  return { id, kind: kindOf(item), name, bytes, file };
};

/**
 * Messages with media on their way out. Each goes on whatever the person does meanwhile, and ends in one of two places:
 * in the outbox, or back in the composer it came from.
 */
export class MediaSends {
  constructor(private readonly hosts: MediaSendHosts) {}

  /** Null while another message with media is on its way there. */
  send(message: MediaMessage, items: readonly PreparedMedia[]): Promise<MediaSendOutcome> | null {
    return this.begin(message, items.map(previewOf), (send) => this.deliver(message, send, items));
  }

  /** The same for what the camera has just taken and nobody has made ready yet. */
  sendCapture(message: MediaMessage, capture: Picked): Promise<MediaSendOutcome> | null {
    const { file, name } = capture;
    const kind = isVideoPick(capture) ? 'video' : 'image';
    const preview: SendPreviewItem = { id: newId(), kind, name, bytes: file.size, file };
    return this.begin(message, [preview], async (send) => {
      const strikeOut = this.hosts.unsent.note(message, []);
      const picks = await this.hosts.picking.prepare([capture]);
      if (!send.isCurrent()) return { kind: 'returned' };
      const items = picks.prepared;
      send.show(items.map(previewOf));
      const isUnusable = items.length === 0 && !send.signal.aborted;
      const outcome = isUnusable ? null : this.deliver(message, send, items);
      if (isUnusable) this.giveBack(message, send, items, { reason: 'unusable' });
      strikeOut();
      return outcome ?? { kind: 'unusable', picks };
    });
  }

  /** Puts back into the composers what the end of the app cut off. To be called when it is known who writes. */
  restore = (): Promise<void> =>
    this.hosts.unsent.giveBack(({ key, isWaiting, items: tray, ...written }) => {
      const uploadError = isWaiting || tray.length === 0 ? null : 'upload-failed';
      const draft = { ...written, tray, uploadError, uploadRefusal: null };
      this.hosts.drafts.handBack(key, draft, () => {});
    });

  private begin(
    message: MediaMessage,
    items: readonly SendPreviewItem[],
    work: (send: RunningSend) => Promise<MediaSendOutcome>,
  ): Promise<MediaSendOutcome> | null {
    const { clock, running } = this.hosts;
    const preview = { items, caption: message.text.trim(), startedAt: clock.now() };
    const send = running.begin(message.key, preview);
    return send && work(send).finally(send.end);
  }

  private async deliver(
    message: MediaMessage,
    send: RunningSend,
    items: readonly PreparedMedia[],
  ): Promise<MediaSendOutcome> {
    const { unsent, uploads } = this.hosts;
    const { signal } = send;
    // Before anything is waited for: the composer lets go of the items meanwhile.
    const strikeOut = unsent.note(message, items);
    const { ref, keepFor: retention, text, extras, post } = message;
    const picked = await unsent.asPicked(items);
    if (!send.isCurrent()) return { kind: 'returned' };
    const result = await uploads.upload({ ref, items: picked, retention, signal, onProgress: send.report });
    if (!send.isCurrent()) return { kind: 'returned' };
    if (!result.ok || signal.aborted) {
      if (result.ok) uploads.discard(result.media.attachments);
      this.giveBack(message, send, items, result.ok ? undefined : result);
      strikeOut();
      return { kind: 'returned' };
    }
    const { attachments, keys } = result.media;
    this.hosts.retentions.note(attachments, message.retention);
    // Together, so that the thread never shows the message twice, or not at all.
    batch(() => {
      post(text.trim(), { ...extras, attachments, ...keys });
      send.end();
    });
    strikeOut();
    return { kind: 'sent', tier: result.tier };
  }

  private giveBack(
    message: MediaMessage,
    send: RunningSend,
    tray: readonly PreparedMedia[],
    failure?: FailedUpload,
  ): void {
    const { key, text, picked, replyTarget, retention, title } = message;
    const { drafts, notices } = this.hosts;
    // The person knows why it comes back.
    const told = send.signal.aborted ? undefined : failure;
    const uploadError = told && told.reason !== 'unusable' ? told.reason : null;
    const uploadRefusal = told?.refusal ?? null;
    send.end();
    if (send.isLost()) return;
    const place = drafts.handBack(
      key,
      { text, picked, replyTarget, tray, retention, uploadError, uploadRefusal },
      // Its contents go when nobody holds them any more.
      () => {},
    );
    // In the composer the person sees it for themselves.
    if (!told || place === 'composer') return;
    notices.showNotice(`Couldn't send to ${title}.${place === 'draft' ? " It's in your draft." : ''}`);
  }
}
