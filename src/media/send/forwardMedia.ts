// The attachments of a forwarded message: taken from this device or downloaded, and uploaded again for their new
// readers.
import type { MediaSendKeys } from '../../e2e/mediaKeys/sendKeys';
import { formatBytes } from '../../vocabulary/bytes';
import {
  type ForwardLoad,
  forwardNothingLeftText,
  forwardOneDayGrantText,
  forwardUploadFailedText,
  forwardUploadRetryable,
  forwardWaitingText,
  planForwardMedia,
} from '../../vocabulary/chat/forwarding';
import type { SendExtras } from '../../vocabulary/chat/messages';
import type { ConversationRef } from '../../vocabulary/chat/places';
import type { Attachment, MediaLoadOutcome } from '../../vocabulary/files/media';
import { mediaOriginFor } from '../../vocabulary/files/mediaFiles';
import { isDirectAttachment, type RetentionPick } from '../../vocabulary/files/retention';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../../vocabulary/limits';
import { firstAbort } from '../file/abortSignals';
import type { LocalMediaStore, PreparedMedia } from '../types';
import { preparedFrom } from './preparedFrom';
import type { RunningSends } from './runningSends';
import type { Uploads } from './upload';

/** What to do with attachments that are not ready: wait for them, or leave those out. */
export type CarryMode = 'wait' | 'drop';

export interface ForwardProblem {
  readonly text: string;
  readonly retryable: boolean;
  /** How the forward can go on, and how many attachments that leaves behind. "none": the text goes alone. */
  readonly without?: { readonly mode: 'drop' | 'none'; readonly count: number };
}

interface ForwardedMedia {
  readonly body: string;
  readonly attachments: readonly Attachment[];
  readonly senderId: string;
}

interface CarriedMedia {
  /** The fields that the new message gets for its attachments. */
  readonly extras: SendExtras;
  readonly leftBehind: number;
  /** To be called when the message isn't sent after all. */
  discard(): void;
  readonly problem?: undefined;
}

/** Uploads the attachments for the new message. An abort rejects at once and leaves nothing behind. */
export type CarryMedia = (
  message: ForwardedMedia,
  to: ConversationRef,
  mode: CarryMode,
  signal: AbortSignal,
) => Promise<CarriedMedia | { readonly problem: ForwardProblem }>;

export interface ForwardMediaHosts {
  readonly uploads: Uploads;
  readonly sends: Pick<RunningSends, 'track'>;
  readonly store: Pick<LocalMediaStore, 'localFile' | 'directNameOf'>;
  /** Downloads an attachment to this device. */
  readonly fetch: (attachment: Attachment, senderId: string) => Promise<MediaLoadOutcome>;
  readonly selfId: () => string | null;
  /** Which media the server accepts. This and the next two are called at the moment of use. */
  readonly takes: () => { readonly files: boolean; readonly videos: boolean; readonly direct: boolean };
  /** Whether the person can choose how long the server keeps the media of that conversation. */
  readonly isTiered: (ref: ConversationRef) => boolean;
  readonly choice: () => RetentionPick;
}

const without = (keys: MediaSendKeys, mediaIds: ReadonlySet<string>): MediaSendKeys =>
  Object.fromEntries(
    Object.entries(keys as Record<string, readonly { readonly mediaId: string }[]>).map(([name, entries]) => [
      name,
      entries.filter(({ mediaId }) => !mediaIds.has(mediaId)),
    ]),
  );

export function createForwardMedia(hosts: ForwardMediaHosts): CarryMedia {
  const { uploads, sends, store, fetch, selfId, takes, isTiered, choice } = hosts;

  const load = async (attachment: Attachment, senderId: string): Promise<ForwardLoad<PreparedMedia>> => {
    const { kind, name, bytes, mediaId } = attachment;
    const allowed = takes();
    const isKnown =
      kind === 'image' || (kind === 'file' && allowed.files) || (kind === 'video' && allowed.videos);
    const isDirect = isDirectAttachment(attachment);
    if (!isKnown || (isDirect && bytes > MOBILE_FILE_SEND_MAX_BYTES)) return { outcome: 'failed' };
    if (!isDirect) {
      const { outcome } = await fetch(attachment, senderId);
      if (outcome !== 'ready') return { outcome: outcome === 'cancelled' ? 'failed' : outcome };
    }
    const file = await store.localFile(attachment, mediaOriginFor(senderId, selfId()));
    // A Direct-only item is on no server, so it can't be downloaded again.
    if (file?.size !== bytes) return { outcome: isDirect ? 'expired' : 'failed' };
    const item = preparedFrom(attachment, file, name || store.directNameOf(mediaId) || '');
    return { outcome: 'ready', item };
  };

  const carry: CarryMedia = async ({ body, attachments, senderId }, to, mode, signal) => {
    const hasText = body.trim() !== '';
    const tiered = isTiered(to);
    const plan = await planForwardMedia({
      attachments,
      tiered,
      waiting: mode,
      choice: choice(),
      direct: takes().direct && tiered,
      load: (attachment) => load(attachment, senderId),
    });
    signal.throwIfAborted();
    if (plan.kind === 'wait') {
      const { waiting, ready } = plan;
      const rest = hasText || ready > 0 ? { without: { mode: 'drop', count: waiting } as const } : {};
      return { problem: { text: forwardWaitingText(waiting), retryable: true, ...rest } };
    }
    const { items, carried, dropped, oneDayBlocked, retention } = plan;
    if (items.length === 0) {
      if (hasText) return { extras: {}, leftBehind: dropped, discard() {} };
      const text = forwardNothingLeftText(attachments.length, oneDayBlocked);
      return { problem: { text, retryable: false } };
    }

    const result = await uploads.upload({ ref: to, items, retention, signal });
    if (!result.ok) {
      signal.throwIfAborted();
      const text = forwardUploadFailedText(result.refusal, formatBytes);
      const rest = hasText ? { without: { mode: 'none', count: items.length } as const } : {};
      return { problem: { text, retryable: forwardUploadRetryable(result.refusal), ...rest } };
    }
    const { media, tier } = result;
    if (signal.aborted) {
      uploads.discard(media.attachments);
      signal.throwIfAborted();
    }
    // Media that were to be deleted after a day must not be kept longer because they were forwarded.
    const staysShort = tier === '1d' || tier === 'direct';
    const tooLong = staysShort ? [] : media.attachments.filter((_, at) => carried[at]?.retention === '1d');
    uploads.discard(tooLong);
    if (tooLong.length === media.attachments.length && !hasText) {
      return { problem: { text: forwardOneDayGrantText(items.length), retryable: true } };
    }
    const kept = media.attachments.filter((attachment) => !tooLong.includes(attachment));
    const keys = without(media.keys, new Set(tooLong.map(({ mediaId }) => mediaId)));
    return {
      extras: kept.length > 0 ? { attachments: kept, ...keys } : {},
      leftBehind: dropped + tooLong.length,
      discard: () => uploads.discard(kept),
    };
  };

  return async (message, to, mode, closing) => {
    const work = sends.track();
    try {
      return await carry(message, to, mode, firstAbort(closing, work.signal));
    } finally {
      work.end();
    }
  };
}
