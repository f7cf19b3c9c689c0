import type { ServerFeatures } from '../src/gateway/contracts';
import type { Frame } from '../src/vocabulary/chat/outbox';

/** How a test makes the server misbehave. Everything is off until asked for. */
export class Mischief {
  /** Frame types that get no treatment at all, with how often still. */
  private readonly ignored = new Map<string, number>();
  /** Frame types whose sending to devices is left out, with how often still. */
  private readonly swallowed = new Map<string, number>();
  /** Frame types that get an answer of the test's own, once. */
  private readonly answers = new Map<string, (frame: Frame) => Frame>();
  private readonly delays = new Map<string, number>();
  /** A version below which a hello is refused. */
  minVersion: string | null = null;
  /** Features to switch off or on against the server's own list. */
  features: ServerFeatures = {};
  /** True: sockets stay open, but nothing is read or written. */
  silent = false;

  ignore(type: string, times = 1): void {
    this.ignored.set(type, times);
  }

  swallow(type: string, times = 1): void {
    this.swallowed.set(type, times);
  }

  answer(type: string, answer: (frame: Frame) => Frame): void {
    this.answers.set(type, answer);
  }

  delay(type: string, ms: number): void {
    this.delays.set(type, ms);
  }

  ignores(frame: Frame): boolean {
    return this.silent || take(this.ignored, frame.type);
  }

  swallows(frame: Frame): boolean {
    return this.silent || take(this.swallowed, frame.type);
  }

  answerTo(frame: Frame): Frame | undefined {
    const answer = this.answers.get(frame.type);
    this.answers.delete(frame.type);
    return answer?.(frame);
  }

  delayOf(frame: Frame): number {
    return this.delays.get(frame.type) ?? 0;
  }
}

function take(counts: Map<string, number>, type: string): boolean {
  const left = counts.get(type) ?? 0;
  if (left > 0) counts.set(type, left - 1);
  return left > 0;
}
