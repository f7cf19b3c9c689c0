import type { Cancel, Clock } from '../../../platform/clock';
import { TYPING_IDLE_MS } from '../../../vocabulary/chat/timing';

/** Tells the others that somebody is writing, until the text is gone or rests. */
export class TypingFlag {
  private said = false;
  private stopIdleTimer: Cancel = () => {};

  constructor(
    private readonly onTyping: (isTyping: boolean) => void,
    private readonly clock: Clock,
  ) {}

  /** To be called with each change of the text. */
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
    if (isTyping === this.said) return;
    this.said = isTyping;
    this.onTyping(isTyping);
  }
}
