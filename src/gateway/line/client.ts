import type { Cancel, Clock } from '../../platform/clock';
import { log } from '../../platform/log';
import { abandonSocket, type Socket, type SocketOpener } from '../../platform/socket';
import { MAX_FRAME_BYTES } from '../../vocabulary/limits';
import type { Frame, LiveClient, OutboxEntry } from '../contracts';
import { type FrameSets, PRE_AUTH_TYPES } from './frameSets';
import {
  dedupeOutbox,
  dropSupersededTeardown,
  frameText,
  OUTBOX_MAX_ENTRIES,
  requestKey,
  splitExpiredOutbox,
  tooLongAnswer,
} from './outbox';

export const PING_INTERVAL_MS = 15_000;
/** With the next heartbeat the line counts as dead: 45 seconds without a word. */
export const MISSED_PINGS_LIMIT = 2;
export const LIVENESS_PROBE_MS = 3000;
/** Several parts of the app may find the line silent at once; the first one's new socket gets its chance. */
export const RECONNECT_GUARD_MS = 3000;
export const BACKOFF_START_MS = 1000;
export const BACKOFF_MAX_MS = 30_000;

const PING: Frame = { type: 'ping' };

interface GatewayClientOptions {
  readonly url: string;
  readonly openSocket: SocketOpener;
  readonly clock: Clock;
  readonly frameSets: FrameSets;
  /** Given the whole outbox, oldest first, each time it changes. */
  readonly outboxStore?: { save(entries: readonly OutboxEntry[]): void };
  /** Told of entries that left the outbox without being written. */
  readonly onOutboxDrop?: (entries: readonly OutboxEntry[]) => void;
}

interface LiveWaiter {
  readonly settle: (live: boolean) => void;
  readonly stopTimer: Cancel;
}

interface Probe {
  readonly baseline: number;
  readonly stopTimer: Cancel;
}

/**
 * Owns the one socket to the server: keeps it alive, replaces it when it is lost or silent, and decides for
 * each frame whether it is written now, kept until the connection is authenticated, or dropped.
 */
export class GatewayClient implements LiveClient {
  onMessage: (frame: Frame) => void = () => {};
  onOpen: () => void = () => {};
  onClose: () => void = () => {};

  private readonly clock: Clock;
  private socket: Socket | null = null;
  private shouldReconnect = true;
  private stopBackoff: Cancel | null = null;
  private backoff = BACKOFF_START_MS;
  private lastConnectAt = Number.NEGATIVE_INFINITY;
  private stopHeartbeat: Cancel | null = null;
  private missedPings = 0;
  // Silence means something only from a server that is known to answer pings.
  private pongSeen = false;
  private inboundCount = 0;
  private probe: Probe | null = null;
  private authenticated = false;
  private helloSent = false;
  private noAccount = false;
  private outbox: readonly OutboxEntry[] = [];
  private readonly liveWaiters = new Set<LiveWaiter>();

  constructor(private readonly options: GatewayClientOptions) {
    this.clock = options.clock;
  }

  get isLive(): boolean {
    return this.isOpen && this.authenticated && !this.probeUnanswered;
  }

  get outboxSize(): number {
    return this.outbox.length;
  }

  private get isOpen(): boolean {
    return this.socket?.readyState === 'open';
  }

  private get probeUnanswered(): boolean {
    return this.probe !== null && this.inboundCount === this.probe.baseline;
  }

  connect(): void {
    this.shouldReconnect = true;
    this.open();
  }

  /** Ends the client for good. The saved outbox stays as it is, for the next client to restore. */
  close(): void {
    this.shouldReconnect = false;
    this.outbox = [];
    this.stopTimers();
    this.detachSocket();
    this.settleLiveWaiters(false);
  }

  /** True when the frame was written; false when it was queued, dropped or refused. */
  send(frame: Frame): boolean {
    const text = this.textOf(frame);
    if (text === null) return false;
    const { type } = frame;
    const { ephemeral, dedupeOnFlush } = this.options.frameSets;

    const remaining = dropSupersededTeardown(this.outbox, frame, this.options.frameSets);
    if (remaining !== this.outbox) this.setOutbox(remaining);

    if (this.mayWrite(type) && this.write(text)) {
      if (type === 'hello') {
        this.helloSent = true;
        this.noAccount = !frame.sessionToken && !frame.botToken;
      }
      return true;
    }
    if (this.noAccount || ephemeral.has(type)) return false;
    if (dedupeOnFlush.has(type)) {
      const key = requestKey(frame);
      if (this.outbox.some(({ msg }) => msg.type === type && requestKey(msg) === key)) return false;
    }
    this.keepNewest([...this.outbox, { msg: frame, queuedAt: this.clock.now() }]);
    return false;
  }

  private mayWrite(type: string): boolean {
    if (!this.isOpen) return false;
    if (PRE_AUTH_TYPES.has(type)) return true;
    const { ephemeral, claimBound } = this.options.frameSets;
    const passing = ephemeral.has(type);
    if (this.probeUnanswered && !passing) return false;
    return this.authenticated || (this.helloSent && passing && !claimBound.has(type));
  }

  private write(text: string): boolean {
    try {
      this.socket?.send(text);
      return this.socket !== null;
    } catch {
      return false;
    }
  }

  private textOf(frame: Frame): string | null {
    const text = frameText(frame);
    if (text !== null) return text;
    log.warn(`[gateway] refused a ${frame.type} frame over ${MAX_FRAME_BYTES} bytes`);
    const answer = tooLongAnswer(frame);
    // Senders record their pending row after `send` returns, so the refusal must come later.
    if (answer) this.clock.post(() => this.deliver(answer));
    return null;
  }

  markAuthenticated(): void {
    this.backoff = BACKOFF_START_MS;
    this.authenticated = true;
    if (this.isLive) this.settleLiveWaiters(true);
  }

  markSignedOut(): void {
    this.authenticated = false;
    this.helloSent = false;
    this.noAccount = true;
  }

  /** True as soon as the client is live, false when the time has passed first. */
  awaitLive(ms: number): Promise<boolean> {
    if (this.isLive) return Promise.resolve(true);
    this.verifyLiveness();
    return new Promise((settle) => {
      const stopTimer = this.clock.setTimer(ms, () => {
        this.liveWaiters.delete(waiter);
        settle(false);
      });
      const waiter: LiveWaiter = { settle, stopTimer };
      this.liveWaiters.add(waiter);
    });
  }

  private settleLiveWaiters(live: boolean): void {
    for (const { settle, stopTimer } of this.liveWaiters) {
      stopTimer();
      settle(live);
    }
    this.liveWaiters.clear();
  }

  /** Finds out whether the line still answers, and replaces it when it does not. */
  verifyLiveness(): void {
    if (!this.shouldReconnect || this.probe) return;
    if (!this.isOpen) {
      this.reconnectNow();
      return;
    }
    if (!this.pongSeen) return;
    const stopTimer = this.clock.setTimer(LIVENESS_PROBE_MS, () => {
      const silent = this.probeUnanswered;
      this.probe = null;
      if (silent) this.reconnectNow();
    });
    this.probe = { baseline: this.inboundCount, stopTimer };
    this.send(PING);
  }

  reconnectNow(): void {
    if (!this.shouldReconnect || this.socket?.readyState === 'connecting') return;
    if (this.clock.monotonic() - this.lastConnectAt < RECONNECT_GUARD_MS) return;
    log.warn('[gateway] no server traffic — forcing reconnect');
    this.stopTimers();
    if (this.detachSocket()) this.onClose();
    this.backoff = BACKOFF_START_MS;
    this.open();
  }

  private stopTimers(): void {
    this.stopHeartbeat?.();
    this.stopHeartbeat = null;
    this.stopBackoff?.();
    this.stopBackoff = null;
    this.probe?.stopTimer();
    this.probe = null;
  }

  /** Lets go of the socket without hearing of it again; false when there was none. */
  private detachSocket(): boolean {
    const { socket } = this;
    this.socket = null;
    this.authenticated = false;
    this.helloSent = false;
    if (!socket) return false;
    abandonSocket(socket);
    return true;
  }

  private open(): void {
    this.lastConnectAt = this.clock.monotonic();
    this.authenticated = false;
    this.helloSent = false;
    let socket: Socket;
    try {
      socket = this.options.openSocket(this.options.url);
    } catch {
      this.scheduleReconnect();
      return;
    }
    this.socket = socket;
    socket.onOpen = () => {
      this.startHeartbeat();
      this.onOpen();
      this.send(PING);
    };
    socket.onMessage = (text) => this.receive(text);
    socket.onError = () => socket.close();
    socket.onClose = () => {
      this.stopHeartbeat?.();
      this.stopHeartbeat = null;
      this.authenticated = false;
      this.helloSent = false;
      this.onClose();
      this.scheduleReconnect();
    };
  }

  private receive(text: string): void {
    this.missedPings = 0;
    this.inboundCount++;
    if (this.liveWaiters.size > 0 && this.isLive) this.settleLiveWaiters(true);
    if (this.probe && this.outbox.length > 0) this.flushOutbox();
    let frame: Partial<Frame> | null;
    try {
      frame = JSON.parse(text);
    } catch {
      return;
    }
    if (typeof frame?.type !== 'string') return;
    if (frame.type === 'pong') this.pongSeen = true;
    else this.deliver(frame as Frame);
  }

  private deliver(frame: Frame): void {
    try {
      this.onMessage(frame);
    } catch {
      log.warn(`[gateway] handling a ${frame.type} frame failed`);
    }
  }

  private startHeartbeat(): void {
    this.stopHeartbeat?.();
    this.missedPings = 0;
    this.stopHeartbeat = this.clock.setTicker(PING_INTERVAL_MS, () => {
      if (this.pongSeen && this.missedPings >= MISSED_PINGS_LIMIT) {
        this.reconnectNow();
        return;
      }
      this.send(PING);
      this.missedPings++;
    });
  }

  private scheduleReconnect(): void {
    if (!this.shouldReconnect || this.stopBackoff) return;
    this.stopBackoff = this.clock.setTimer(this.backoff, () => {
      this.stopBackoff = null;
      this.open();
    });
    this.backoff = Math.min(this.backoff * 2, BACKOFF_MAX_MS);
  }

  /** Merges saved entries into the outbox and returns those that found room. */
  restoreOutbox(entries: readonly OutboxEntry[]): OutboxEntry[] {
    const { kept, dropped } = splitExpiredOutbox(entries, this.clock.now());
    this.reportDropped(dropped);
    if (kept.length === 0) {
      if (dropped.length > 0) this.setOutbox(this.outbox);
      return [];
    }
    this.keepNewest([...this.outbox, ...kept].sort((a, b) => a.queuedAt - b.queuedAt));
    return kept.filter((entry) => this.outbox.includes(entry));
  }

  flushOutbox(): void {
    if (this.outbox.length === 0 || !this.isOpen || !this.authenticated) return;
    const { kept: fresh, dropped } = splitExpiredOutbox(this.outbox, this.clock.now());
    // Saved empty before anything is written: a crash in between must not send a message twice.
    this.setOutbox([]);
    this.reportDropped(dropped);
    if (fresh.length === 0) return;

    const { kept, collapsed } = dedupeOutbox(fresh, this.options.frameSets);
    const note = collapsed > 0 ? ` (${collapsed} duplicate request(s) collapsed)` : '';
    log.info(`[gateway] flushing ${kept.length} queued message(s)${note}`);
    for (const [index, { msg }] of kept.entries()) {
      const text = this.textOf(msg);
      if (text === null || this.write(text)) continue;
      this.setOutbox([...kept.slice(index), ...this.outbox]);
      return;
    }
  }

  clearOutbox(): void {
    const dropped = this.outbox;
    this.setOutbox([]);
    this.reportDropped(dropped);
  }

  private keepNewest(entries: readonly OutboxEntry[]): void {
    const excess = Math.max(entries.length - OUTBOX_MAX_ENTRIES, 0);
    this.setOutbox(entries.slice(excess));
    this.reportDropped(entries.slice(0, excess));
  }

  private reportDropped(entries: readonly OutboxEntry[]): void {
    if (entries.length > 0) this.options.onOutboxDrop?.(entries);
  }

  private setOutbox(entries: readonly OutboxEntry[]): void {
    this.outbox = entries;
    try {
      this.options.outboxStore?.save(entries);
    } catch {
      // The outbox in memory goes on without its copy.
    }
  }
}
