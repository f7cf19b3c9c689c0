// Downloads into this device's store, shared by all who show the same item.
import { createStore, type Readable } from '../../state/store';
import type { Attachment, MediaLoadOutcome } from '../../vocabulary/files/media';
import { withKey, withoutKey } from '../../vocabulary/maps';
import type { LiveBucket, WorkOptions } from '../types';

/** A phone's connection brings a screen of pictures soonest with a few downloads at a time. */
const PICTURES_AT_ONCE = 4;

interface Load {
  readonly ending: AbortController;
  readonly isPicture: boolean;
  readonly run: (options: WorkOptions) => Promise<MediaLoadOutcome>;
  readonly settle: (outcome: MediaLoadOutcome) => void;
  readonly outcome: Promise<MediaLoadOutcome>;
  /** How many callers still need it. A download that hasn't begun is dropped when the last of them leaves. */
  wanted: number;
  started: boolean;
}

type FetchOne = (
  attachment: Attachment,
  bucket: LiveBucket,
  options: WorkOptions,
) => Promise<MediaLoadOutcome>;

export class Loads {
  private readonly loads = new Map<string, Load>();
  /** Ids of the pictures that wait for a download. The last one requested is on the screen now, and comes first. */
  private waiting: string[] = [];
  private pictures = 0;
  private readonly store = createStore<ReadonlyMap<string, number>>(new Map());

  /** Progress of each file, from 0 to 1 in steps of 0.01, by media id. Pictures have none. */
  readonly progress: Readable<ReadonlyMap<string, number>> = this.store;

  constructor(private readonly fetchOne: FetchOne) {}

  /** Shares the download with earlier callers for the same item. `signal`: this caller no longer needs it. */
  ensure(attachment: Attachment, bucket: LiveBucket, signal?: AbortSignal): Promise<MediaLoadOutcome> {
    if (signal?.aborted) return Promise.resolve({ outcome: 'cancelled' });
    const { mediaId } = attachment;
    const load = this.loads.get(mediaId) ?? this.add(attachment, bucket);
    load.wanted++;
    signal?.addEventListener('abort', () => this.leave(mediaId, load), { once: true });
    if (load.isPicture && !load.started) {
      this.waiting = [...this.waiting.filter((id) => id !== mediaId), mediaId];
    }
    this.startNext();
    return load.outcome;
  }

  cancel(mediaId: string): void {
    const load = this.loads.get(mediaId);
    if (load) this.drop(mediaId, load);
  }

  cancelAll(): void {
    for (const mediaId of [...this.loads.keys()]) this.cancel(mediaId);
  }

  private add(attachment: Attachment, bucket: LiveBucket): Load {
    const { mediaId, kind } = attachment;
    const ending = new AbortController();
    let settle: Load['settle'] = () => {};
    const outcome = new Promise<MediaLoadOutcome>((resolve) => {
      settle = resolve;
    });
    const run = (options: WorkOptions) => this.fetchOne(attachment, bucket, options);
    const load: Load = {
      ending,
      isPicture: kind === 'image',
      run,
      settle,
      outcome,
      wanted: 0,
      started: false,
    };
    this.loads.set(mediaId, load);
    if (!load.isPicture) void this.start(mediaId, load);
    return load;
  }

  private leave(mediaId: string, load: Load): void {
    load.wanted--;
    if (load.wanted === 0 && !load.started) this.drop(mediaId, load);
  }

  /** Forgets the download before it has ended, so that the same item can be requested again at once. */
  private drop(mediaId: string, load: Load): void {
    this.forget(mediaId, load);
    load.ending.abort();
    load.settle({ outcome: 'cancelled' });
  }

  private forget(mediaId: string, load: Load): void {
    if (this.loads.get(mediaId) !== load) return;
    this.loads.delete(mediaId);
    this.waiting = this.waiting.filter((id) => id !== mediaId);
    this.store.set(withoutKey(this.store.get(), mediaId));
  }

  private startNext(): void {
    while (this.pictures < PICTURES_AT_ONCE) {
      const mediaId = this.waiting.pop();
      const load = mediaId === undefined ? undefined : this.loads.get(mediaId);
      if (!load) return;
      this.pictures++;
      void this.start(mediaId!, load).finally(() => {
        this.pictures--;
        this.startNext();
      });
    }
  }

  private async start(mediaId: string, load: Load): Promise<void> {
    load.started = true;
    const report = (fraction: number) => {
      if (this.loads.get(mediaId) === load) {
        this.store.set(withKey(this.store.get(), mediaId, Math.floor(fraction * 100) / 100));
      }
    };
    if (!load.isPicture) report(0);
    const { signal } = load.ending;
    const outcome = await load.run(load.isPicture ? { signal } : { signal, onProgress: report });
    this.forget(mediaId, load);
    load.settle(outcome);
  }
}
