import type { Send } from '../../gateway/line/sentFrames';
import { createSynchroniser, type Handlers } from '../../gateway/synchroniser';
import { type Clock, pause } from '../../platform/clock';
import { log } from '../../platform/log';
import type { ConversationRef } from '../../vocabulary/chat/places';
import { isSha256, MEDIA_ID_RE } from '../../vocabulary/files/mediaFiles';
import { remember } from '../../vocabulary/maps';
import type { directSends } from '../sends';
import type { DirectOffer, DirectSyncApi } from '../types';
import { type DirectSession, type DirectState, directFrames } from './directFrames';
import type { CloseOptions, DirectHost, DirectRun } from './directHost';
import { createStatusQueue } from './directStatus';
import { DirectViews } from './directViews';
import { type SteadyProgress, steadyProgress } from './steadyProgress';

/**
 * For this long after the sign-in the list of friends may be missing, so an offer is judged a second time before it is
 * declined.
 */
const STARTUP_GRACE_MS = 15_000;
const STARTUP_SETTLE_MS = 2500;
const MAX_ROOMS = 500;
const MAX_UNKEEPABLE = 500;

type Outcome = 'delivered' | 'failed' | 'gone' | 'declined';

interface Running {
  readonly session: DirectSession;
  readonly run: DirectRun;
  readonly progress: SteadyProgress;
  fraction: number;
  eta: number | null;
}

interface DirectSyncOptions {
  readonly send: Send<typeof directSends>;
  readonly clock: Clock;
  readonly host: DirectHost;
}

/** Hands Direct-only items from device to device when the server brings them together. */
export function createDirectSync({ send, clock, host }: DirectSyncOptions) {
  const views = new DirectViews(clock);
  const status = createStatusQueue(send, clock);
  const watches = new Map<string, { count: number; conversationRef: ConversationRef }>();
  /** Transfers in progress, by room id. */
  const running = new Map<string, Running>();
  const failedRooms = new Map<string, true>();
  const endedRooms = new Map<string, true>();
  const deleted = new Set<string>();
  /**
   * Ids of items that arrived but failed their check or were refused by the store. They are declined until the person
   * asks for them.
   */
  const unkeepable = new Map<string, true>();
  let autoAccept: ((offer: DirectOffer) => boolean) | null = null;
  /** Replaced after each reconnect: for the server, sessions of the earlier connection have ended. */
  let life = {};
  let authedAt = Number.NEGATIVE_INFINITY;

  host.onPartialsCleared(() => {
    for (const [mediaId, { pausedAt }] of views) if (pausedAt) views.patch(mediaId, { pausedAt: null });
  });

  const report = ({ mediaId, roomId }: DirectSession, outcome: Outcome) =>
    void send({ type: 'media-direct-done', mediaId, roomId, outcome });

  const runsOf = (mediaId: string) =>
    [...running.values()].filter(({ session }) => session.mediaId === mediaId);

  /** Shows the progress of the slowest receiver: an item may go to several devices at once. */
  function showServing(mediaId: string): void {
    const slowest = runsOf(mediaId)
      .filter(({ session }) => session.role === 'send')
      .sort((a, b) => a.fraction - b.fraction)[0];
    views.patch(mediaId, { serving: slowest?.fraction ?? null, servingEta: slowest?.eta ?? null });
  }

  function notePause({ session, fraction }: Running): void {
    if (session.role === 'send' && session.toOwn === false && fraction > 0 && fraction < 1) {
      views.markSendPaused(session.mediaId, fraction);
    }
  }

  function forget(one: Running): void {
    running.delete(one.session.roomId);
    one.progress.stop();
    if (one.session.role === 'send') showServing(one.session.mediaId);
  }

  function close(one: Running, options: CloseOptions): void {
    forget(one);
    one.run.close(options);
  }

  function closeAll(options: CloseOptions): void {
    life = {};
    for (const one of [...running.values()]) {
      notePause(one);
      close(one, options);
    }
  }

  /** Runs a transfer and waits for its end. Gives null for a success, "closed" when something else has closed it. */
  async function follow(session: DirectSession, open: (progress: SteadyProgress) => DirectRun) {
    const { mediaId, roomId, bytes, role } = session;
    const progress = steadyProgress(clock, bytes, (fraction, eta) => {
      Object.assign(own, { fraction, eta });
      if (role === 'send') showServing(mediaId);
      else views.patch(mediaId, { progress: fraction, eta });
    });
    const own: Running = { session, run: open(progress), progress, fraction: 0, eta: null };
    running.set(roomId, own);
    if (role === 'send') showServing(mediaId);
    const failure = await own.run.ended;
    if (running.get(roomId) !== own) return 'closed';
    if (failure === 'connection') notePause(own);
    forget(own);
    return failure;
  }

  async function serve(session: DirectSession): Promise<void> {
    if (session.toOwn === false) views.clearSendPaused(session.mediaId);
    const failure = await follow(session, (progress) => host.openSend(session, progress.report));
    if (failure && failure !== 'closed') report(session, 'failed');
  }

  async function receive(session: DirectSession): Promise<void> {
    const { mediaId, roomId } = session;
    views.clearFailure(mediaId, { state: 'sending', progress: 0, eta: null });
    const failure = await follow(session, (progress) => host.openReceive(session, progress.report));
    if (failure === 'closed') return;
    if (!failure) {
      report(session, 'delivered');
      views.clearFailure(mediaId, { state: 'delivered', progress: null, eta: null });
      return;
    }
    if (failure === 'hash-mismatch') remember(unkeepable, mediaId, true, MAX_UNKEEPABLE);
    remember(failedRooms, roomId, true, MAX_ROOMS);
    report(session, 'failed');
    views.markFailed(mediaId, host.keptFraction(mediaId));
  }

  function decline(session: DirectSession, state: 'tap' | 'phone-too-large'): void {
    report(session, 'declined');
    views.clearFailure(session.mediaId, { state, progress: null });
  }

  /** Whether the item may be received. If it is declined, the server and the tile have been told. */
  async function admits(session: DirectSession, isStale: () => boolean): Promise<boolean> {
    const { mediaId, kind, requested } = session;
    const obstacle = host.obstacleTo(session);
    if (obstacle) {
      decline(session, obstacle === 'too-large' ? 'phone-too-large' : 'tap');
      return false;
    }
    if (requested) {
      unkeepable.delete(mediaId);
      return true;
    }
    const isWelcome = () => kind !== 'file' && !unkeepable.has(mediaId) && autoAccept?.(session) === true;
    if (isWelcome()) return true;
    if (kind !== 'file' && clock.monotonic() - authedAt < STARTUP_GRACE_MS) {
      await pause(clock, STARTUP_SETTLE_MS);
      if (isStale()) return false;
      if (isWelcome()) return true;
    }
    if (kind === 'file' || autoAccept) {
      decline(session, 'tap');
      return false;
    }
    report(session, 'failed');
    views.clearFailure(mediaId, { state: 'waiting', progress: null });
    return false;
  }

  async function begin(session: DirectSession): Promise<void> {
    const { roomId, mediaId, role, sha256, bytes } = session;
    if (running.has(roomId)) return;
    if (!MEDIA_ID_RE.test(mediaId) || !isSha256(sha256) || !Number.isSafeInteger(bytes) || bytes <= 0) {
      report(session, 'failed');
      return;
    }
    const born = life;
    const isStale = () =>
      life !== born || deleted.has(mediaId) || endedRooms.has(roomId) || running.has(roomId);
    const isHere = await host.hasLocal(session).catch(() => false);
    if (isStale()) return;
    if (role === 'send') {
      if (isHere) await serve(session);
      else report(session, 'gone');
    } else if (isHere) {
      report(session, 'delivered');
      views.clearFailure(mediaId, { state: 'delivered', progress: null, eta: null });
    } else if (await admits(session, isStale)) await receive(session);
  }

  /** Nobody may receive this item any more: ends its transfers and deletes what was received of it. */
  function end(mediaId: string): void {
    for (const one of runsOf(mediaId)) close(one, { keep: false });
    host.discardPartial(mediaId);
  }

  function takeState({ mediaId, state, delivery }: DirectState): void {
    const isOver = state === 'deleted' || state === 'not-allowed' || state === 'unservable';
    if (isOver) end(mediaId);
    const isRunning = runsOf(mediaId).some(({ session }) => session.role === 'receive');
    views.patch(mediaId, {
      state: isRunning && state === 'waiting' ? 'sending' : state,
      progress: isRunning ? (views.get(mediaId).progress ?? 0) : null,
      ...(delivery && { delivery }),
    });
    const isDelivered = delivery && delivery.length > 0 && delivery.every(({ delivered }) => delivered);
    if (isOver || isDelivered) views.clearSendPaused(mediaId);
  }

  const unsent = ({ mediaIds = [] }: { readonly mediaIds?: readonly string[] }) => {
    for (const mediaId of mediaIds) {
      deleted.add(mediaId);
      end(mediaId);
      views.clearSendPaused(mediaId);
      views.patch(mediaId, { state: 'deleted', progress: null });
    }
  };

  const api: DirectSyncApi = {
    watchDirect(mediaId, conversationRef) {
      const watch = watches.get(mediaId) ?? { count: 0, conversationRef };
      watches.set(mediaId, watch);
      watch.count++;
      watch.conversationRef = conversationRef;
      if (watch.count === 1 || !views.get(mediaId).state) status.ask(mediaId, conversationRef);
      return () => {
        watch.count--;
        if (watch.count === 0) watches.delete(mediaId);
      };
    },
    wantDirect(mediaId, conversationRef) {
      if (views.get(mediaId).state === 'tap') views.clearFailure(mediaId);
      // The request wasn't sent, so no reply will change the state.
      if (!send({ type: 'media-direct-want', conversationRef, mediaId })) {
        views.patch(mediaId, { state: 'retry' });
      }
    },
    directView: views.get,
    onDirect: views.onChange,
    setDirectAutoAccept(rule) {
      autoAccept = rule;
    },
  };

  const handlers: Handlers<typeof directFrames> = {
    'auth-ok'() {
      closeAll({ keep: true });
      authedAt = clock.monotonic();
      views.keep((mediaId) => watches.has(mediaId));
      for (const [mediaId, { progress }] of views) {
        if (progress !== null) {
          views.patch(mediaId, { progress: null, eta: null, pausedAt: host.keptFraction(mediaId) });
        }
      }
      for (const [mediaId, { conversationRef }] of watches) status.ask(mediaId, conversationRef);
    },
    'media-session'(session) {
      begin(session).catch((error) => {
        log.warn('[direct] session failed to start:', error);
        report(session, 'failed');
        if (session.role === 'receive') {
          remember(failedRooms, session.roomId, true, MAX_ROOMS);
          views.markFailed(session.mediaId, host.keptFraction(session.mediaId));
        }
      });
    },
    'media-session-end'(ending) {
      const { roomId, mediaId, reason, retryInMs } = ending;
      remember(endedRooms, roomId, true, MAX_ROOMS);
      const one = running.get(roomId);
      if (one?.session.mediaId !== mediaId) {
        // This device noticed the failure first; this frame adds when the next try is.
        if (retryInMs !== undefined && failedRooms.has(roomId) && views.get(mediaId).failed) {
          views.markFailed(mediaId, host.keptFraction(mediaId), ending);
        }
        return;
      }
      if (reason === 'left') notePause(one);
      close(one, { keep: true });
      if (one.session.role === 'receive') views.markFailed(mediaId, host.keptFraction(mediaId), ending);
    },
    'media-direct-state': takeState,
    'dm-deleted': unsent,
    'group-deleted': unsent,
    'channel-deleted': unsent,
  };

  return createSynchroniser({
    api: { get: () => api, subscribe: () => () => {} },
    frames: directFrames,
    handlers,
    reset() {
      closeAll({ keep: false });
      status.clear();
      deleted.clear();
      endedRooms.clear();
      unkeepable.clear();
      views.keep(() => false);
    },
    dispose: () => closeAll({ keep: true }),
  });
}
