// A message deleted before it was read must leave the unread counts. No frame says whether it was counted: that has to
// be found out from the loaded messages, which may not reach back far enough.
import { isMentionOf } from '../../vocabulary/chat/conversationState';
import { pageReachesBackTo } from '../../vocabulary/chat/history';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { HistoryFrame } from './frames';
import type { HistoryWindows, Names } from './historyWindows';
import type { NewestMessages } from './newestMessages';
import type { UnreadCounts } from './unreadCounts';

interface DeletedUnreadOptions {
  readonly counts: UnreadCounts;
  readonly windows: HistoryWindows<ChatMessage>;
  readonly newest: NewestMessages;
  readonly selfId: () => string | null;
  readonly isMention: (message: ChatMessage) => boolean;
  readonly namesOf: (key: string) => Names;
}

export class DeletedUnread {
  /** Conversations where a message was deleted that isn't loaded, and that may have been an unread mention. */
  private readonly doubted = new Set<string>();
  /**
   * Conversations where messages were deleted before the newest page came, with the times of those that were loaded.
   * Only that page tells which of them were unread.
   */
  private readonly unplaced = new Map<string, readonly number[]>();

  constructor(private readonly options: DeletedUnreadOptions) {}

  /** Called when the server has sent new counts: they leave out what was deleted before. */
  clear(): void {
    this.doubted.clear();
    this.unplaced.clear();
  }

  /** To be called while the message is still loaded: the newest messages by others are the unread ones. */
  onDeleted(key: string, messageId: string): void {
    const { counts, windows, newest, isMention } = this.options;
    const unread = counts.unread.get(key) ?? 0;
    if (unread === 0 || windows.at(key).isParked) return;
    const loaded = windows.at(key).now.find((m) => m.id === messageId);
    if (loaded?.fromUserId === this.options.selfId()) return;
    const others = this.othersIn(key);
    const mentions = counts.mentions.get(key) ?? 0;
    // Until the newest page has come, only messages that came live are known to follow one another without a gap.
    const isPlaced =
      windows.at(key).place === 'present' || (loaded !== undefined && windows.cameLive(loaded));
    if (loaded && isPlaced) {
      if (!others.slice(-unread).includes(loaded)) return;
      counts.lower(key, unread - 1, isMention(loaded) ? mentions - 1 : mentions);
      return;
    }
    const isDoubted = mentions > 0 && (!isPlaced || others.length < unread) && !this.doubted.has(key);
    if (isDoubted) this.doubted.add(key);
    const before = this.unplaced.get(key);
    if (!isPlaced) this.unplaced.set(key, [...(before ?? []), ...(loaded ? [loaded.ts] : [])]);
    if (isDoubted || (!isPlaced && !before && !newest.asksItself(key))) this.askNewest(key);
  }

  /** Settles the deletions that waited for the newest page. */
  onNewestPage(key: string, page: HistoryFrame): void {
    const { counts, newest, selfId } = this.options;
    const loaded = this.unplaced.get(key);
    if (!loaded) return;
    this.unplaced.delete(key);
    const me = selfId();
    const unread = counts.unread.get(key) ?? 0;
    const from = pageReachesBackTo(page);
    const listed = newest.listedGone(key, page, me);
    const gone = listed === undefined || loaded.includes(listed) ? loaded : [...loaded, listed];
    // Others may have come live since the server read the page.
    const all = [...gone, ...this.othersIn(key).map((m) => m.ts)];
    const wasUnread = (ts: number) => ts > from && all.filter((other) => other > ts).length < unread;
    counts.lower(key, unread - gone.filter(wasUnread).length, undefined);
    // A page back to where the person has read, or to the conversation's start, holds all that can be unread.
    const readUpTo = page.reads?.find(({ userId }) => userId === me)?.upToTs ?? 0;
    if (from <= readUpTo) {
      this.countFrom(key, readUpTo, this.options.windows.at(key).loadedSince(readUpTo) ?? page.messages);
    }
  }

  /** Called after each page that was taken in: loads older ones until all unread messages are there, then counts. */
  onPage(key: string): void {
    if (!this.doubted.has(key)) return;
    const { counts, windows, isMention, namesOf } = this.options;
    const unread = counts.unread.get(key) ?? 0;
    const others = this.othersIn(key);
    const isWhole = others.length >= unread || windows.at(key).hasMore === false;
    if (!isWhole && !windows.at(key).isParked) {
      windows.loadOlder(key, namesOf(key));
      return;
    }
    this.doubted.delete(key);
    if (unread === 0 || windows.at(key).isParked) return;
    counts.lower(key, Math.min(unread, others.length), others.slice(-unread).filter(isMention).length);
  }

  /** Lowers the counts to the number of messages by others after `readUpTo`: no more can be unread. */
  countFrom(key: string, readUpTo: number, messages: readonly ChatMessage[]): void {
    const me = this.options.selfId() ?? undefined;
    const newer = messages.filter((m) => m.ts > readUpTo && m.fromUserId !== me);
    this.options.counts.lower(key, newer.length, newer.filter((m) => isMentionOf(m, me)).length);
  }

  private othersIn(key: string): readonly ChatMessage[] {
    const me = this.options.selfId();
    return this.options.windows.at(key).now.filter((m) => m.fromUserId !== me);
  }

  private askNewest(key: string): void {
    this.options.windows.askNewest(key, this.options.namesOf(key));
  }
}
