// The attachments of the next message of a thread. One instance lives as long as its thread is open.
import type { MediaMessage, MediaSendOutcome } from '../../../media/send/mediaSends';
import { type Picked, type PickPlaceholder, placeholdersFor } from '../../../media/send/picks';
import type { RunningWork } from '../../../media/send/runningSends';
import type { PreparedFile, PreparedMedia, PreparedPicks } from '../../../media/types';
import { toast } from '../../../platform/screen/toast';
import { createStore, patch } from '../../../state/store';
import { type ComposerDraft, joinRetention, joinTrays, textDraft } from '../../../state/stores/drafts';
import type { Mention, ReplyTarget, SendExtras } from '../../../vocabulary/chat/messages';
import { MAX_MEDIA_ATTACHMENTS_PER_MSG, type UploadRefusal } from '../../../vocabulary/files/media';
import { mediaTierFallbackText } from '../../../vocabulary/files/mediaTexts';
import { DEFAULT_MEDIA_RETENTION, type RetentionPick } from '../../../vocabulary/files/retention';
import type { Thread } from '../threadContext';
import {
  type MediaMeans,
  mediaMeans,
  overNotice,
  retentionChoice,
  type SendSituation,
  tooBigNotice,
} from './attachRules';
import { droppedText } from './trayTexts';

interface AttachmentsState {
  readonly tray: readonly PreparedMedia[];
  /** The person's choice for this message; null if they made none. */
  readonly retention: RetentionPick | null;
  /** The picker is open, or its picks are still in preparation. */
  readonly picking: boolean;
  /** How many of the picked files could not be added. */
  readonly dropped: number;
  readonly notice: string | null;
  /** Why the last upload failed. */
  readonly uploadError: string | null;
  readonly uploadRefusal: UploadRefusal | null;
}

export type MediaDraft = ComposerDraft<PreparedMedia>;

/** The text of a message with media, and whatever else belongs to the message. */
export interface Caption {
  readonly text: string;
  readonly picked: readonly Mention[];
  readonly replyTarget?: ReplyTarget | null;
  readonly extras?: SendExtras;
}

const NOTHING: AttachmentsState = {
  tray: [],
  retention: null,
  picking: false,
  dropped: 0,
  notice: null,
  uploadError: null,
  uploadRefusal: null,
};

const isFile = (item: PreparedMedia): item is PreparedFile => item.kind === 'file';
const isPlainFile = (item: PreparedMedia) => isFile(item) && !item.video;
const isVideo = (item: PreparedMedia) => isFile(item) && item.video !== undefined;

function withoutVideoLook(item: PreparedMedia): PreparedMedia {
  if (!isFile(item)) return item;
  const { video: _, ...file } = item;
  return file;
}

export class Attachments {
  readonly store = createStore(NOTHING);
  private isOpen = false;

  constructor(private readonly thread: Thread) {}

  /** Called when the composer is shown. */
  open = (): void => {
    this.isOpen = true;
  };

  close = (): void => {
    this.isOpen = false;
  };

  /** Has to be called by a tap: browsers open a file dialog only then. */
  pick = async (what: 'media' | 'files'): Promise<void> => {
    const { sending } = this;
    if (!sending || this.isBusy()) return;
    const room = MAX_MEDIA_ATTACHMENTS_PER_MSG - this.store.get().tray.length;
    const { pickMedia, pickFiles } = sending.picking;
    await this.prepare(what === 'media' ? 'videos' : 'files', (onPlaceholders) =>
      what === 'media' ? pickMedia(room, onPlaceholders) : pickFiles(room, onPlaceholders),
    );
  };

  /** Adds a photo or video from the camera. */
  add = (capture: Picked): Promise<void> =>
    this.prepare('videos', (onPlaceholders) => {
      onPlaceholders(placeholdersFor([capture], { media: true, willShrink: () => false }));
      return this.sending!.picking.prepare([capture]);
    });

  remove = (index: number): void => this.keepOnly((_, at) => at !== index);

  chooseRetention = (retention: RetentionPick): void => patch(this.store, { retention });
  dismissNotice = (): void => patch(this.store, { notice: null });
  dismissDropped = (): void => patch(this.store, { dropped: 0 });
  dismissUploadError = (): void => patch(this.store, { uploadError: null, uploadRefusal: null });

  /** Removes attachments that can't be sent here any more. Called when the means change, and after each send. */
  keepPossible = ({ attachable, files, videos }: MediaMeans): void => {
    const { tray } = this.store.get();
    if (this.isBusy() || tray.length === 0) return;
    if (!attachable) {
      patch(this.store, { tray: [], dropped: 0 });
      this.dismissUploadError();
      return;
    }
    if (!videos && tray.some(isVideo)) {
      if (files) patch(this.store, { tray: tray.map(withoutVideoLook) });
      else this.drop(isVideo, 'Videos');
    }
    if (!files && tray.some(isPlainFile)) this.drop(isPlainFile, 'Files');
  };

  /** Returns null, and changes nothing, if nothing can be sent now. */
  send(caption: Caption): Promise<MediaSendOutcome> | null {
    const { tray, retention } = this.store.get();
    const items = tray.slice(0, MAX_MEDIA_ATTACHMENTS_PER_MSG);
    const message = this.messageOf(caption);
    const outcome = message && this.sending?.sends.send(message, items);
    if (!outcome) return null;
    const rest = tray.slice(items.length);
    patch(this.store, { tray: rest, retention: rest.length > 0 ? retention : null });
    this.dismissUploadError();
    return this.follow(outcome);
  }

  /** Sends a photo or video from the camera as a message of its own. Returns null if it can't be sent now. */
  sendCapture(caption: Caption, capture: Picked): Promise<MediaSendOutcome> | null {
    const message = this.messageOf(caption);
    const outcome = message && this.sending?.sends.sendCapture(message, capture);
    if (!outcome) return null;
    patch(this.store, { retention: null, dropped: 0 });
    return this.follow(outcome);
  }

  receive = (returned: MediaDraft): void => {
    const { uploadError, uploadRefusal, leftOut } = returned;
    const now = this.store.get();
    const { dropped, notice } = now;
    const missing = returned.tray.filter((item) => !now.tray.includes(item));
    patch(this.store, {
      tray: missing.length > 0 ? joinTrays(now.tray, { tray: missing, leftOut }) : now.tray,
      retention: joinRetention(now, returned, this.usualRetention()),
    });
    if (uploadError) patch(this.store, { uploadError, uploadRefusal });
    if (leftOut) {
      patch(this.store, { dropped: dropped + leftOut.dropped, notice: leftOut.notice ?? notice });
    }
  };

  draft = (): Pick<MediaDraft, 'tray' | 'retention'> => {
    const { tray, retention } = this.store.get();
    return { tray, retention };
  };

  situation(): Omit<SendSituation, 'text'> {
    const { tray } = this.store.get();
    return { attached: tray.length, picking: this.isPicking(), uploading: this.isUploading() };
  }

  isHolding = (): boolean => this.store.get().tray.length > 0 || this.isPicking();

  /** Attachments are being prepared or uploaded. Until that ends, it isn't known how many more fit. */
  isBusy = (): boolean => this.isPicking() || this.isUploading();

  private get sending() {
    return this.thread.conversation.media?.sending;
  }

  private isPicking(): boolean {
    const { conversation, draftKey } = this.thread;
    const isPreparing = draftKey !== null && conversation.media?.sends.preparing.get().has(draftKey) === true;
    return isPreparing || this.store.get().picking;
  }

  private isUploading(): boolean {
    const { conversation, draftKey } = this.thread;
    return draftKey !== null && conversation.media?.sends.byKey.get().has(draftKey) === true;
  }

  private async prepare(
    many: 'videos' | 'files',
    work: (onPlaceholders: (placeholders: readonly PickPlaceholder[]) => void) => Promise<PreparedPicks>,
  ): Promise<void> {
    const { draftKey, conversation } = this.thread;
    let preparing = null as RunningWork | null;
    patch(this.store, { picking: true });
    try {
      const picks = await work((placeholders) => {
        if (draftKey) preparing = conversation.media?.sends.prepare(draftKey, placeholders) ?? null;
      });
      if (!preparing?.signal.aborted) this.take(picks, many);
    } finally {
      preparing?.end();
      patch(this.store, { picking: false });
    }
  }

  /** Adds what was prepared to the open composer, or else to the draft of the conversation. */
  private take({ prepared, dropped, tooBig, over = 0 }: PreparedPicks, many: 'videos' | 'files'): void {
    const { draftKey, conversation } = this.thread;
    const notices = [tooBig.length > 0 && tooBigNotice(tooBig, many), over > 0 && overNotice(over)];
    const notice = notices.filter(Boolean).join(' ') || null;
    const blank = textDraft({ text: '', picked: [] });
    const draft: MediaDraft = { ...blank, tray: prepared, leftOut: { dropped, notice } };
    if (this.isOpen) {
      this.receive(draft);
      return;
    }
    const place = draftKey && conversation.drafts?.handBack(draftKey, draft);
    const said = [notice, dropped > 0 && droppedText(dropped)].filter(Boolean).join(' ');
    if (place === 'draft' && said) toast(`${conversation.title}: ${said}`);
  }

  private drop(isGone: (item: PreparedMedia) => boolean, what: string): void {
    this.keepOnly((item) => !isGone(item));
    patch(this.store, {
      notice: `${what} were removed from this message — they can't be attached right now.`,
    });
  }

  private keepOnly(isKept: (item: PreparedMedia, index: number) => boolean): void {
    const tray = this.store.get().tray.filter(isKept);
    patch(this.store, { tray });
    // The error text says that the attachments are still here.
    if (tray.length === 0) this.dismissUploadError();
  }

  private messageOf(caption: Caption): MediaMessage | null {
    const { conversation, draftKey: key } = this.thread;
    const { ref, title, writing, media } = conversation;
    if (!key || !ref || !media) return null;
    const chosen = this.store.get().retention;
    const usual = this.usualRetention();
    const choice = retentionChoice(mediaMeans(conversation), chosen, usual);
    const post: MediaMessage['post'] = (body, more) => writing.send(body, more);
    // Matters if the message returns to the composer: a preference other than the default is kept with it, while null
    // lets one apply that was set in the meantime.
    const retention = chosen ?? (usual === DEFAULT_MEDIA_RETENTION ? null : usual);
    return { ...caption, key, ref, title, retention, keepFor: choice?.value, post };
  }

  private usualRetention(): RetentionPick {
    return this.thread.conversation.media?.retention.get() ?? DEFAULT_MEDIA_RETENTION;
  }

  private async follow(sent: Promise<MediaSendOutcome>): Promise<MediaSendOutcome> {
    const outcome = await sent;
    if (outcome.kind === 'unusable') this.take(outcome.picks, 'videos');
    const isOldWay = this.isOpen && outcome.kind === 'sent' && outcome.tier === 'legacy';
    if (isOldWay && mediaMeans(this.thread.conversation).tiers) {
      patch(this.store, { notice: mediaTierFallbackText });
    }
    return outcome;
  }
}
