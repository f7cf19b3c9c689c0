import { type Clipboard, clipboard } from '../platform/clipboard';
import { type Cancel, type Clock, systemClock } from '../platform/clock';

export const SECRET_COPY_MS = 60_000;
/** A phone that has just been woken may find nothing at first. */
const EMPTY_READS = 4;
const READ_AGAIN_MS = 500;

interface PendingClear {
  readonly text: string;
  readonly until: number;
  emptyReads: number;
}

export interface CopiedSecret {
  /** False where the app may not look at the clipboard later: it never clears what it doesn't know. */
  readonly willBeCleared: Promise<boolean>;
}

/** Copies secrets that leave the clipboard after a minute, unless the person has copied something else since. */
export function createSecretCopy(board: Clipboard, clock: Clock) {
  let pending: PendingClear | null = null;
  let isReading = false;
  let stopTimer: Cancel = () => {};
  let stopListening: Cancel | null = null;

  function finish(): void {
    pending = null;
    stopTimer();
    stopListening?.();
    stopListening = null;
  }

  function checkIn(ms: number): void {
    stopTimer();
    stopTimer = clock.setTimer(ms, () => void clearIfDue());
  }

  async function clearIfDue(): Promise<void> {
    const due = pending;
    if (!due || isReading || clock.now() < due.until) return;
    isReading = true;
    try {
      const found = await board.getText();
      if (pending !== due) return;
      if (found === '' && due.emptyReads < EMPTY_READS) {
        due.emptyReads++;
        checkIn(READ_AGAIN_MS);
        return;
      }
      if (found === due.text) await board.setText('');
      if (pending === due) finish();
    } catch {
      // Another window is in front; the next return tries again.
    } finally {
      isReading = false;
    }
  }

  async function canClear(own: PendingClear): Promise<boolean> {
    const can = await board.canReadLater();
    if (!can && pending === own) finish();
    return can;
  }

  /** Rejects when nothing was copied. */
  return async (text: string): Promise<CopiedSecret> => {
    await board.setText(text, { sensitive: true });
    const own = { text, until: clock.now() + SECRET_COPY_MS, emptyReads: 0 };
    pending = own;
    checkIn(SECRET_COPY_MS);
    stopListening ??= board.onReturn(() => void clearIfDue());
    return { willBeCleared: canClear(own) };
  };
}

/** The app has one clipboard, and so one secret on it at most. */
export const copySecretForAMinute = createSecretCopy(clipboard, systemClock);
