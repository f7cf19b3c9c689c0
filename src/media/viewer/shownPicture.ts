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
  /** The message that shows the picture, which a request to other devices must name. */
  readonly conversationRef?: ConversationRef;
  readonly messageId?: string;
}

export interface PictureManner {
  /** Whether the picture may be downloaded without a tap. */
  readonly loadsByItself: boolean;
  /** Whether a failed download is retried without a tap. */
  readonly persists: boolean;
}

export interface PictureView {
  /** "opening": the picture is on this device and about to be shown. */
  readonly state: MediaTileState | 'loading' | 'opening';
  /** The picture's contents, once the state is "ready". */
  readonly file: Blob | null;
  /** Whether other devices are being asked for the picture. */
  readonly isAsking: boolean;
}

/** One picture in one place on the screen: on its way, shown, or the reason why it isn't. */
export class ShownPicture implements Readable<PictureView> {
  private readonly view = createStore<PictureView>({ state: 'placeholder', file: null, isAsking: false });
  private ways: readonly Unsubscribe[] = [];
  /** Aborts when the picture leaves the screen. */
  private showing = new AbortController();
  /** The number of the current download; results of earlier ones are ignored. */
  private run = 0;
  private cancelTimer: Cancel = () => {};
  /** Retries since the last tap, and checks for a missing picture or key; each waits longer than the one before. */
  private retries = 0;
  private checks = 0;
  /** Whether the server has lost the picture, so that other devices may upload it again. */
  private isWanted = false;
  /** Whether the last download failed on the way, so that a new connection may help. */
  private lacksLine = false;

  constructor(
    private readonly subject: PictureSubject,
    private readonly manner: PictureManner,
    private readonly hosts: PictureHosts,
  ) {}

  get = (): PictureView => this.view.get();
  subscribe = (listener: () => void): (() => void) => this.view.subscribe(listener);

  /** To be called when the picture comes onto the screen; gives the function for when it leaves. */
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

  /** Downloads the picture, as after a tap. */
  load = (): void => {
    this.retries = 0;
    this.show('loading');
    void this.fetch();
  };

  /** Asks other devices to upload the picture again. */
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

  /** Whether the picture may be downloaded without a tap. */
  private mayLoad(): boolean {
    const { attachment, senderId } = this.subject;
    return this.manner.loadsByItself && this.hosts.client.loadsByItself(attachment, senderId);
  }

  private show(state: PictureView['state']): void {
    if (state === 'expired' || state === 'requested' || state === 'unservable') this.isWanted = true;
    else if (state !== 'loading' && state !== 'retrying') this.isWanted = false;
    // Nothing is checked any more, and what is requested later is checked as at first.
    if (!['loading', 'retrying', 'requested', 'waiting-key'].includes(state)) {
      this.cancelTimer();
      this.checks = 0;
    }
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
    // A repeated attempt isn't shown as loading.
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
    this.show(mediaTileStateFor(outcome, retryMs === undefined));
    // An expired picture was requested by a tap, so it is checked again even where the tile doesn't retry by itself.
    const checkMs = outcome === 'requested' || (outcome === 'need-key' && persists);
    this.after(checkMs ? mediaKeyRecheckDelayMs(this.checks++) : retryMs, () => void this.fetch());
  }

  /** Shows the picture from this device's store. */
  private async open(): Promise<void> {
    const { attachment, senderId } = this.subject;
    const { client } = this.hosts;
    this.cancelTimer();
    const run = ++this.run;
    this.show('opening');
    const file = await client.fileOf(attachment, senderId);
    if (run !== this.run) return;
    patch(this.view, { file });
    // Only the attempt to read it shows that the browser has deleted it.
    const isGone = !file && !client.isLocal(attachment, senderId);
    if (isGone && this.mayLoad()) void this.fetch();
    else this.show(file ? 'ready' : isGone ? 'placeholder' : 'failed');
  }

  /** Acts on the server's answer about a picture that was requested from other devices. */
  private follow(answer: MediaRequestState): void {
    const step = mediaRequestStep(answer);
    if (step.kind === 'load') this.load();
    else {
      this.show(step.state);
      if (step.state === 'requested') this.after(mediaKeyRecheckDelayMs(this.checks++), this.load);
    }
  }

  /** The picture may have arrived in another way: through another tile, or directly from a phone. */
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
    // `waiting` is no news while the picture is already requested or being loaded.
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
