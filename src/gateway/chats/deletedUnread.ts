// A message that is deleted before the person has read it is unread no longer. No frame says so: whether it counted has
// to be found out from what is loaded, and that may not reach back far enough.
import { isMentionOf } from '../../vocabulary/chat/conversationState';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { HistoryFrame } from './frames';
import type { HistoryWindows, Names } from './historyWindows';
import type { NewestMessages } from './newestMessages';
import type { UnreadCounts } from './unreadCounts';

interface DeletedUnreadOptions {
  readonly counts: UnreadCounts;
  readonly windows: HistoryWindows;
  readonly newest: NewestMessages;
  readonly selfId: () => string | null;
  readonly isMention: (message: ChatMessage) => boolean;
  readonly namesOf: (key: string) => Names;
}

export class DeletedUnread {
  /** Where a message was deleted that isn't loaded, and that may have been one of the unread mentions. */
  private readonly doubted = new Set<string>();
  /** Where one was deleted before the newest page came, and that may have been the last that the server counted. */
  private readonly unplaced = new Set<string>();

  constructor(private readonly options: DeletedUnreadOptions) {}

  /** The server has counted anew. */
  clear(): void {
    this.doubted.clear();
    this.unplaced.clear();
  }

  /** To be called while the message is still loaded: the newest of others' messages are the unread ones. */
  onDeleted(key: string, messageId: string): void {
    const { counts, windows, newest, isMention } = this.options;
    const unread = counts.unread.get(key) ?? 0;
    if (unread === 0 || windows.isParked(key)) return;
    const others = this.othersIn(key);
    const gone = others.slice(-unread).find((m) => m.id === messageId);
    const isPlaced =
      windows.reachesPresent(key) || windows.messages.now(key)?.some((m) => m.id === messageId);
    if (!isPlaced && !this.unplaced.has(key)) {
      this.unplaced.add(key);
      // Without a newer message, the list of conversations needs that page as well.
      if (newest.known.get(key)) this.askNewest(key);
    }
    if (!gone && others.length < unread && counts.mentions.get(key) && !this.doubted.has(key)) {
      this.doubted.add(key);
      this.askNewest(key);
    }
    // Before what came live, messages may be missing that count.
    if (!gone || !(windows.isNews(gone) || windows.reachesPresent(key))) return;
    const mentions = counts.mentions.get(key) ?? 0;
    counts.lower(key, unread - 1, isMention(gone) ? mentions - 1 : mentions);
  }

  /** To be called before the newest page changes what is known of the newest message. */
  onNewestPage(key: string, page: HistoryFrame): void {
    const { counts, newest, selfId } = this.options;
    if (this.unplaced.delete(key) && newest.isListedGone(key, page, selfId()))
      counts.lower(key, (counts.unread.get(key) ?? 0) - 1, undefined);
  }

  /** To be called with each page that was taken: reads back until all that is unread is loaded, and counts again. */
  onPage(key: string): void {
    if (!this.doubted.has(key)) return;
    const { counts, windows, isMention, namesOf } = this.options;
    const unread = counts.unread.get(key) ?? 0;
    const others = this.othersIn(key);
    const isWhole = others.length >= unread || windows.hasMore.get(key) === false;
    if (!isWhole && !windows.isParked(key)) {
      windows.loadOlder(key, namesOf(key));
      return;
    }
    this.doubted.delete(key);
    if (unread === 0 || windows.isParked(key)) return;
    counts.lower(key, Math.min(unread, others.length), others.slice(-unread).filter(isMention).length);
  }

  /** What others wrote after that time, of these messages, is all that can be unread. */
  countFrom(key: string, readUpTo: number, messages: readonly ChatMessage[]): void {
    const me = this.options.selfId() ?? undefined;
    const newer = messages.filter((m) => m.ts > readUpTo && m.fromUserId !== me);
    this.options.counts.lower(key, newer.length, newer.filter((m) => isMentionOf(m, me)).length);
  }

  private othersIn(key: string): readonly ChatMessage[] {
    const me = this.options.selfId();
    return (this.options.windows.messages.now(key) ?? []).filter((m) => m.fromUserId !== me);
  }

  private askNewest(key: string): void {
    this.options.windows.askNewest(key, this.options.namesOf(key));
  }
}
