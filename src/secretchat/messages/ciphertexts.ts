// Long messages arrive without their ciphertext, which is fetched separately.

import { orNull } from '../../e2e/errors';
import { decodeHeaderB64 } from '../../e2e/message/header';
import { pause } from '../../platform/clock';
import type { MessageCore } from './messageCore';

const TRIES = 2;
const PAUSE_MS = 2000;
const AT_ONCE = 3;

/** "later": the server has not given a conclusive response. */
type FetchedCiphertext = { readonly ct: string } | 'gone' | 'later';

export class Ciphertexts {
  private readonly running = new Map<string, Promise<FetchedCiphertext>>();
  private asking = 0;
  /** Requests that wait for a free slot. The last one goes first, as the person is looking at that message. */
  private readonly waiting: (() => void)[] = [];

  constructor(private readonly core: MessageCore) {}

  fetch(messageId: string, header: string): Promise<FetchedCiphertext> {
    const key = `${messageId} ${header}`;
    const running = this.running.get(key);
    if (running) return running;
    const fetched = this.inTurn(() => this.ask(messageId, header)).finally(() => this.running.delete(key));
    this.running.set(key, fetched);
    return fetched;
  }

  private async inTurn<T>(ask: () => Promise<T>): Promise<T> {
    if (this.asking >= AT_ONCE) await new Promise<void>((resolve) => this.waiting.push(resolve));
    this.asking++;
    try {
      return await ask();
    } finally {
      this.asking--;
      this.waiting.pop()?.();
    }
  }

  private async ask(messageId: string, headerB64: string): Promise<FetchedCiphertext> {
    const { sync, account } = this.core;
    const editSeq = orNull(() => decodeHeaderB64(headerB64).header.editSeq);
    if (editSeq === null) return 'gone';
    for (let tries = 0; tries < TRIES && this.core.account === account; ) {
      const { login } = sync;
      const answer = sync.replies.next(
        ['secret-ct', 'secret-ct-refused'],
        (reply) =>
          reply.messageId === messageId && (reply.type === 'secret-ct-refused' || reply.editSeq === editSeq),
      );
      sync.send({ type: 'secret-ct-req', messageId, editSeq });
      const reply = await answer;
      if (reply?.type === 'secret-ct') return { ct: reply.ct };
      if (reply && ['stale', 'gone'].includes(reply.reason)) return 'gone';
      await pause(sync.clock, PAUSE_MS);
      // Later callers share this request, so an attempt that was lost with an old connection doesn't count.
      if (sync.login === login) tries++;
    }
    return 'later';
  }
}
