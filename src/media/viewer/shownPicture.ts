import type { Cancel, Clock } from '../../platform/clock';
import { createStore, patch, type Readable } from '../../state/store';
import type { ConversationRef } from '../../vocabulary/chat/places';
import {
  type Attachment,
  type MediaRequestState,
  mediaKeyRecheckDelayMs,
  mediaRetryDelayMs,
} from '../../vocabulary/files/media';
import { type MediaTileState, mediaRequestStep, mediaTileStateFor } from '../../vocabulary/files/mediaTexts';
import type { MediaClient } from '../client/mediaClient';
import type { LocalMediaStore, MediaSyncApi, Unsubscribe } from '../types';

export interface PictureHosts {
  readonly client: Pick<MediaClient, 'ensure' | 'isLocal' | 'fileOf' | 'loadsByItself'>;
  readonly sync: Pick<MediaSyncApi, 'onKeysArrived' | 'onReconnect' | 'onRequestState' | 'requestMedia'>;
  readonly store: Pick<LocalMediaStore, 'ready' | 'subscribe'>;
  /** Whether other devices can be asked for what the server no longer has. */
  readonly canRequest: () => boolean;
  readonly clock: Clock;
}

export interface PictureSubject {
  readonly attachment: Attachment;
  readonly senderId: string;
  /** Of the message that shows it. */
  readonly conversationRef?: ConversationRef;
  readonly messageId?: string;
}

export interface PictureManner {
  /** It may be fetched without a tap. */
  readonly loadsByItself: boolean;
  /** A fetch that fails is tried again by itself. */
  readonly persists: boolean;
}

export interface PictureView {
  /** "opening": it is on this device and about to be shown. */
  readonly state: MediaTileState | 'loading' | 'opening';
  /** The picture itself, once it is "ready". */
  readonly file: Blob | null;
  /** Other devices are being asked for it. */
  readonly isAsking: boolean;
}

/** One picture in one place on the screen: on its way there, shown, or the reason why it isn't. */
export class ShownPicture implements Readable<PictureView> {
  private readonly view = createStore<PictureView>({ state: 'placeholder', file: null, isAsking: false });
  private ways: readonly Unsubscribe[] = [];
  /** Ends when it is no longer shown. */
  private showing = new AbortController();
  /** The fetch under way; what an earlier one gives no longer counts. */
  private run = 0;
  private cancelTimer: Cancel = () => {};
  /** Automatic tries since the last tap, and looks for what is missing, each waiting longer than the one before. */
  private retries = 0;
  private checks = 0;
  /** The server has lost it, and other devices may bring it back. */
  private isWanted = false;
  /** The last fetch failed on the way, so that another line may bring it. */
  private lacksLine = false;

  constructor(
    private readonly subject: PictureSubject,
    private readonly manner: PictureManner,
    private readonly hosts: PictureHosts,
  ) {}

  get = (): PictureView => this.view.get();
  subscribe = (listener: () => void): (() => void) => this.view.subscribe(listener);

  /** It is on the screen; gives the function for when it leaves it. */
  start = (): (() => void) => {
    const { sync, store } = this.hosts;
    this.showing = new AbortController();
    this.ways = [
      store.subscribe(this.onStoreChange),
      sync.onKeysArrived(this.onKeys),
      sync.onRequestState(this.onRequestState),
      sync.onReconnect(this.onReconnect),
    ];
    if (this.state !== 'ready') this.show('placeholder');
    this.onStoreChange();
    store.ready.then(this.onStoreChange, () => {});
    if (this.state === 'placeholder' && this.mayLoad()) void this.fetch();
    return () => {
      for (const leave of this.ways) leave();
      this.showing.abort();
      this.cancelTimer();
      this.run++;
    };
  };

  /** The person wants to see it. */
  load = (): void => {
    this.retries = 0;
    this.show('loading');
    void this.fetch();
  };

  /** The person wants other devices to bring it back. */
  request = async (): Promise<void> => {
    const { attachment, conversationRef, messageId } = this.subject;
    const { sync, canRequest } = this.hosts;
    if (!canRequest() || !conversationRef || !messageId || this.get().isAsking) return;
    const { signal } = this.showing;
    patch(this.view, { isAsking: true });
    const answer = await sync
      .requestMedia(conversationRef, messageId, attachment.mediaId)
      .catch((): MediaRequestState => 'retry');
    patch(this.view, { isAsking: false });
    if (!signal.aborted) this.follow(answer);
  };

  private get state() {
    return this.get().state;
  }

  /** Without a tap. */
  private mayLoad(): boolean {
    const { attachment, senderId } = this.subject;
    return this.manner.loadsByItself && this.hosts.client.loadsByItself(attachment, senderId);
  }

  private show(state: PictureView['state']): void {
    if (state === 'expired' || state === 'requested' || state === 'unservable') this.isWanted = true;
    else if (state !== 'loading' && state !== 'retrying') this.isWanted = false;
    patch(this.view, { state });
  }

  private after(ms: number | undefined, then: () => void): void {
    this.cancelTimer();
    if (ms !== undefined) this.cancelTimer = this.hosts.clock.setTimer(ms, then);
  }

  private async fetch(): Promise<void> {
    const { attachment, senderId } = this.subject;
    this.cancelTimer();
    const run = ++this.run;
    // Nobody needs to see that something is looked for again and again.
    if (this.state !== 'retrying' && this.state !== 'waiting-key') this.show('loading');
    const { outcome, retryAfterMs } = await this.hosts.client.ensure(
      attachment,
      senderId,
      this.showing.signal,
    );
    if (run !== this.run) return;
    if (outcome === 'ready') {
      await this.open();
      return;
    }
    this.lacksLine = outcome === 'retry';
    const { persists } = this.manner;
    const retryMs =
      outcome === 'retry' && persists ? mediaRetryDelayMs(this.retries++, retryAfterMs) : undefined;
    const isMissing = outcome === 'need-key' || outcome === 'requested';
    this.show(mediaTileStateFor(outcome, retryMs === undefined));
    if (!isMissing) this.checks = 0;
    // An expired picture was asked for by a tap, which reaches further than the manner of its tile.
    const checkMs = outcome === 'requested' || (outcome === 'need-key' && persists);
    this.after(checkMs ? mediaKeyRecheckDelayMs(this.checks++) : retryMs, () => void this.fetch());
  }

  /** From this device's store. */
  private async open(): Promise<void> {
    const { attachment, senderId } = this.subject;
    this.cancelTimer();
    const run = ++this.run;
    this.show('opening');
    const file = await this.hosts.client.fileOf(attachment, senderId);
    if (run !== this.run) return;
    patch(this.view, { file });
    this.show(file ? 'ready' : 'failed');
  }

  /** What the server says about a picture that was asked for again. */
  private follow(answer: MediaRequestState): void {
    const step = mediaRequestStep(answer);
    if (step.kind === 'load') this.load();
    else {
      this.show(step.state);
      if (step.state === 'requested') this.after(mediaKeyRecheckDelayMs(this.checks++), this.load);
    }
  }

  /** It may have come by another way: another place that shows it, or straight from a phone. */
  private onStoreChange = (): void => {
    const { attachment, senderId } = this.subject;
    if (this.state === 'ready' || this.state === 'opening') return;
    if (this.hosts.client.isLocal(attachment, senderId)) void this.open();
  };

  private onKeys = (mediaIds: readonly string[] | null): void => {
    if (this.state !== 'waiting-key') return;
    if (mediaIds === null || mediaIds.includes(this.subject.attachment.mediaId)) void this.fetch();
  };

  private onRequestState = (mediaId: string, answer: MediaRequestState): void => {
    const { state, isAsking } = this.get();
    if (mediaId !== this.subject.attachment.mediaId || isAsking || !this.isWanted) return;
    // A device may answer while another is still being looked for.
    const isNews = answer === 'waiting' ? state === 'expired' || state === 'unservable' : true;
    if (isNews) this.follow(answer);
  };

  private onReconnect = (): void => {
    if (this.state === 'requested' && !this.get().isAsking) {
      this.checks = Math.max(0, this.checks - 1);
      this.load();
    } else if (this.state === 'failed' && this.lacksLine && this.mayLoad()) this.load();
  };
}
