// Messages may be forwarded out of a secret chat only while both people allow it. Every message carries its author's
// current choice; the newest one counts.
import type { ForwardingWord } from '../vault/types';
import type { MessageCore } from './messageCore';

interface ForwardingNote extends ForwardingWord {
  readonly uuid: string;
  /** The message was opened with a warning. */
  readonly warned: boolean;
}

interface Side {
  readonly at: number;
  /**
   * When the author last said no, by the author's own signed time: the server can date rows, but not make an older yes
   * look newer.
   */
  readonly deniedAt: number;
}

/** A change of the person's own choice that is on its way to the server. */
interface Lock {
  readonly uuid: string;
  readonly prior: boolean;
  held?: ForwardingNote;
}

const NOTHING: Side = { at: -1, deniedAt: -1 };

export class ForwardingConsent {
  private readonly sides = new Map<string, Side>();
  private readonly locks = new Map<string, Lock>();
  /** The person's own choices as stored on this phone, by friend. */
  private kept = new Map<string, ForwardingWord>();
  private restoring = Promise.resolve();

  constructor(private readonly core: MessageCore) {}

  reset(): void {
    this.sides.clear();
    this.locks.clear();
    this.kept.clear();
    this.restoring = Promise.resolve();
  }

  /**
   * Takes over the choices stored on this phone. The messages that are loaded may all be the friend's, and don't tell
   * them.
   */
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

  /** Resolves once the person's own choice is known, as far as it can be. */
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
      // The choice could not be stored, so it is forgotten here too; the next message stores it again.
      if (this.kept.get(peerId) !== word) return;
      if (before) this.kept.set(peerId, before);
      else this.kept.delete(peerId);
    });
  }

  isAllowed(peerId: string): boolean {
    const { myAllowsOut, peerAllowsOut } = this.core.thread(peerId);
    return myAllowsOut && peerAllowsOut === true;
  }

  /** The person's own choice; undefined while nothing has told it. */
  own(peerId: string): boolean | undefined {
    const isKnown = this.locks.has(peerId) || this.sides.has(`mine ${peerId}`);
    return isKnown ? this.core.thread(peerId).myAllowsOut : undefined;
  }

  /**
   * Applies a change at once. Until the change itself comes back from the server, no other message of the person undoes
   * it.
   */
  begin(peerId: string, uuid: string, allow: boolean): void {
    const before = this.locks.get(peerId);
    const prior = before?.prior ?? this.core.thread(peerId).myAllowsOut;
    this.locks.set(peerId, { uuid, prior, ...(before?.held && { held: before.held }) });
    this.core.setThread(peerId, { myAllowsOut: allow });
  }

  /** Takes back a change that could not be sent. */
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
