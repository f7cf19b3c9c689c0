// A message that is deleted before the person has read it is unread no longer. No frame says so: whether it counted has
// to be found out from what is loaded, and that may not reach back far enough.
import { isMentionOf } from '../../vocabulary/chat/conversationState';
import { pageReachesBackTo } from '../../vocabulary/chat/history';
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
  /**
   * Where one was deleted before the newest page came, which alone shows what is unread; with the times of those that
   * were loaded.
   */
  private readonly unplaced = new Map<string, readonly number[]>();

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
    if (unread === 0 || windows.at(key).isParked) return;
    const loaded = windows.at(key).now.find((m) => m.id === messageId);
    if (loaded?.fromUserId === this.options.selfId()) return;
    const others = this.othersIn(key);
    const mentions = counts.mentions.get(key) ?? 0;
    // Before what came live, messages may be missing that count.
    const isPlaced = windows.at(key).place === 'present' || (loaded !== undefined && windows.isNews(loaded));
    if (loaded && isPlaced) {
      if (!others.slice(-unread).includes(loaded)) return;
      counts.lower(key, unread - 1, isMention(loaded) ? mentions - 1 : mentions);
      return;
    }
    const isDoubted = mentions > 0 && (!isPlaced || others.length < unread) && !this.doubted.has(key);
    if (isDoubted) this.doubted.add(key);
    const before = this.unplaced.get(key);
    if (!isPlaced) this.unplaced.set(key, [...(before ?? []), ...(loaded ? [loaded.ts] : [])]);
    // Without a newer message, the list of conversations needs that page as well.
    if (isDoubted || (!isPlaced && !before && newest.known.get(key))) this.askNewest(key);
  }

  /** To be called before the newest page changes what is known of the newest message. */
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
    const all = [...gone, ...page.messages.filter((m) => m.fromUserId !== me).map((m) => m.ts)];
    const wasUnread = (ts: number) => ts > from && all.filter((other) => other > ts).length < unread;
    counts.lower(key, unread - gone.filter(wasUnread).length, undefined);
    // A group's page may tell how far the person has read. Of a whole conversation no more can be unread than it holds.
    const readUpTo = page.reads?.find(({ userId }) => userId === me)?.upToTs ?? 0;
    if (from <= readUpTo) this.countFrom(key, readUpTo, page.messages);
  }

  /** To be called with each page that was taken: reads back until all that is unread is loaded, and counts again. */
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

  /** What others wrote after that time, of these messages, is all that can be unread. */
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
