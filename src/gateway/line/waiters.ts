import type { Clock } from '../../platform/clock';
import { LIVE_WAIT_MS, WAITER_TIMEOUT_MS } from '../../vocabulary/chat/timing';
import { KeyedTimers } from './keyedTimers';

export interface Request<T, Sent> {
  /** Absent when the server was asked before and only its answer is awaited. */
  readonly frame?: Sent;
  /** The answer when there is no connection and, without `noReply`, also when the server stays silent. */
  readonly offline: T;
  readonly noReply?: T;
  /** How long to wait for a live connection, and then for the server; most requests leave that as it is. */
  readonly liveMs?: number;
  readonly replyMs?: number;
}

interface Waiter<T> {
  readonly answer: Promise<T>;
  readonly settle: (value: T) => void;
  sent: boolean;
}

interface WaitersOptions<Sent> {
  readonly send: (frame: Sent) => unknown;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly clock: Pick<Clock, 'setTimer' | 'monotonic'>;
  /** Called with each key as soon as it stops waiting, before those who asked have their answer. */
  readonly onEnd?: (key: string) => void;
}

/** Questions to the server, each waiting under a key for its one answer. */
export class Waiters<T, Sent> {
  private readonly waiting = new Map<string, Waiter<T>>();
  private readonly timers: KeyedTimers;

  constructor(private readonly options: WaitersOptions<Sent>) {
    this.timers = new KeyedTimers(options.clock);
  }

  /** Sends the request once the connection is live. Asking again under a waiting key gives the same promise. */
  ask(key: string, request: Request<T, Sent>): Promise<T> {
    const asked = this.waiting.get(key);
    if (asked) return asked.answer;
    let settle!: (value: T) => void;
    const answer = new Promise<T>((resolve) => {
      settle = resolve;
    });
    const waiter: Waiter<T> = { answer, settle, sent: false };
    this.waiting.set(key, waiter);
    void this.sendWhenLive(key, waiter, request);
    return answer;
  }

  private async sendWhenLive(key: string, waiter: Waiter<T>, request: Request<T, Sent>): Promise<void> {
    const { frame, offline, noReply = offline, liveMs = LIVE_WAIT_MS, replyMs = WAITER_TIMEOUT_MS } = request;
    const live = await this.options.awaitLive(liveMs);
    if (this.waiting.get(key) !== waiter) return;
    if (!live) {
      this.end(key, offline);
      return;
    }
    waiter.sent = true;
    this.timers.start(key, replyMs, () => this.end(key, noReply));
    if (frame) this.options.send(frame);
  }

  isAwaited(key: string): boolean {
    return this.waiting.has(key);
  }

  /** Answers the askers of a key; false when there are none. */
  end(key: string, value: T): boolean {
    const waiter = this.waiting.get(key);
    if (!waiter) return false;
    this.waiting.delete(key);
    this.timers.stop(key);
    this.options.onEnd?.(key);
    waiter.settle(value);
    return true;
  }

  /** Answers the requests whose frame was sent; those still waiting for the connection go on. */
  endSent(value: T): void {
    for (const [key, waiter] of [...this.waiting]) if (waiter.sent) this.end(key, value);
  }

  endAll(value: T): void {
    for (const key of [...this.waiting.keys()]) this.end(key, value);
  }
}
