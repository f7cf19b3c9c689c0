import type { Frame } from '../../gateway/contracts';
import { ReconnectingSocket } from '../../gateway/line/reconnectingSocket';
import { type Clock, pause, systemClock } from '../../platform/clock';
import { attempt } from '../../platform/faults';
import { log } from '../../platform/log';
import { openSocket, type SocketOpener } from '../../platform/network/socket';

const PING_INTERVAL_MS = 6000;
const RETRY_MS = 1500;
const FLUSH_POLL_MS = 20;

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
  private readonly socket: ReconnectingSocket;
  /** Whether the server has answered the last join. From then on the others know this participant by a new id. */
  private isInRoom = false;

  constructor(url: string, hosts: RoomLineHosts = { clock: systemClock, openSocket }) {
    this.clock = hosts.clock;
    this.socket = new ReconnectingSocket({
      name: 'signaling',
      url,
      openSocket: hosts.openSocket,
      clock: hosts.clock,
      pingIntervalMs: PING_INTERVAL_MS,
      firstRetryMs: RETRY_MS,
      longestRetryMs: RETRY_MS,
      mustAnswer: () => !this.isInRoom,
    });
    this.socket.onOpen = () => this.onOpen();
    this.socket.onClose = () => this.onClose();
    this.socket.onFrame = (frame) => this.receive(frame);
  }

  connect(): void {
    this.socket.connect();
  }

  /** Closes for good, without calling `onClose`. */
  close(): void {
    this.socket.close();
  }

  /**
   * Drops frames while the socket is closed and, but for the join, until the room has answered that: they belong to the
   * connection before, and would confuse the others if they came from a new id.
   */
  send(frame: Frame): void {
    if (frame.type === 'join') this.isInRoom = false;
    else if (!this.isInRoom) return;
    this.socket.write(JSON.stringify(frame));
  }

  /** Resolves once all frames have left the socket's buffer, the socket has closed, or the time is up. */
  async flush(maxMs = 1000): Promise<void> {
    const until = this.clock.monotonic() + maxMs;
    while (this.socket.isOpen && this.socket.bufferedAmount > 0 && this.clock.monotonic() < until) {
      await pause(this.clock, FLUSH_POLL_MS);
    }
  }

  /** To be called when the device may have another network: the socket may still use the last one. */
  networkReturned(): void {
    this.socket.networkReturned();
  }

  private receive(frame: Frame): void {
    if (frame.type === 'peers') {
      this.isInRoom = true;
      this.socket.letIn();
    }
    // Each connection brings dozens of ICE candidates.
    if (frame.type !== 'ice') log.info(`[signaling] recv ${frame.type}`);
    attempt(`[signaling] handling “${frame.type}” failed`, () => this.onMessage(frame));
  }
}
