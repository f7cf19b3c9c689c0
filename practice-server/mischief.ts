import { once } from 'node:events';
import type { Socket } from 'node:net';
import { Readable } from 'node:stream';
import { setTimeout as pass } from 'node:timers/promises';
import type { ServerFeatures } from '../src/gateway/contracts';
import type { Frame } from '../src/vocabulary/chat/outbox';
import type { Answer, HttpRequest } from './http/routes';

/**
 * How a test makes the server misbehave. Everything is off until asked for.
 * What should go wrong is named by a frame's type, on any socket, or by a route, such as "PUT /files/:id".
 */
export class Mischief {
  /** Frames and requests to ignore, with the number of times that is left. */
  private readonly ignored = new Map<string, number>();
  /** Frames and responses not to send, with the number of times that is left. */
  private readonly swallowed = new Map<string, number>();
  /** The test's own answers to frames, each used once. After undefined the frame is handled as usual. */
  private readonly answers = new Map<string, (frame: Frame) => Frame | undefined>();
  /** The test's own answers to requests, each used once. */
  private readonly replies = new Map<string, (request: HttpRequest) => Answer>();
  private readonly delays = new Map<string, number>();
  private readonly breaks = new Map<string, number>();
  private readonly damages = new Map<string, number>();
  private readonly rates = new Map<string, number>();
  /** A version below which a hello is refused. */
  minVersion: string | null = null;
  /** Features to switch off or on against the server's own list. */
  features: ServerFeatures = {};
  /** True: connections stay open, but nothing is read or written. */
  silent = false;
  /** True: a download always begins at its first byte, whatever range was asked for. */
  ignoresRanges = false;

  ignore(name: string, times = 1): void {
    this.ignored.set(name, times);
  }

  /** A frame isn't sent. A route does its work, but then the connection breaks instead of a response. */
  swallow(name: string, times = 1): void {
    this.swallowed.set(name, times);
  }

  answer(type: string, answer: (frame: Frame) => Frame | undefined): void {
    this.answers.set(type, answer);
  }

  reply(route: string, reply: (request: HttpRequest) => Answer): void {
    this.replies.set(route, reply);
  }

  delay(name: string, ms: number): void {
    this.delays.set(name, ms);
  }

  /** Breaks the connection once, after this many bytes of a route's request or response body. */
  breakAfter(route: string, bytes: number): void {
    this.breaks.set(route, bytes);
  }

  /** Changes one byte of a route's request or response body, once. */
  damage(route: string, at = 0): void {
    this.damages.set(route, at);
  }

  /** Limits the speed of a route's request and response bodies; 0 lifts the limit. */
  slowDown(route: string, bytesPerSecond: number): void {
    this.rates.set(route, bytesPerSecond);
  }

  ignores(name: string): boolean {
    return this.silent || take(this.ignored, name);
  }

  swallows(name: string): boolean {
    return this.silent || take(this.swallowed, name);
  }

  answerTo(frame: Frame): Frame | undefined {
    return takeOut(this.answers, frame.type)?.(frame);
  }

  replyTo(route: string, request: HttpRequest): Answer | undefined {
    return takeOut(this.replies, route)?.(request);
  }

  delayOf(name: string): number {
    return this.delays.get(name) ?? 0;
  }

  /** A route's request or response body with the faults that the test has set. */
  carry(route: string, content: Readable, line: Socket): Readable {
    const [rate, damagedAt, brokenAt] = [this.rates, this.damages, this.breaks].map((m) => m.get(route));
    if (!rate && damagedAt === undefined && brokenAt === undefined) return content;
    let carried: AsyncIterable<Buffer> = content;
    if (rate) carried = slowly(carried, rate);
    if (damagedAt !== undefined) carried = this.damaging(route, carried, damagedAt);
    if (brokenAt !== undefined) carried = this.breaking(route, carried, brokenAt, line);
    // The reader may stop listening before the connection breaks; an error that nobody handles would end the server.
    return Readable.from(carried).on('error', () => {});
  }

  private async *damaging(route: string, content: AsyncIterable<Buffer>, at: number) {
    let passed = 0;
    for await (const chunk of content) {
      const spot = at - passed;
      passed += chunk.length;
      if (spot < 0 || spot >= chunk.length) {
        yield chunk;
        continue;
      }
      this.damages.delete(route);
      const damaged = Buffer.from(chunk);
      damaged[spot]! ^= 1;
      yield damaged;
    }
  }

  private async *breaking(route: string, content: AsyncIterable<Buffer>, bytes: number, line: Socket) {
    let left = bytes;
    for await (const chunk of content) {
      yield chunk.subarray(0, left);
      left -= chunk.length;
      if (left > 0) continue;
      this.breaks.delete(route);
      const broken = once(line, 'close');
      line.destroySoon();
      await broken;
      throw new Error('The line broke.');
    }
  }
}

const STEPS_PER_SECOND = 20;

async function* slowly(content: AsyncIterable<Buffer>, bytesPerSecond: number) {
  const step = Math.max(1, Math.round(bytesPerSecond / STEPS_PER_SECOND));
  for await (const chunk of content) {
    for (let at = 0; at < chunk.length; at += step) {
      yield chunk.subarray(at, at + step);
      await pass(1000 / STEPS_PER_SECOND);
    }
  }
}

function take(counts: Map<string, number>, name: string): boolean {
  const left = counts.get(name) ?? 0;
  if (left > 0) counts.set(name, left - 1);
  return left > 0;
}

function takeOut<T>(answers: Map<string, T>, name: string): T | undefined {
  const answer = answers.get(name);
  answers.delete(name);
  return answer;
}
