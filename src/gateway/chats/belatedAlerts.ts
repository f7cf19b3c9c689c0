// Notifications that no new message causes: for what was missed while the connection was broken, and for an edit or a
// deletion of the message that a notification shows.
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { UnreadCounts } from './unreadCounts';

export interface Belated {
  /**
   * The message whose notification this one replaces: another message, or the same one before its edit. Absent for a
   * message that was missed while the connection was broken.
   */
  readonly insteadOf?: string;
}

/** Called for a message worth a notification. A `belated` one isn't new: the app itself shows no notice for it. */
export type OnAlert = (
  message: ChatMessage,
  conversation: string,
  isMention: boolean,
  belated?: Belated,
) => void;

interface BelatedAlertsOptions {
  readonly counts: Pick<UnreadCounts, 'unread' | 'mentions'>;
  /** In a channel, only a mention is worth a notification. */
  readonly onlyMentions: boolean;
  readonly isOwn: (message: ChatMessage) => boolean;
  readonly isBlocked: (message: ChatMessage) => boolean;
  readonly isMention: (message: ChatMessage) => boolean;
  readonly onAlert: OnAlert;
  readonly isNotified: (messageId: string) => boolean;
  readonly onGone: (messageId: string) => void;
}

export class BelatedAlerts {
  /**
   * Conversations where messages may have been missed, with the time after which they were written. The newest page,
   * which shows them, has yet to come.
   */
  private readonly missed = new Map<string, number>();

  constructor(private readonly options: BelatedAlertsOptions) {}

  onMissed(key: string, since: number): void {
    if (!this.missed.has(key)) this.missed.set(key, since);
  }

  isAwaited(key: string): boolean {
    return this.missed.has(key);
  }

  /** Called when a new message is announced: what was missed before it needs no notification of its own. */
  onAlert(key: string, isMention: boolean): void {
    if (isMention || !this.options.onlyMentions) this.missed.delete(key);
  }

  onNewestPage(key: string, messages: readonly ChatMessage[]): void {
    const since = this.missed.get(key);
    if (since === undefined) return;
    this.missed.delete(key);
    // There may be none: some servers count a call as activity, too.
    const missed = messages.filter(({ ts }) => ts > since);
    this.tell(key, missed, {});
  }

  onEdited(key: string, message: ChatMessage): void {
    const { isNotified, isMention, onlyMentions, onAlert } = this.options;
    if (!isNotified(message.id)) return;
    onAlert(message, key, onlyMentions || isMention(message), { insteadOf: message.id });
  }

  /** `left`: what is loaded of the conversation without that message. */
  onDeleted(key: string, messageId: string, left: readonly ChatMessage[]): void {
    const { isNotified, onGone } = this.options;
    if (isNotified(messageId) && !this.tell(key, left, { insteadOf: messageId })) onGone(messageId);
  }

  keep(isKept: (key: string) => boolean): void {
    for (const key of this.missed.keys()) if (!isKept(key)) this.missed.delete(key);
  }

  private tell(key: string, messages: readonly ChatMessage[], belated: Belated): boolean {
    const { counts, onlyMentions, isOwn, isBlocked, isMention, onAlert } = this.options;
    let unread = counts.unread.get(key) ?? 0;
    if (onlyMentions && !counts.mentions.get(key)) return false;
    let newest: ChatMessage | undefined;
    for (let at = messages.length - 1; at >= 0 && unread > 0; at--) {
      const message = messages[at]!;
      if (isOwn(message)) continue;
      unread--;
      if (isBlocked(message)) continue;
      // If no unread mention is loaded, the newest message stands for it.
      newest ??= message;
      if (!onlyMentions || isMention(message)) {
        newest = message;
        break;
      }
    }
    if (!newest) return false;
    onAlert(newest, key, onlyMentions || isMention(newest), belated);
    return true;
  }
}
