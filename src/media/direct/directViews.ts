import { KeyedTimers } from '../../gateway/line/keyedTimers';
import type { Clock } from '../../platform/clock';
import { createListeners } from '../../platform/listeners';
import { knownEndReason } from '../../vocabulary/files/directTile';
import type { DirectView } from '../types';
import type { DirectSessionEnd } from './directFrames';

/** How long a failure shows when nobody says when the next try is. */
const FAILED_SHOW_MS = 75_000;
const SEND_PAUSE_KEEP_MS = 86_400_000;
const MAX_RETRY_MS = 600_000;
/** The next try may begin a little late. */
const RETRY_MARGIN_MS = 10_000;

const UNKNOWN: DirectView = { progress: null };
const NO_FAILURE = {
  failed: false,
  failReason: null,
  failOwn: false,
  retryAt: null,
} satisfies Partial<DirectView>;

/** Until when a tile counts down to the next try; null when it doesn't. */
export function directCountdownUntil(view: DirectView): number | null {
  const { failed, failReason, state, progress, retryAt = null } = view;
  if (!failed || failReason === 'left') return null;
  const isStalled = state === undefined || state === 'waiting' || state === 'tap';
  return isStalled || (state === 'sending' && progress === null) ? retryAt : null;
}

/** What is shown of each Direct-only item, with marks that go by themselves. */
export class DirectViews {
  private readonly views = new Map<string, DirectView>();
  private readonly changes = createListeners<string>();
  private readonly failures: KeyedTimers;
  private readonly pauses: KeyedTimers;
  /** Hears the id of each item that looks different now. */
  readonly onChange = this.changes.add;

  constructor(private readonly clock: Clock) {
    this.failures = new KeyedTimers(clock);
    this.pauses = new KeyedTimers(clock);
  }

  readonly get = (mediaId: string): DirectView => this.views.get(mediaId) ?? UNKNOWN;

  patch(mediaId: string, fields: Partial<DirectView>): void {
    const view = this.get(mediaId);
    const isNews = Object.entries(fields).some(
      ([key, value]) => !Object.is(view[key as keyof DirectView], value),
    );
    if (!isNews) return;
    this.views.set(mediaId, { ...view, ...fields });
    this.changes.call(mediaId);
  }

  /** The last receive didn't get through. What the server has said of it before still counts. */
  markFailed(mediaId: string, pausedAt: number | null, end?: DirectSessionEnd): void {
    const before = this.get(mediaId);
    const known: Partial<DirectView> = before.failed ? before : NO_FAILURE;
    const reason = knownEndReason(end?.reason);
    const retryAt =
      end?.retryInMs === undefined
        ? (known.retryAt ?? null)
        : this.clock.now() + Math.min(Math.max(end.retryInMs, 0), MAX_RETRY_MS);
    const showMs = retryAt === null ? FAILED_SHOW_MS : retryAt - this.clock.now() + RETRY_MARGIN_MS;
    this.failures.start(mediaId, showMs, () => this.patch(mediaId, NO_FAILURE));
    this.patch(mediaId, {
      state: 'waiting',
      progress: null,
      eta: null,
      failed: true,
      failReason: reason ?? known.failReason ?? null,
      failOwn: reason ? end?.holderOwn === true : known.failOwn === true,
      retryAt,
      pausedAt,
    });
  }

  clearFailure(mediaId: string, fields?: Partial<DirectView>): void {
    this.failures.stop(mediaId);
    if (fields || this.get(mediaId).failed) {
      this.patch(mediaId, { ...fields, ...NO_FAILURE, pausedAt: null });
    }
  }

  /** A send stopped halfway; the receiver goes on from there some time. */
  markSendPaused(mediaId: string, at: number): void {
    this.pauses.start(mediaId, SEND_PAUSE_KEEP_MS, () => this.patch(mediaId, { sendPausedAt: null }));
    this.patch(mediaId, { sendPausedAt: at });
  }

  clearSendPaused(mediaId: string): void {
    this.pauses.stop(mediaId);
    if (this.get(mediaId).sendPausedAt) this.patch(mediaId, { sendPausedAt: null });
  }

  /** Drops what nobody looks at. */
  keep(isKept: (mediaId: string) => boolean): void {
    for (const mediaId of [...this.views.keys()]) {
      if (isKept(mediaId)) continue;
      this.failures.stop(mediaId);
      this.pauses.stop(mediaId);
      this.views.delete(mediaId);
      this.changes.call(mediaId);
    }
  }

  [Symbol.iterator]() {
    return [...this.views][Symbol.iterator]();
  }
}
