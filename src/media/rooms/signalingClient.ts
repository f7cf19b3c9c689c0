import type { Frame } from '../../gateway/contracts';
import { type Cancel, type Clock, systemClock } from '../../platform/clock';
import { logFault } from '../../platform/faults';
import { log } from '../../platform/log';
import { abandonSocket, openSocket, type Socket, type SocketOpener } from '../../platform/socket';
import { jsonObject } from '../../vocabulary/jsonObject';

const PING_INTERVAL_MS = 6000;
const SILENCE_LIMIT_MS = 15_000;
/** A slow line may need almost as long to open a socket. */
const OPENED_BY_MS = 45_000;
const REOPEN_DELAY_MS = 1500;
/** A socket isn't replaced before this time has passed since it was opened. */
const RECONNECT_GUARD_MS = 3000;
const FLUSH_POLL_MS = 20;
/**
 * An open socket that may have died must bring an answer within this time, or the time that it took to open: slow lines
 * are not dead.
 */
const ANSWERED_BY_MS = 3000;
const ENTERING: ReadonlySet<string> = new Set(['join', 'ping']);

export interface RoomLineHosts {
  readonly clock: Clock;
  readonly openSocket: SocketOpener;
}

/**
 * One participant's connection to the server's signaling rooms, where devices meet to set up their peer connections. It
 * is separate from the gateway's and reconnects by itself; the caller joins the room at each `onOpen`.
 */
export class SignalingClient {
  onMessage: (frame: Frame) => void = () => {};
  onOpen: () => void = () => {};
  onClose: () => void = () => {};

  private readonly clock: Clock;
  private readonly openSocket: SocketOpener;
  private socket: Socket | null = null;
  /**
   * Whether the server has answered the join on this socket. From then on the others know this participant by a new id.
   */
  private isInRoom = false;
  private shouldReconnect = false;
  private stopReopen: Cancel | null = null;
  private stopHeartbeat: Cancel | null = null;
  private stopProof: Cancel | null = null;
  // Times of the monotonic clock: the person may set the phone's clock during a call.
  private lastConnectAt = Number.NEGATIVE_INFINITY;
  private lastAliveAt = 0;
  private openedInMs = 0;
  // Whether the server is known to answer pings; without that its silence means nothing.
  private pongSeen = false;

  constructor(
    private readonly url: string,
    hosts: RoomLineHosts = { clock: systemClock, openSocket },
  ) {
    this.clock = hosts.clock;
    this.openSocket = hosts.openSocket;
  }

  /** Calls `onOpen` at once when the socket is open already. */
  connect(): void {
    this.shouldReconnect = true;
    const state = this.socket?.readyState;
    if (state === 'open') {
      this.onOpen();
      this.replaceUnless(() => this.isInRoom);
    } else if (state !== 'connecting') {
      this.detachSocket();
      this.open();
    }
  }

  /** Closes for good, without calling `onClose`. */
  close(): void {
    this.shouldReconnect = false;
    this.stopTimers();
    this.detachSocket();
  }

  /**
   * Drops frames while the socket is closed and, but for join and ping, until the room has answered the join: they
   * belong to the connection before, and would confuse the others if they came from a new id.
   */
  send(frame: Frame): void {
    if (this.socket?.readyState !== 'open' || !(this.isInRoom || ENTERING.has(frame.type))) return;
    this.socket.send(JSON.stringify(frame));
  }

  /** Resolves once all frames have left the socket's buffer, the socket has closed, or the time is up. */
  async flush(maxMs = 1000): Promise<void> {
    const until = this.clock.monotonic() + maxMs;
    while (
      this.socket?.readyState === 'open' &&
      this.socket.bufferedAmount > 0 &&
      this.clock.monotonic() < until
    ) {
      await new Promise<void>((done) => this.clock.setTimer(FLUSH_POLL_MS, done));
    }
  }

  /** To be called when the device may have another network: the socket may still use the last one. */
  networkReturned(): void {
    const askedAt = this.clock.monotonic();
    this.send({ type: 'ping' });
    if (this.socket?.readyState !== 'open') this.reconnectNow();
    else if (this.pongSeen) this.replaceUnless(() => this.lastAliveAt > askedAt);
  }

  /** Replaces the socket at once, unless it was opened only just now. */
  reconnectNow(): void {
    if (!this.shouldReconnect || this.socket?.readyState === 'connecting') return;
    if (this.clock.monotonic() - this.lastConnectAt < RECONNECT_GUARD_MS) return;
    this.replaceSocket();
  }

  private replaceUnless(hasAnswered: () => boolean): void {
    this.stopProof?.();
    this.stopProof = this.clock.setTimer(Math.max(ANSWERED_BY_MS, this.openedInMs), () => {
      if (!hasAnswered()) this.reconnectNow();
    });
  }

  private replaceSocket(): void {
    log.info('[signaling] forcing immediate reconnect');
    this.stopTimers();
    if (this.detachSocket()) this.onClose();
    // `onClose` may have closed the client.
    if (this.shouldReconnect) this.open();
  }

  private open(): void {
    log.info(`[signaling] connecting to ${this.url}`);
    this.lastConnectAt = this.clock.monotonic();
    let socket: Socket;
    try {
      socket = this.openSocket(this.url);
    } catch {
      this.reopenLater();
      return;
    }
    this.socket = socket;
    this.isInRoom = false;
    this.startHeartbeat();
    socket.onOpen = () => {
      log.info('[signaling] open');
      this.openedInMs = this.clock.monotonic() - this.lastConnectAt;
      this.startHeartbeat();
      this.onOpen();
    };
    socket.onMessage = (text) => this.receive(text);
    socket.onError = () => {
      log.warn('[signaling] error');
      socket.close();
    };
    socket.onClose = () => {
      log.info('[signaling] close');
      this.onClose();
      this.reopenLater();
    };
  }

  private receive(text: string): void {
    this.lastAliveAt = this.clock.monotonic();
    const frame = jsonObject(text);
    if (typeof frame?.type !== 'string') return;
    if (frame.type === 'pong') {
      this.pongSeen = true;
      return;
    }
    if (frame.type === 'peers') {
      this.isInRoom = true;
      // The heartbeat would ask later, and until a ping is answered, nothing tells a dead socket from a silent server.
      this.send({ type: 'ping' });
    }
    // Each connection brings dozens of ICE candidates.
    if (frame.type !== 'ice') log.info(`[signaling] recv ${frame.type}`);
    try {
      this.onMessage(frame as Frame);
    } catch (error) {
      logFault(`[signaling] handling “${frame.type}” failed`, error);
    }
  }

  private reopenLater(): void {
    if (!this.shouldReconnect) return;
    this.stopReopen?.();
    this.stopReopen = this.clock.setTimer(REOPEN_DELAY_MS, () => {
      this.stopReopen = null;
      this.open();
    });
  }

  private get isDead(): boolean {
    const silentMs = this.clock.monotonic() - this.lastAliveAt;
    if (this.socket?.readyState === 'connecting') return silentMs > OPENED_BY_MS;
    return this.pongSeen && silentMs > SILENCE_LIMIT_MS;
  }

  /** Goes on after the socket has closed: a tick may then reconnect earlier. */
  private startHeartbeat(): void {
    this.stopHeartbeat?.();
    this.lastAliveAt = this.clock.monotonic();
    this.stopHeartbeat = this.clock.setTicker(PING_INTERVAL_MS, () => {
      if (this.isDead) {
        log.warn('[signaling] no server traffic within timeout — reconnecting');
        this.replaceSocket();
      } else this.send({ type: 'ping' });
    });
  }

  private stopTimers(): void {
    this.stopHeartbeat?.();
    this.stopHeartbeat = null;
    this.stopReopen?.();
    this.stopReopen = null;
    this.stopProof?.();
    this.stopProof = null;
  }

  /** False when there was no socket. */
  private detachSocket(): boolean {
    const { socket } = this;
    this.socket = null;
    if (socket) abandonSocket(socket);
    return socket !== null;
  }
}
