import type { Clock } from '../../platform/clock';
import { batch } from '../../state/signal';
import type { DraftStore, HandedBack } from '../../state/stores/drafts';
import type { NoticeBoard } from '../../state/stores/transientNotice';
import type { SendExtras } from '../../vocabulary/chat/messages';
import type { ConversationRef } from '../../vocabulary/chat/places';
import type { UploadRefusal } from '../../vocabulary/files/media';
import type { RetentionPick } from '../../vocabulary/files/retention';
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

/** A message with media, once "Send" was pressed. From then on it needs no screen. */
export interface MediaMessage extends SentDraft {
  readonly ref: ConversationRef;
  /** The conversation's name, for notices. */
  readonly title: string;
  /** How long the server is to keep the media. */
  readonly keepFor?: RetentionPick;
  /** Other fields of the message, such as the one that it answers. */
  readonly extras?: SendExtras;
  /** Hands the finished message to the outbox. */
  readonly post: (text: string, extras: SendExtras) => void;
}

export type MediaSendOutcome =
  /** `tier`: how long the server keeps the media. */
  | { readonly kind: 'sent'; readonly tier?: string }
  /** Not sent: the message is back in its composer, or in the draft. */
  | { readonly kind: 'returned' }
  /** Only the text is back in its composer: what the camera took can't be sent. */
  | { readonly kind: 'unusable'; readonly picks: PreparedPicks };

interface MediaSendHosts {
  readonly clock: Clock;
  readonly running: RunningSends;
  readonly unsent: Pick<UnsentMedia, 'note' | 'giveBack'>;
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
  const { w, h } = (item.kind ? item.video : item) ?? {};
  return { id, kind: kindOf(item), name, bytes, file, w, h };
};

/**
 * Sends messages with media, whatever the person does meanwhile. Each ends in the outbox, or back in the composer it
 * came from.
 */
export class MediaSends {
  constructor(private readonly hosts: MediaSendHosts) {}

  /** Null while another message with media is being sent to that conversation. */
  send(message: MediaMessage, items: readonly PreparedMedia[]): Promise<MediaSendOutcome> | null {
    return this.begin(message, items.map(previewOf), (send) => this.deliver(message, send, items));
  }

  /** Like `send`, for a picture or video that the camera has just taken and that must still be prepared. */
  sendCapture(message: MediaMessage, capture: Picked): Promise<MediaSendOutcome> | null {
    const { file, name, w, h } = capture;
    const kind = isVideoPick(capture) ? 'video' : 'image';
    const preview: SendPreviewItem = { id: newId(), kind, name, bytes: file.size, file, w, h };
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

  /**
   * Puts messages that were cut off when the app ended back into their composers. To be called once the account is
   * known.
   */
  restore = (): Promise<void> =>
    this.hosts.unsent.giveBack(({ key, isWaiting, title, items: tray, ...written }) => {
      const uploadError = isWaiting || tray.length === 0 ? null : 'upload-failed';
      const draft = { ...written, tray, uploadError, uploadRefusal: null };
      const place = this.hosts.drafts.handBack(key, draft);
      if (isWaiting || !title) return;
      // Nothing is left if there was no room for copies, or the app ended before they were made.
      const lost = `Couldn't send to ${title}. What you attached is lost.`;
      if (tray.length === 0) this.hosts.notices.showNotice(lost, { priority: true });
      else this.tellReturned(title, place);
    });

  private begin(
    message: MediaMessage,
    items: readonly SendPreviewItem[],
    work: (send: RunningSend) => Promise<MediaSendOutcome>,
  ): Promise<MediaSendOutcome> | null {
    const { clock, running } = this.hosts;
    const preview = {
      items,
      caption: message.text.trim(),
      replyToId: message.extras?.replyToId,
      startedAt: clock.now(),
    };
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
    // Must come before the first `await`: meanwhile the composer's own note of the items is deleted, and their files
    // with the last note.
    const strikeOut = unsent.note(message, items);
    const { ref, keepFor: retention, text, extras, post } = message;
    const result = await uploads.upload({ ref, items, retention, signal, onProgress: send.report });
    if (!send.isCurrent()) return { kind: 'returned' };
    if (!result.ok || signal.aborted) {
      if (result.ok) uploads.discard(result.media.attachments);
      this.giveBack(message, send, items, result.ok ? undefined : result);
      strikeOut();
      return { kind: 'returned' };
    }
    const { attachments, keys } = result.media;
    this.hosts.retentions.note(attachments, message.retention);
    // In one batch, so that the thread never shows the message twice, or not at all.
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
    const { drafts } = this.hosts;
    // After a cancel, the person knows why the message comes back.
    const told = send.signal.aborted ? undefined : failure;
    const uploadError = told && told.reason !== 'unusable' ? told.reason : null;
    const uploadRefusal = told?.refusal ?? null;
    send.end();
    if (send.isLost()) return;
    const draft = { text, picked, replyTarget, tray, retention, uploadError, uploadRefusal };
    const place = drafts.handBack(key, draft);
    if (told) this.tellReturned(title, place);
  }

  private tellReturned(title: string, place: HandedBack): void {
    // The composer shows the error itself.
    if (place === 'composer') return;
    const where = place === 'draft' ? " It's in your draft." : '';
    this.hosts.notices.showNotice(`Couldn't send to ${title}.${where}`);
  }
}
