import type { Cancel, Clock } from '../../platform/clock';
import { log } from '../../platform/log';
import { abandonSocket, type Socket, type SocketOpener } from '../../platform/socket';
import { jsonObject } from '../../vocabulary/jsonObject';
import type { Frame } from '../contracts';

/** After this many pings without any frame from the server, the next heartbeat replaces the socket. */
const MISSED_PINGS_LIMIT = 2;
/** A slow line may need as long to open a socket. Looked at with each heartbeat, so the gateway gives it 45 seconds. */
const OPENED_BY_MS = 44_000;
/** A socket that has been connecting for longer may have been lost on a network that is no longer in use. */
const STUCK_AFTER_MS = 15_000;
/** A younger socket is not replaced: several parts of the app may report the same dead connection at once. */
const RECONNECT_GUARD_MS = 3000;
/** Slow lines, which are not dead, get longer: twice the time of the last answer or, before any, the time to open. */
const ANSWERED_BY_MS = 3000;

const PING = JSON.stringify({ type: 'ping' });

export interface ReconnectingSocketOptions {
  /** Stands before its lines in the log. */
  readonly name: string;
  readonly url: string;
  readonly openSocket: SocketOpener;
  readonly clock: Clock;
  readonly pingIntervalMs: number;
  /** The wait before a lost socket is opened again doubles with each attempt, up to the longest. */
  readonly firstRetryMs: number;
  readonly longestRetryMs: number;
  /** Whether the server's silence means that the socket is dead, even if it has never answered a ping. */
  readonly mustAnswer?: () => boolean;
}

/** A connection to the server that carries frames, and opens a new socket whenever one is lost or falls silent. */
export class ReconnectingSocket {
  onOpen: () => void = () => {};
  onFrame: (frame: Frame) => void = () => {};
  /** `unanswered`: an answer was still awaited. */
  onClose: (unanswered: boolean) => void = () => {};
  /** Called when an awaited answer has come, before its frame is handed on. */
  onAnswer: () => void = () => {};
  onPing: () => void = () => {};
  onPong: () => void = () => {};
  onHeartbeat: () => void = () => {};

  private readonly clock: Clock;
  private socket: Socket | null = null;
  private isWanted = false;
  private retryMs: number;
  private stopRetry: Cancel | null = null;
  private stopHeartbeat: Cancel | null = null;
  private stopWaiting: Cancel | null = null;
  // Times are those of the monotonic clock: the person may set the phone's clock.
  private lastOpenAt = Number.NEGATIVE_INFINITY;
  private missedPings = 0;
  private pongSeen = false;
  /** When each unanswered ping of this socket was written; the server answers them in order. */
  private pingedAt: number[] = [];
  private patienceMs = 0;

  constructor(private readonly options: ReconnectingSocketOptions) {
    this.clock = options.clock;
    this.retryMs = options.firstRetryMs;
  }

  get isOpen(): boolean {
    return this.socket?.readyState === 'open';
  }

  /** True while the socket may be dead: until the server sends anything, or the socket is replaced. */
  get awaitsAnswer(): boolean {
    return this.stopWaiting !== null;
  }

  get bufferedAmount(): number {
    return this.socket?.bufferedAmount ?? 0;
  }

  connect(): void {
    this.isWanted = true;
    if (!this.isOpen && !this.isConnecting) this.open();
  }

  /** Closes for good, without calling `onClose`. */
  close(): void {
    this.isWanted = false;
    this.detach();
  }

  /** False when the socket did not take the text. */
  write(text: string): boolean {
    if (!this.isOpen) return false;
    try {
      this.socket?.send(text);
      return true;
    } catch {
      return false;
    }
  }

  ping(): void {
    if (!this.write(PING)) return;
    this.pingedAt.push(this.clock.monotonic());
    this.onPing();
  }

  /** Asks the server for an answer, and replaces the socket when none comes. */
  verify(): void {
    if (this.awaitsAnswer) return;
    if (!this.isOpen) this.reconnectNow();
    else if (this.pongSeen) this.awaitAnswer();
    this.ping();
  }

  /** To be called when the server has to answer: the socket is replaced unless it soon does. */
  awaitAnswer(): void {
    const patience = Math.max(ANSWERED_BY_MS, this.patienceMs);
    this.stopWaiting ??= this.clock.setTimer(patience, () => this.replace());
  }

  /**
   * Reconnects without the usual wait: attempts that failed or got stuck for lack of a network say nothing about the
   * server.
   */
  networkReturned(): void {
    this.resetRetries();
    const isStuck = this.isConnecting && this.sinceOpen >= STUCK_AFTER_MS;
    if (this.stopRetry || isStuck) this.replace();
    else this.verify();
  }

  /** Replaces the socket at once, unless it was opened only just now. */
  reconnectNow(): void {
    if (this.isWanted && !this.isConnecting && this.sinceOpen >= RECONNECT_GUARD_MS) this.replace();
  }

  /** To be called once a connection has proved to work. */
  resetRetries(): void {
    this.retryMs = this.options.firstRetryMs;
  }

  private get isConnecting(): boolean {
    return this.socket?.readyState === 'connecting';
  }

  private get sinceOpen(): number {
    return this.clock.monotonic() - this.lastOpenAt;
  }

  private replace(): void {
    log.warn(`[${this.options.name}] no server traffic — forcing reconnect`);
    this.resetRetries();
    this.lose();
    // `onClose` may have closed the connection for good.
    if (this.isWanted) this.open();
  }

  private open(): void {
    const { name, url, openSocket } = this.options;
    this.detach();
    this.lastOpenAt = this.clock.monotonic();
    this.pingedAt = [];
    log.info(`[${name}] connecting to ${url}`);
    let socket: Socket;
    try {
      socket = openSocket(url);
    } catch {
      this.retryLater();
      return;
    }
    this.socket = socket;
    this.startHeartbeat();
    socket.onOpen = () => {
      log.info(`[${name}] open`);
      this.patienceMs = this.sinceOpen;
      this.startHeartbeat();
      this.onOpen();
    };
    socket.onMessage = (text) => this.receive(text);
    socket.onError = () => socket.close();
    socket.onClose = () => {
      log.info(`[${name}] close`);
      this.lose();
      this.retryLater();
    };
  }

  private receive(text: string): void {
    this.missedPings = 0;
    if (this.stopWaiting) {
      this.stopWaiting();
      this.stopWaiting = null;
      this.onAnswer();
    }
    const frame = jsonObject(text);
    if (typeof frame?.type !== 'string') return;
    if (frame.type !== 'pong') {
      this.onFrame(frame as Frame);
      return;
    }
    this.pongSeen = true;
    const now = this.clock.monotonic();
    this.patienceMs = 2 * (now - (this.pingedAt.shift() ?? now));
    this.onPong();
  }

  private get isDead(): boolean {
    if (this.isConnecting) return this.sinceOpen > OPENED_BY_MS;
    if (!this.pongSeen && !this.options.mustAnswer?.()) return false;
    return this.missedPings >= MISSED_PINGS_LIMIT;
  }

  private startHeartbeat(): void {
    this.stopHeartbeat?.();
    this.missedPings = 0;
    this.stopHeartbeat = this.clock.setTicker(this.options.pingIntervalMs, () => {
      if (this.isDead) {
        this.replace();
        return;
      }
      this.missedPings++;
      this.ping();
      this.onHeartbeat();
    });
  }

  private retryLater(): void {
    if (!this.isWanted) return;
    this.stopRetry = this.clock.setTimer(this.retryMs, () => this.open());
    this.retryMs = Math.min(this.retryMs * 2, this.options.longestRetryMs);
  }

  private lose(): void {
    const unanswered = this.awaitsAnswer;
    if (this.detach()) this.onClose(unanswered);
  }

  /** Drops the socket, its later events and all timers; false when there was no socket. */
  private detach(): boolean {
    this.stopHeartbeat?.();
    this.stopRetry?.();
    this.stopWaiting?.();
    this.stopHeartbeat = this.stopRetry = this.stopWaiting = null;
    const { socket } = this;
    this.socket = null;
    if (socket) abandonSocket(socket);
    return socket !== null;
  }
}
