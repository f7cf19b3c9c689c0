import type { Cancel, Clock } from '../../platform/clock';
import { attempt } from '../../platform/faults';
import { log } from '../../platform/log';
import type { SocketOpener } from '../../platform/network/socket';
import { MAX_FRAME_BYTES } from '../../vocabulary/limits';
import type { Frame, KeptSends, LiveClient, OutboxEntry } from '../contracts';
import { Outbox, type OutboxOptions } from './outbox';
import { frameText, tooLongAnswer } from './outboxRules';
import { ReconnectingSocket } from './reconnectingSocket';

const PING_INTERVAL_MS = 15_000;
const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 30_000;

interface GatewayClientOptions extends OutboxOptions {
  readonly url: string;
  readonly openSocket: SocketOpener;
  /** Called when a change by the person has to wait for the connection. */
  readonly onChangeKept?: () => void;
}

interface LiveWaiter {
  readonly settle: (live: boolean) => void;
  readonly stopTimer: Cancel;
}

/**
 * The one connection to the server. It decides for each frame whether it is written now, kept until the connection is
 * authenticated, or dropped.
 */
export class GatewayClient implements LiveClient {
  onMessage: (frame: Frame) => void = () => {};
  onOpen: () => void = () => {};
  onClose: () => void = () => {};

  private readonly clock: Clock;
  private readonly socket: ReconnectingSocket;
  private authenticated = false;
  private helloSent = false;
  private noAccount = false;
  private readonly outbox: Outbox;
  private readonly liveWaiters = new Set<LiveWaiter>();

  constructor(private readonly options: GatewayClientOptions) {
    const { url, openSocket, clock } = options;
    this.clock = clock;
    this.outbox = new Outbox(options);
    this.socket = new ReconnectingSocket({
      name: 'gateway',
      url,
      openSocket,
      clock,
      pingIntervalMs: PING_INTERVAL_MS,
      firstRetryMs: FIRST_RETRY_MS,
      longestRetryMs: LONGEST_RETRY_MS,
      mustAnswer: () => this.helloSent && !this.noAccount && !this.authenticated,
    });
    this.socket.onOpen = () => this.onOpen();
    this.socket.onClose = (unanswered) => this.lineLost(unanswered);
    this.socket.onFrame = (frame) => {
      // A server that refuses this version of the app has answered, too.
      if (frame.type === 'auth-failed') this.helloSent = false;
      this.deliver(frame);
    };
    this.socket.onAnswer = () => {
      if (this.isLive) this.settleLiveWaiters(true);
      this.flushOutbox();
    };
    this.socket.onPing = () => this.outbox.pinged();
    this.socket.onPong = (unanswered) => {
      this.outbox.ponged(unanswered);
      this.askForProof();
    };
    this.socket.onHeartbeat = (answersPings) =>
      this.afterwardsFlush(() => this.outbox.heartbeat(answersPings));
  }

  get isLive(): boolean {
    return this.socket.isOpen && this.authenticated && !this.socket.isDoubted;
  }

  get outboxSize(): number {
    return this.outbox.waiting;
  }

  /** Entries that still wait to be settled, failed texts included, and the `later` ones that wait to be written. */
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
    this.flushOutbox();
  }

  connect(): void {
    this.socket.connect();
  }

  /** Ends the client for good. The saved outbox stays as it is, for the next client to restore. */
  close(): void {
    this.outbox.forget();
    this.socket.close();
    this.settleLiveWaiters(false);
  }

  /** True when the frame was written; false when it was queued, dropped or refused. */
  send(frame: Frame): boolean {
    const text = this.textOf(frame);
    if (text === null) return false;
    const { type } = frame;
    this.outbox.dropReplaced(frame);

    if (this.mayWrite(type) && !this.outbox.mustWait(frame) && this.socket.write(text)) {
      this.outbox.wrote(frame);
      if (type === 'hello') {
        this.helloSent = true;
        this.noAccount = !frame.sessionToken && !frame.botToken;
      }
      this.askForProof();
      return true;
    }
    const { without } = this.options.sentFrames.of(type);
    if (this.noAccount || without === 'now') return false;
    this.outbox.add(frame);
    // Whoever writes again may know that the line is back, long before the next attempt.
    if (without !== 'later' && !this.socket.isOpen) this.socket.verify();
    // While an answer is awaited, nothing is reported: the frame may go out in a moment.
    if (!this.socket.isDoubted && this.outbox.isChange(frame)) this.options.onChangeKept?.();
    return false;
  }

  /** Never asks twice at once: some servers leave out pings that come soon after another. */
  private askForProof(): void {
    if (this.outbox.needsPing && !this.socket.isAsked) this.socket.ping();
  }

  private mayWrite(type: string): boolean {
    if (type === 'hello') return true;
    const { without, signedIn } = this.options.sentFrames.of(type);
    const passing = without === 'now';
    if (this.socket.isDoubted && !passing) return false;
    return this.authenticated || (this.helloSent && passing && !signedIn);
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
    this.socket.letIn();
    this.authenticated = true;
    this.outbox.signedIn(confirmsAll);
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

  /** Replaces the connection unless the server soon answers. */
  verifyLiveness(): void {
    this.socket.verify();
  }

  networkReturned(): void {
    this.socket.networkReturned();
  }

  private lineLost(unanswered: boolean): void {
    if (unanswered && this.outbox.holdsChanges) this.options.onChangeKept?.();
    this.authenticated = false;
    this.helloSent = false;
    this.outbox.lineLost();
    this.onClose();
  }

  private deliver(frame: Frame): void {
    attempt(`[gateway] handling a ${frame.type} frame failed`, () => this.onMessage(frame));
  }

  /** Adds the entries that an earlier run of the app saved. */
  restoreOutbox(entries: readonly OutboxEntry[]): void {
    this.outbox.restore(entries);
  }

  flushOutbox(): void {
    if (!this.isLive) return;
    this.outbox.flush((frame) => {
      const text = this.textOf(frame);
      return text === null || this.socket.write(text);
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
