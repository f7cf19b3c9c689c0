// What is being fetched into this device's store, for everybody who shows it.
import { createStore, type Readable } from '../../state/store';
import type { Attachment, MediaLoadOutcome } from '../../vocabulary/files/media';
import { withKey, withoutKey } from '../../vocabulary/maps';
import type { LiveBucket, WorkOptions } from '../types';

/** A phone's line brings one screen of pictures soonest when it brings a few at a time. */
const PICTURES_AT_ONCE = 4;

interface Load {
  readonly ending: AbortController;
  readonly isPicture: boolean;
  readonly run: (options: WorkOptions) => Promise<MediaLoadOutcome>;
  readonly settle: (outcome: MediaLoadOutcome) => void;
  readonly outcome: Promise<MediaLoadOutcome>;
  /** How many still want it; a load that waits for its turn goes with the last of them. */
  wanted: number;
  started: boolean;
}

export type FetchOne = (
  attachment: Attachment,
  bucket: LiveBucket,
  options: WorkOptions,
) => Promise<MediaLoadOutcome>;

export class Loads {
  private readonly loads = new Map<string, Load>();
  /** Pictures that wait for their turn. The last asked for is looked at now, and comes first. */
  private waiting: string[] = [];
  private pictures = 0;
  private readonly store = createStore<ReadonlyMap<string, number>>(new Map());

  /** How far each file is, from 0 to 1, in whole hundredths. Pictures come without. */
  readonly progress: Readable<ReadonlyMap<string, number>> = this.store;

  constructor(private readonly fetchOne: FetchOne) {}

  /** Joins a load of the same item. `signal`: this caller no longer wants it. */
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

  /** A new load of the same item may begin at once; this one ends unshared. */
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
