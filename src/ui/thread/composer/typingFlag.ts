import type { Cancel, Clock } from '../../../platform/clock';
import { TYPING_AUTOCLEAR_MS, TYPING_IDLE_MS } from '../../../vocabulary/chat/timing';

/**
 * The others hide the mark after `TYPING_AUTOCLEAR_MS`. The next keystroke may be up to `TYPING_IDLE_MS` away, so the
 * mark is renewed that much earlier.
 */
const SAY_AGAIN_MS = TYPING_AUTOCLEAR_MS - TYPING_IDLE_MS;

/** Tells the others that the person is typing, until the text is empty or has not changed for a while. */
export class TypingFlag {
  private said = false;
  private saidAt = 0;
  private stopIdleTimer: Cancel = () => {};

  constructor(
    private readonly onTyping: (isTyping: boolean) => void,
    private readonly clock: Clock,
  ) {}

  /** Called with each change of the text. */
  note(text: string): void {
    this.stopIdleTimer();
    this.say(text.trim() !== '');
    this.stopIdleTimer = this.clock.setTimer(TYPING_IDLE_MS, () => this.say(false));
  }

  stop(): void {
    this.stopIdleTimer();
    this.say(false);
  }

  private say(isTyping: boolean): void {
    const now = this.clock.now();
    if (isTyping === this.said && !(isTyping && now - this.saidAt >= SAY_AGAIN_MS)) return;
    this.said = isTyping;
    this.saidAt = now;
    this.onTyping(isTyping);
  }
}
