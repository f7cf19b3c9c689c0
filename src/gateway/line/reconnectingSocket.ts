import type { Cancel, Clock } from '../../platform/clock';
import { log } from '../../platform/log';
import { BROKEN, type Socket, type SocketOpener } from '../../platform/network/socket';
import { jsonObject } from '../../vocabulary/jsonObject';
import type { Frame } from '../contracts';
import { type RetryLimits, RetryWaits } from './retryWaits';

// A dead connection looks like one on which nobody speaks. What tells them apart is what the server owes: first the open
// socket, then the answer to the sign-in, and from then on the answers to pings. The socket is replaced at the third beat
// without it. Beats are counted instead of the time, as a page that has stood still hears its timers before what arrived
// meanwhile.
const LAST_BEAT = 3;
/** Before the sign-in, when earlier attempts have failed: the line may be very slow, or the server busy. */
const LAST_PATIENT_BEAT = 6;
const OPENING_BEAT_MS = 15_000;
/** While nothing gets through, the browser itself tries ever more seldom. Slow lines need their time, though. */
const LONG_OPENING_MS = 30_000;
/** While somebody waits to hear whether the connection still works. Slow lines get longer beats. */
const DOUBT_BEAT_MS = 1000;
/** The browser opens a socket in about four steps, each of which waits for an answer. */
const ANSWERS_TO_OPEN = 4;

const PING = JSON.stringify({ type: 'ping' });

interface ReconnectingSocketOptions extends RetryLimits {
  /** Stands before its lines in the log. */
  readonly name: string;
  readonly url: string;
  readonly openSocket: SocketOpener;
  readonly clock: Clock;
  readonly pingIntervalMs: number;
  /** Whether the server has yet to answer a sign-in or the like. Until it does, nothing else that it sends counts. */
  readonly mustAnswer: () => boolean;
}

/** A connection to the server that carries frames, and opens a new socket whenever one is lost or falls silent. */
export class ReconnectingSocket {
  onOpen: () => void = () => {};
  onFrame: (frame: Frame) => void = () => {};
  onClose: (wasDoubted: boolean) => void = () => {};
  /** Called when a doubted connection has answered. */
  onAnswer: () => void = () => {};
  onPing: () => void = () => {};
  /** Called when the server has answered a ping. `unanswered`: how many later ones it still has to answer. */
  onPong: (unanswered: number) => void = () => {};
  /** `answersPings`: false while the server has never answered one. Some never do. */
  onHeartbeat: (answersPings: boolean) => void = () => {};

  private readonly clock: Clock;
  private socket: Socket | null = null;
  /** Stops the socket's beat or, between two sockets, the wait. Null before `connect` and after `close`. */
  private stopTimer: Cancel | null = null;
  private missedBeats = 0;
  private readonly waits: RetryWaits;
  /** On the monotonic clock, as the person may set the phone's. */
  private openedAt = 0;
  /** Whether the server has ever answered a ping. */
  private answersPings = false;
  /** The unanswered pings of this socket; the server answers them in order. */
  private pings: { readonly at: number; readonly endsDoubt: boolean }[] = [];
  /** How long the server takes to answer. */
  private answerMs = 0;

  constructor(private readonly options: ReconnectingSocketOptions) {
    this.clock = options.clock;
    this.waits = new RetryWaits(options.clock, options);
  }

  get isOpen(): boolean {
    return this.socket?.readyState === 'open';
  }

  /** True while the socket may be dead: until the server has answered the question, or the socket is replaced. */
  get isDoubted(): boolean {
    return this.pings.some(({ endsDoubt }) => endsDoubt);
  }

  /** True while a ping is unanswered. */
  get isAsked(): boolean {
    return this.pings.length > 0;
  }

  get bufferedAmount(): number {
    return this.socket?.bufferedAmount ?? 0;
  }

  connect(): void {
    this.open();
  }

  /** Closes for good, without calling `onClose`. */
  close(): void {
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

  ping(endsDoubt = false): void {
    if (!this.write(PING)) return;
    this.pings.push({ at: this.clock.monotonic(), endsDoubt });
    this.onPing();
  }

  /** To be called when the connection is needed and may be dead: asks the server, or tries again sooner. */
  verify(): void {
    if (!this.isIn) this.waits.ask();
    if (this.isWaiting) this.openLater();
    else if (this.socket && !this.isOpen && this.sinceOpening >= LONG_OPENING_MS) this.replace();
    else if (!this.isDoubted) this.doubt();
  }

  /** To be called when there may be another network: what failed for lack of one says nothing about the server. */
  networkReturned(): void {
    this.waits.startOver();
    if (this.isWaiting) this.open();
    else if (this.socket && !this.isIn && this.sinceOpening >= OPENING_BEAT_MS) this.replace();
    // The answer to an earlier question may have waited in the phone.
    else this.doubt();
  }

  /**
   * To be called when the server has answered the sign-in or the like. An earlier ping that it hasn't answered by then, it
   * never will. The new one tells soon whether this server answers pings.
   */
  letIn(): void {
    this.waits.letIn();
    this.pings = [];
    this.beatEvery(this.options.pingIntervalMs);
    this.ping();
  }

  /** Whether the socket is open, and the server owes nothing but answers to pings. */
  private get isIn(): boolean {
    return this.isOpen && !this.options.mustAnswer();
  }

  private get lastBeat(): number {
    return this.waits.haveGrownTwice && !this.isIn ? LAST_PATIENT_BEAT : LAST_BEAT;
  }

  private get isWaiting(): boolean {
    return this.stopTimer !== null && this.socket === null;
  }

  private get sinceOpening(): number {
    return this.clock.monotonic() - this.openedAt;
  }

  private open(): void {
    const { name, url, openSocket, pingIntervalMs } = this.options;
    this.detach();
    this.openedAt = this.clock.monotonic();
    log.info(`[${name}] connecting to ${url}`);
    let socket: Socket;
    try {
      socket = openSocket(url);
    } catch {
      this.openLater();
      return;
    }
    this.socket = socket;
    this.beatEvery(OPENING_BEAT_MS);
    socket.onOpen = () => {
      log.info(`[${name}] open`);
      this.noteAnswerTime(this.sinceOpening / ANSWERS_TO_OPEN);
      this.beatEvery(pingIntervalMs);
      this.onOpen();
      if (this.isIn) this.ping();
    };
    socket.onMessage = (text) => this.receive(text);
    socket.onClose = (code, reason) => {
      log.info(`[${name}] close ${code} ${reason}`);
      this.lose(code !== BROKEN);
    };
  }

  private receive(text: string): void {
    const frame = jsonObject(text);
    if (frame?.type === 'pong') this.receivePong();
    else if (typeof frame?.type === 'string') this.onFrame(frame as Frame);
    if (this.isIn) this.missedBeats = 0;
  }

  private doubt(): void {
    if (!this.isIn || !this.answersPings) return;
    this.ping(true);
    this.beatEvery(Math.max(DOUBT_BEAT_MS, this.answerMs));
  }

  private receivePong(): void {
    const ping = this.pings.shift();
    this.answersPings = true;
    // Behind a later ping, or when the page has stood still, the time says nothing about the line.
    if (ping && this.pings.length === 0) this.noteAnswerTime(this.clock.monotonic() - ping.at);
    this.onPong(this.pings.length);
    if (!ping?.endsDoubt || this.isDoubted) return;
    this.beatEvery(this.options.pingIntervalMs);
    this.onAnswer();
  }

  private noteAnswerTime(ms: number): void {
    this.answerMs = Math.min(ms, this.options.pingIntervalMs);
  }

  private beatEvery(ms: number): void {
    this.stopTimer?.();
    this.missedBeats = 0;
    this.stopTimer = this.clock.setTicker(ms, () => this.beat());
  }

  private beat(): void {
    const isOwed = !this.isIn || this.answersPings;
    if (isOwed && ++this.missedBeats >= this.lastBeat) this.replace();
    else if (this.isIn) {
      this.ping();
      if (!this.isDoubted) this.onHeartbeat(this.answersPings);
    }
  }

  private replace(): void {
    log.warn(`[${this.options.name}] no server traffic — forcing reconnect`);
    this.waits.ask();
    this.lose(false);
  }

  private lose(byServer: boolean): void {
    const { isDoubted } = this;
    this.detach();
    this.waits.ended(byServer);
    this.openLater();
    // It may close the connection for good.
    this.onClose(isDoubted);
  }

  private openLater(): void {
    this.stopTimer?.();
    this.stopTimer = this.clock.setTimer(this.waits.next(this.sinceOpening), () => this.open());
  }

  /** Drops the socket, its later events and its timer. */
  private detach(): void {
    this.stopTimer?.();
    this.stopTimer = null;
    this.pings = [];
    const { socket } = this;
    this.socket = null;
    if (!socket) return;
    socket.onOpen = socket.onMessage = socket.onClose = null;
    socket.close();
  }
}
