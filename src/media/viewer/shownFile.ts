import { createStore, type Readable } from '../../state/store';
import type { Attachment, MediaLoadOutcome } from '../../vocabulary/files/media';
import { type FileCardState, fileCardStateFor } from '../../vocabulary/files/mediaTexts';
import type { MediaClient } from '../client/mediaClient';
import type { LocalMediaStore, MediaSyncApi, Unsubscribe } from '../types';

export interface FileHosts {
  readonly client: Pick<MediaClient, 'ensure' | 'cancel' | 'isLocal' | 'loadsByItself' | 'progress'>;
  readonly sync: Pick<MediaSyncApi, 'onKeysArrived'>;
  readonly store: Pick<LocalMediaStore, 'ready' | 'subscribe'>;
}

/** The state of one file or video in one place on the screen. */
export class ShownFile implements Readable<FileCardState> {
  private readonly state = createStore<FileCardState>('idle');
  private ways: readonly Unsubscribe[] = [];
  /** Aborts when the file leaves the screen. */
  private showing = new AbortController();
  /** The number of the current download; results of earlier ones are ignored. */
  private run = 0;

  readonly get = this.state.get;
  readonly subscribe = this.state.subscribe;

  constructor(
    private readonly attachment: Attachment,
    private readonly senderId: string,
    private readonly hosts: FileHosts,
  ) {}

  /**
   * To be called when the file comes onto the screen; gives the function for when it leaves. A download goes on after
   * that.
   */
  start = (): (() => void) => {
    const { client, sync, store } = this.hosts;
    this.showing = new AbortController();
    this.ways = [
      store.subscribe(this.follow),
      client.progress.subscribe(this.follow),
      sync.onKeysArrived((mediaIds) => {
        const isMeant = mediaIds === null || mediaIds.includes(this.attachment.mediaId);
        if (isMeant && this.get() === 'waiting-key') void this.download();
      }),
    ];
    this.state.set('idle');
    this.follow();
    const { signal } = this.showing;
    void store.ready.then(() => {
      if (signal.aborted) return;
      this.follow();
      if (this.get() === 'idle' && client.loadsByItself(this.attachment, this.senderId)) void this.download();
    });
    return () => {
      for (const leave of this.ways) leave();
      this.showing.abort();
      this.run++;
    };
  };

  download = async (): Promise<void> => {
    const run = ++this.run;
    this.state.set('downloading');
    const { outcome } = await this.hosts.client
      .ensure(this.attachment, this.senderId)
      .catch((): MediaLoadOutcome => ({ outcome: 'failed' }));
    if (run === this.run) this.state.set(fileCardStateFor(outcome));
  };

  cancel = (): void => this.hosts.client.cancel(this.attachment.mediaId);

  /** The file may have been downloaded through another place that shows it, and the person may have deleted it. */
  private follow = (): void => {
    const { client } = this.hosts;
    const state = this.get();
    if (client.isLocal(this.attachment, this.senderId)) {
      this.run++;
      this.state.set('ready');
    } else if (state === 'ready') this.state.set('idle');
    else if (state !== 'downloading' && client.progress.get().has(this.attachment.mediaId))
      void this.download();
  };
}
