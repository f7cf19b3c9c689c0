// Messages leave a secret chat only while both people allow it. Every message carries its author's word on that;
// the newest counts.
import type { MessageCore } from './messageCore';

export interface ForwardingNote {
  /** The server's time of the message. */
  readonly at: number;
  /** The author's time, which the author signed. */
  readonly sentAt: number;
  readonly allow: boolean;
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

  constructor(private readonly core: MessageCore) {}

  reset(): void {
    this.sides.clear();
    this.locks.clear();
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

  private apply(peerId: string, mine: boolean, { at, sentAt, allow, warned }: ForwardingNote): void {
    const key = `${mine ? 'mine' : 'peer'} ${peerId}`;
    const side = this.sides.get(key) ?? NOTHING;
    const deniedAt = allow ? side.deniedAt : Math.max(side.deniedAt, sentAt);
    if (deniedAt !== side.deniedAt) this.sides.set(key, { ...side, deniedAt });
    if (at < side.at || (allow && (warned || sentAt < deniedAt))) return;
    this.sides.set(key, { at, deniedAt });
    this.core.setThread(peerId, mine ? { myAllowsOut: allow } : { peerAllowsOut: allow });
  }
}
