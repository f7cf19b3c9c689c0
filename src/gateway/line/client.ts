import type { Cancel, Clock } from '../../platform/clock';
import { logFault } from '../../platform/faults';
import { log } from '../../platform/log';
import { abandonSocket, type Socket, type SocketOpener } from '../../platform/socket';
import { MAX_FRAME_BYTES } from '../../vocabulary/limits';
import type { Frame, KeptSends, LiveClient, OutboxEntry } from '../contracts';
import type { Unheard } from '../unheard';
import { Outbox } from './outbox';
import { frameText, tooLongAnswer } from './outboxRules';
import type { SentFrames } from './sentFrames';

const PING_INTERVAL_MS = 15_000;
/**
 * After this many unanswered pings, the next heartbeat replaces the connection: 45 seconds without a frame. Opening one
 * may take as long, as slow lines need it.
 */
const MISSED_PINGS_LIMIT = 2;
/** A probe must be answered within this time, or twice the time of the last answer: slow lines are not dead. */
const LIVENESS_PROBE_MS = 3000;
/** A younger socket is not replaced: several parts of the app may report the same dead connection at once. */
const RECONNECT_GUARD_MS = 3000;
/** A socket that has been connecting for longer may have been lost on a network that is no longer in use. */
const STUCK_AFTER_MS = 15_000;
const BACKOFF_START_MS = 1000;
const BACKOFF_MAX_MS = 30_000;

const PING: Frame = { type: 'ping' };
/** Frame types that are written as soon as the socket is open. */
const BEFORE_SIGN_IN: ReadonlySet<string> = new Set(['hello', 'ping']);

interface GatewayClientOptions {
  readonly url: string;
  readonly openSocket: SocketOpener;
  readonly clock: Clock;
  readonly sentFrames: SentFrames;
  readonly unheard?: Unheard;
  /** Given the whole outbox, oldest first, each time it changes. */
  readonly outboxStore?: { save(entries: readonly OutboxEntry[]): void };
  /** Called with entries that will no longer be sent automatically. */
  readonly onOutboxDrop?: (entries: readonly OutboxEntry[]) => void;
  /** Called when a change by the person has to wait for the connection. */
  readonly onChangeKept?: () => void;
  /** Called when a change by the person was dropped: it had waited too long, or the outbox was full. */
  readonly onChangeLost?: () => void;
  /** Called when the connection breaks before the server confirmed a change that must not be repeated. */
  readonly onChangeInDoubt?: () => void;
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
  /** When each unanswered ping of this connection was written; the server answers them in order. */
  private pingedAt: number[] = [];
  private roundTripMs = 0;
  private probe: Probe | null = null;
  private authenticated = false;
  private helloSent = false;
  private noAccount = false;
  private readonly outbox: Outbox;
  private readonly liveWaiters = new Set<LiveWaiter>();

  constructor(private readonly options: GatewayClientOptions) {
    const { clock, sentFrames, unheard, outboxStore: store } = options;
    const { onOutboxDrop: onDrop, onChangeLost: onLost, onChangeInDoubt: onDoubt } = options;
    this.clock = clock;
    this.outbox = new Outbox({ clock, sentFrames, unheard, store, onDrop, onLost, onDoubt });
  }

  get isLive(): boolean {
    return this.isOpen && this.authenticated && !this.probeUnanswered;
  }

  get outboxSize(): number {
    return this.outbox.waiting;
  }

  /** Entries that still wait to be settled, failed texts included. */
  get openSends(): readonly OutboxEntry[] {
    return this.outbox.open;
  }

  get holdsChanges(): boolean {
    return this.outbox.holdsChanges;
  }

  /** Each change to a text flushes the outbox: later texts of its conversation may have waited for it. */
  readonly sends: KeptSends = {
    writtenAt: (nonce) => this.outbox.writtenAt(nonce),
    settle: (nonce) => this.afterwardsFlush(() => this.outbox.settle(nonce)),
    fail: (nonce, reason) => this.afterwardsFlush(() => this.outbox.fail(nonce, reason)),
    neverArrived: (nonce) => this.afterwardsFlush(() => this.outbox.neverArrived(nonce)),
  };

  private afterwardsFlush(change: () => void): void {
    change();
    if (this.isLive) this.flushOutbox();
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
    this.outbox.forget();
    this.stopTimers();
    this.detachSocket();
    this.settleLiveWaiters(false);
  }

  /** True when the frame was written; false when it was queued, dropped or refused. */
  send(frame: Frame): boolean {
    const text = this.textOf(frame);
    if (text === null) return false;
    const { type } = frame;
    this.outbox.dropReplaced(frame);

    if (this.mayWrite(type) && !this.outbox.mustWait(frame) && this.write(text)) {
      this.outbox.wrote(frame);
      if (type === 'ping') this.pingedAt.push(this.clock.monotonic());
      if (type === 'hello') {
        this.helloSent = true;
        this.noAccount = !frame.sessionToken && !frame.botToken;
      }
      this.askForProof();
      return true;
    }
    if (this.noAccount || this.options.sentFrames.of(type).without === 'now') return false;
    this.outbox.add(frame);
    // While the connection is being probed, nothing is reported: the frame may go out in a moment.
    if (!this.probe && this.outbox.isChange(frame)) this.options.onChangeKept?.();
    return false;
  }

  private askForProof(): void {
    if (this.outbox.needsPing) this.send(PING);
  }

  private mayWrite(type: string): boolean {
    if (!this.isOpen) return false;
    if (BEFORE_SIGN_IN.has(type)) return true;
    const { without, signedIn } = this.options.sentFrames.of(type);
    const passing = without === 'now';
    if (this.probeUnanswered && !passing) return false;
    return this.authenticated || (this.helloSent && passing && !signedIn);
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

  /** `confirmsAll`: the server echoes the nonces of all texts, not only those of direct messages. */
  markAuthenticated(confirmsAll = true): void {
    this.backoff = BACKOFF_START_MS;
    this.authenticated = true;
    this.outbox.setConfirmsAll(confirmsAll);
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

  /** Probes the connection, and replaces it when the server does not answer. */
  verifyLiveness(): void {
    // An answered probe doesn't prevent a new one: the connection may have died since.
    if (!this.shouldReconnect || this.probeUnanswered) return;
    if (!this.isOpen) {
      this.reconnectNow();
      return;
    }
    if (!this.pongSeen) return;
    this.probe?.stopTimer();
    const patience = Math.max(LIVENESS_PROBE_MS, 2 * this.roundTripMs);
    const stopTimer = this.clock.setTimer(patience, () => {
      const silent = this.probeUnanswered;
      this.probe = null;
      if (!silent) return;
      if (this.outbox.holdsChanges) this.options.onChangeKept?.();
      this.reconnectNow();
    });
    this.probe = { baseline: this.inboundCount, stopTimer };
    this.send(PING);
  }

  /**
   * Reconnects without the usual wait: attempts that failed or got stuck for lack of a network say nothing about the
   * server.
   */
  networkReturned(): void {
    this.backoff = BACKOFF_START_MS;
    const isStuck = this.isConnecting && this.sinceConnect >= STUCK_AFTER_MS;
    if (this.stopBackoff || isStuck) this.replaceSocket();
    else this.verifyLiveness();
  }

  reconnectNow(): void {
    if (!this.shouldReconnect || this.isConnecting || this.sinceConnect < RECONNECT_GUARD_MS) return;
    this.replaceSocket();
  }

  private get isConnecting(): boolean {
    return this.socket?.readyState === 'connecting';
  }

  private get sinceConnect(): number {
    return this.clock.monotonic() - this.lastConnectAt;
  }

  private replaceSocket(): void {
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

  /** Drops the socket and ignores its later events; false when there was none. */
  private detachSocket(): boolean {
    const { socket } = this;
    this.socket = null;
    this.lineLost();
    if (!socket) return false;
    abandonSocket(socket);
    return true;
  }

  private lineLost(): void {
    this.authenticated = false;
    this.helloSent = false;
    this.outbox.lineLost();
  }

  private open(): void {
    this.lastConnectAt = this.clock.monotonic();
    this.pingedAt = [];
    this.lineLost();
    let socket: Socket;
    try {
      socket = this.options.openSocket(this.options.url);
    } catch {
      this.scheduleReconnect();
      return;
    }
    this.socket = socket;
    this.startHeartbeat();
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
      this.lineLost();
      this.onClose();
      this.scheduleReconnect();
    };
  }

  private receive(text: string): void {
    this.missedPings = 0;
    this.inboundCount++;
    if (this.liveWaiters.size > 0 && this.isLive) this.settleLiveWaiters(true);
    if (this.probe) this.flushOutbox();
    let frame: Partial<Frame> | null;
    try {
      frame = JSON.parse(text);
    } catch {
      return;
    }
    if (typeof frame?.type !== 'string') return;
    if (frame.type === 'pong') {
      this.pongSeen = true;
      const now = this.clock.monotonic();
      this.roundTripMs = now - (this.pingedAt.shift() ?? now);
      this.outbox.ponged();
    } else this.deliver(frame as Frame);
  }

  private deliver(frame: Frame): void {
    try {
      this.onMessage(frame);
    } catch (error) {
      logFault(`[gateway] handling a ${frame.type} frame failed`, error);
    }
  }

  /** Whether silence means that the connection is dead. Not all servers answer pings, but all answer a sign-in. */
  private get mustAnswer(): boolean {
    const isSigningIn = this.helloSent && !this.noAccount && !this.authenticated;
    return this.isConnecting || isSigningIn || this.pongSeen;
  }

  private startHeartbeat(): void {
    this.stopHeartbeat?.();
    this.missedPings = 0;
    this.stopHeartbeat = this.clock.setTicker(PING_INTERVAL_MS, () => {
      if (this.mustAnswer && this.missedPings >= MISSED_PINGS_LIMIT) {
        this.replaceSocket();
        return;
      }
      this.send(PING);
      this.missedPings++;
      this.afterwardsFlush(() => this.outbox.heartbeat());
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

  /** Adds the entries that an earlier run of the app saved. */
  restoreOutbox(entries: readonly OutboxEntry[]): void {
    this.outbox.restore(entries);
  }

  flushOutbox(): void {
    if (!this.isOpen || !this.authenticated) return;
    this.outbox.flush((frame) => {
      const text = this.textOf(frame);
      return text === null || this.write(text);
    });
    this.askForProof();
  }

  clearOutbox(): void {
    this.outbox.clear();
  }

  /** Empties the outbox in memory; the saved copy stays for the person's next sign-in. */
  leaveOutbox(): void {
    this.outbox.forget();
  }
}
