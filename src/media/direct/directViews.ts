import { KeyedTimers } from '../../gateway/line/keyedTimers';
import type { Clock } from '../../platform/clock';
import { createListeners } from '../../platform/listeners';
import { patched } from '../../state/store';
import { knownEndReason } from '../../vocabulary/files/directTile';
import type { DirectView } from '../types';
import type { DirectSessionEnd } from './directFrames';

/** How long a failure is shown when the server doesn't say when the next try is. */
const FAILED_SHOW_MS = 75_000;
const SEND_PAUSE_KEEP_MS = 86_400_000;
const MAX_RETRY_MS = 600_000;
/** The next try may begin a little later than announced. */
const RETRY_MARGIN_MS = 10_000;

const UNKNOWN: DirectView = { progress: null };
const NO_FAILURE = {
  failed: false,
  failReason: null,
  failOwn: false,
  retryAt: null,
} satisfies Partial<DirectView>;

/** Until when a tile counts down to the next try, in ms since 1970; null when it doesn't. */
export function directCountdownUntil(view: DirectView): number | null {
  const { failed, failReason, state, progress, retryAt = null } = view;
  if (!failed || failReason === 'left') return null;
  const isStalled = state === undefined || state === 'waiting' || state === 'tap';
  return isStalled || (state === 'sending' && progress === null) ? retryAt : null;
}

/** What is shown of each Direct-only item. Marks of failures and pauses disappear after a while. */
export class DirectViews {
  private readonly views = new Map<string, DirectView>();
  private readonly changes = createListeners<string>();
  private readonly failures: KeyedTimers;
  private readonly pauses: KeyedTimers;
  /** Calls the listener with the id of each item whose view has changed. */
  readonly onChange = this.changes.add;

  constructor(private readonly clock: Clock) {
    this.failures = new KeyedTimers(clock);
    this.pauses = new KeyedTimers(clock);
  }

  readonly get = (mediaId: string): DirectView => this.views.get(mediaId) ?? UNKNOWN;

  patch(mediaId: string, fields: Partial<DirectView>): void {
    const before = this.get(mediaId);
    const view = patched(before, fields);
    if (view === before) return;
    this.views.set(mediaId, view);
    this.changes.call(mediaId);
  }

  /** Shows that the last receive failed. Where `end` says nothing, what an earlier one said still counts. */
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

  /** A send stopped halfway; it can resume when the receiver is back. */
  markSendPaused(mediaId: string, at: number): void {
    this.pauses.start(mediaId, SEND_PAUSE_KEEP_MS, () => this.patch(mediaId, { sendPausedAt: null }));
    this.patch(mediaId, { sendPausedAt: at });
  }

  clearSendPaused(mediaId: string): void {
    this.pauses.stop(mediaId);
    if (this.get(mediaId).sendPausedAt) this.patch(mediaId, { sendPausedAt: null });
  }

  /** Drops the views of all other items. */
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
