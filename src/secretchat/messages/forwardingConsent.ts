// Messages leave a secret chat only while both people allow it. Every message carries its author's word on that;
// the newest counts.
import type { ForwardingWord } from '../vault/types';
import type { MessageCore } from './messageCore';

export interface ForwardingNote extends ForwardingWord {
  readonly uuid: string;
  /** The message was opened with a warning. */
  readonly warned: boolean;
}

interface Side {
  readonly at: number;
  /** When the author last said no. The server can give rows other times, but not an older yes a newer word. */
  readonly deniedAt: number;
}

/** A change of this side that is on its way. */
interface Lock {
  readonly uuid: string;
  readonly prior: boolean;
  held?: ForwardingNote;
}

const NOTHING: Side = { at: -1, deniedAt: -1 };

export class ForwardingConsent {
  private readonly sides = new Map<string, Side>();
  private readonly locks = new Map<string, Lock>();
  /** The person's own words as this phone keeps them. */
  private kept = new Map<string, ForwardingWord>();
  private restoring = Promise.resolve();

  constructor(private readonly core: MessageCore) {}

  reset(): void {
    this.sides.clear();
    this.locks.clear();
    this.kept.clear();
    this.restoring = Promise.resolve();
  }

  /** Takes over what this phone has kept. The messages that are loaded may all be the friend's. */
  restore(): void {
    const { account, vault } = this.core;
    if (!account) return;
    const take = (words: ReadonlyMap<string, ForwardingWord>) => {
      if (this.core.account !== account) return;
      this.kept = new Map(words);
      for (const [peerId, word] of words) this.note(peerId, true, { ...word, uuid: '', warned: false });
    };
    this.restoring = vault.forwardingWords(account.userId).then(take, () => {});
  }

  /** Until the person's own word is known as far as it can be. */
  async whenKnown(peerId: string): Promise<void> {
    await Promise.all([this.core.whenRead(peerId), this.restoring]);
  }

  private async keep(peerId: string, { at, sentAt, allow }: ForwardingWord): Promise<void> {
    const { account, vault } = this.core;
    await this.restoring;
    const before = this.kept.get(peerId);
    if (!account || this.core.account !== account || at < (before?.at ?? 0)) return;
    if (allow === (before?.allow ?? false)) return;
    const word = { at, sentAt, allow };
    this.kept.set(peerId, word);
    await vault.keepForwardingWord(account.userId, peerId, word).catch(() => {
      // The next message says it again.
      if (this.kept.get(peerId) !== word) return;
      if (before) this.kept.set(peerId, before);
      else this.kept.delete(peerId);
    });
  }

  isAllowed(peerId: string): boolean {
    const { myAllowsOut, peerAllowsOut } = this.core.thread(peerId);
    return myAllowsOut && peerAllowsOut === true;
  }

  /** The person's own word on it; undefined until a message has told. */
  own(peerId: string): boolean | undefined {
    const isKnown = this.locks.has(peerId) || this.sides.has(`mine ${peerId}`);
    return isKnown ? this.core.thread(peerId).myAllowsOut : undefined;
  }

  /** Until the change itself is seen, no other message of this side undoes it. */
  begin(peerId: string, uuid: string, allow: boolean): void {
    const before = this.locks.get(peerId);
    const prior = before?.prior ?? this.core.thread(peerId).myAllowsOut;
    this.locks.set(peerId, { uuid, prior, ...(before?.held && { held: before.held }) });
    this.core.setThread(peerId, { myAllowsOut: allow });
  }

  /** The change will not happen. */
  undo(peerId: string, uuid: string): void {
    const lock = this.locks.get(peerId);
    if (lock?.uuid !== uuid) return;
    this.locks.delete(peerId);
    this.core.setThread(peerId, { myAllowsOut: lock.prior });
    if (lock.held) this.apply(peerId, true, lock.held);
  }

  note(peerId: string, mine: boolean, note: ForwardingNote): void {
    const lock = mine ? this.locks.get(peerId) : undefined;
    if (!lock) {
      this.apply(peerId, mine, note);
      return;
    }
    if (note.uuid !== lock.uuid) {
      if (!lock.held || note.at >= lock.held.at) lock.held = note;
      return;
    }
    this.locks.delete(peerId);
    this.apply(peerId, true, note);
    if (lock.held && lock.held.at >= note.at) this.apply(peerId, true, lock.held);
  }

  private apply(peerId: string, mine: boolean, note: ForwardingNote): void {
    const { at, sentAt, allow, warned } = note;
    const key = `${mine ? 'mine' : 'peer'} ${peerId}`;
    const side = this.sides.get(key) ?? NOTHING;
    const deniedAt = allow ? side.deniedAt : Math.max(side.deniedAt, sentAt);
    if (deniedAt !== side.deniedAt) this.sides.set(key, { ...side, deniedAt });
    if (at < side.at || (allow && (warned || sentAt < deniedAt))) return;
    this.sides.set(key, { at, deniedAt });
    this.core.setThread(peerId, mine ? { myAllowsOut: allow } : { peerAllowsOut: allow });
    if (mine) void this.keep(peerId, note);
  }
}
