import type { Clock } from '../../platform/clock';
import { batch } from '../../state/signal';
import type { DraftStore } from '../../state/stores/drafts';
import type { NoticeBoard } from '../../state/stores/transientNotice';
import type { SendExtras } from '../../vocabulary/chat/messages';
import type { ConversationRef } from '../../vocabulary/chat/previews';
import type { RetentionPick, UploadRefusal } from '../../vocabulary/files/media';
import { newId } from '../../vocabulary/ids';
import type { PreparedMedia, PreparedPicks, UploadResult } from '../types';
import type { Picking } from './picking';
import { isVideoPick, type Picked } from './picks';
import type { RunningSend, RunningSends, SendPreviewItem } from './runningSends';
import type { SentDraft, UnfinishedSends } from './unfinishedSends';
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
  readonly unfinished: UnfinishedSends;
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
    return this.begin(message, items.map(previewOf), async () => ({
      prepared: items,
      dropped: 0,
      tooBig: [],
    }));
  }

  /** The same for what the camera has just taken and nobody has made ready yet. */
  sendCapture(message: MediaMessage, capture: Picked): Promise<MediaSendOutcome> | null {
    const { file, name } = capture;
    const kind = isVideoPick(capture) ? 'video' : 'image';
    return this.begin(message, [{ id: newId(), kind, name, bytes: file.size, file }], () =>
      this.hosts.picking.prepare([capture]),
    );
  }

  /** Puts back into the composers what the end of the app cut off. To be called when it is known who writes. */
  async restore(): Promise<void> {
    for (const { key, text, picked, retention, items } of await this.hosts.unfinished.take()) {
      const uploadError = 'upload-failed';
      this.hosts.drafts.handBack(
        key,
        { text, picked, tray: items, retention, uploadError, uploadRefusal: null },
        () => {},
      );
    }
  }

  private begin(
    message: MediaMessage,
    items: readonly SendPreviewItem[],
    prepare: () => Promise<PreparedPicks>,
  ): Promise<MediaSendOutcome> | null {
    const { clock, running } = this.hosts;
    const preview = { items, caption: message.text.trim(), startedAt: clock.now() };
    const send = running.begin(message.key, preview);
    return send && this.run(message, send, prepare).finally(send.end);
  }

  private async run(
    message: MediaMessage,
    send: RunningSend,
    prepare: () => Promise<PreparedPicks>,
  ): Promise<MediaSendOutcome> {
    const { unfinished, uploads } = this.hosts;
    const { signal } = send;
    const note = unfinished.note(message);
    const giveBack = (items: readonly PreparedMedia[], failure?: FailedUpload) => {
      send.end();
      this.giveBack(message, items, signal.aborted ? undefined : failure);
      note.drop();
    };

    const picks = await prepare();
    if (!send.isCurrent()) return { kind: 'returned' };
    const items = picks.prepared;
    if (items.length === 0 && !signal.aborted) {
      giveBack(items, { reason: 'unusable' });
      return { kind: 'unusable', picks };
    }
    send.show(items.map(previewOf));
    note.hold(items);

    const { ref, keepFor: retention, text, extras, post } = message;
    const result = await uploads.upload({ ref, items, retention, signal, onProgress: send.report });
    if (!send.isCurrent()) return { kind: 'returned' };
    if (!result.ok || signal.aborted) {
      if (result.ok) uploads.discard(result.media.attachments);
      giveBack(items, result.ok ? undefined : result);
      return { kind: 'returned' };
    }
    const { attachments, keys } = result.media;
    // Together, so that the thread never shows the message twice, or not at all.
    batch(() => {
      post(text.trim(), { ...extras, attachments, ...keys });
      send.end();
    });
    note.drop();
    return { kind: 'sent', tier: result.tier };
  }

  private giveBack(message: MediaMessage, tray: readonly PreparedMedia[], failure?: FailedUpload): void {
    const { key, text, picked, retention, title } = message;
    const { drafts, notices } = this.hosts;
    const uploadError = failure && failure.reason !== 'unusable' ? failure.reason : null;
    const uploadRefusal = failure?.refusal ?? null;
    const place = drafts.handBack(
      key,
      { text, picked, tray, retention, uploadError, uploadRefusal },
      // Its contents go when nobody holds them any more.
      () => {},
    );
    // In the composer the person sees it for themselves.
    if (!failure || place === 'composer') return;
    notices.showNotice(`Couldn't send to ${title}.${place === 'draft' ? " It's in your draft." : ''}`);
  }
}
