import { type Cancel, type Clock, systemClock } from '../platform/clock';
import { randomUuid, sha256 } from '../platform/crypto/crypto';
import { type Clipboard, clipboard } from '../platform/input/clipboard';
import { type PlainStore, plainStore } from '../platform/storage/plainStore';
import { bytesToBase64 } from '../vocabulary/base64';
import { jsonObject } from '../vocabulary/jsonObject';

export const SECRET_COPY_MS = 60_000;
const KEY = 'rozerivu.copiedSecret';
/** How often an empty clipboard is read again: a phone that has just woken may find it empty at first. */
const EMPTY_READS = 4;
const READ_AGAIN_MS = 500;

/** Recognises a copied secret, even after a restart. Only its salted hash is kept, never the secret itself. */
interface CopyMark {
  readonly until: number;
  readonly salt: string;
  readonly digest: string;
}

const digestOf = (salt: string, text: string): string =>
  bytesToBase64(sha256(new TextEncoder().encode(salt + text)));

function readMark(stored: string | null): CopyMark | null {
  const { until, salt, digest } = jsonObject(stored) ?? {};
  return typeof until === 'number' && typeof salt === 'string' && typeof digest === 'string'
    ? { until, salt, digest }
    : null;
}

interface CopiedSecret {
  /** False where the app can't read the clipboard later: it never clears a text that it doesn't recognise. */
  readonly willBeCleared: Promise<boolean>;
}

/** Copies secrets that leave the clipboard after a minute, unless the person has copied something else since. */
export function createSecretCopy(board: Clipboard, clock: Clock, store: PlainStore) {
  let pending: CopyMark | null = null;
  let emptyReads = 0;
  let isReading = false;
  let stopTimer: Cancel = () => {};
  let stopListening: Cancel | null = null;

  function finish(): void {
    pending = null;
    store.delete(KEY);
    stopTimer();
    stopListening?.();
    stopListening = null;
  }

  function checkIn(ms: number): void {
    stopTimer();
    stopTimer = clock.setTimer(ms, () => void clear());
  }

  function clearLater(mark: CopyMark): void {
    pending = mark;
    store.set(KEY, JSON.stringify(mark));
    emptyReads = 0;
    checkIn(Math.max(0, mark.until - clock.now()));
    // Timers stand still while the phone sleeps.
    stopListening ??= board.onReturn(() => {
      if (pending && clock.now() >= pending.until) void clear();
    });
  }

  async function clear(): Promise<void> {
    const due = pending;
    if (!due || isReading) return;
    isReading = true;
    try {
      const found = await board.getText();
      if (pending !== due) return;
      if (found === '' && emptyReads < EMPTY_READS) {
        emptyReads++;
        checkIn(READ_AGAIN_MS);
        return;
      }
      if (digestOf(due.salt, found) === due.digest) await board.setText('');
      if (pending === due) finish();
    } catch {
      // The clipboard can't be read while another window is in front; the next return to the app tries again.
    } finally {
      isReading = false;
    }
  }

  async function canClear(own: CopyMark): Promise<boolean> {
    const can = await board.canReadLater({ asks: true });
    if (!can && pending === own) finish();
    return can;
  }

  return {
    /** Rejects when nothing was copied. */
    async copy(text: string): Promise<CopiedSecret> {
      const salt = randomUuid();
      const mark = { until: clock.now() + SECRET_COPY_MS, salt, digest: digestOf(salt, text) };
      const before = pending;
      // Noted before the secret is copied, as the app may end at any moment.
      clearLater(mark);
      try {
        await board.setText(text, { sensitive: true });
      } catch (error) {
        if (before) clearLater(before);
        else finish();
        throw error;
      }
      return { willBeCleared: canClear(mark) };
    },

    /** Clears what was copied before the app ended. */
    async resume(): Promise<void> {
      const left = readMark(store.get(KEY));
      if (!left || pending) return;
      // Nobody who has just opened the app expects a question about the clipboard.
      const can = await board.canReadLater({ asks: false });
      if (pending) return;
      if (can) clearLater({ ...left, until: Math.min(left.until, clock.now() + SECRET_COPY_MS) });
      else finish();
    },
  };
}

/** The app has one clipboard, and so one secret on it at most. */
export const secretCopy = createSecretCopy(clipboard, systemClock, plainStore);
