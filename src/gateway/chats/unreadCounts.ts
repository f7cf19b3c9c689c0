// What is unread in each conversation: the server's counts, and what was read here that it doesn't know of yet.
import { LiveMap } from '../../state/live';
import type { Signal } from '../../state/signal';
import { badgesAfterRead, clampMentionUnread, lowerCount } from '../../vocabulary/chat/conversationState';
import type { Names } from './historyWindows';

/** How far the person has read on this device. */
interface ReadMark {
  readonly names: Names;
  readonly upToTs: number;
  /** The server's counts may have been made without this mark, until the history tells what is unread after it. */
  readonly isUncounted: boolean;
}

export interface ServerCount {
  readonly id: string;
  /** Set for channels. */
  readonly communityId?: string;
  readonly unread?: number | undefined;
  readonly mentionUnread?: number | undefined;
  /** When something last happened there, where the server says it. */
  readonly lastActivityTs?: number;
}

interface UnreadCountsOptions {
  readonly signal: Pick<Signal, 'changed'>;
  readonly sendMark: (names: Names, upToTs: number) => void;
}

export class UnreadCounts {
  readonly unread: LiveMap<string, number>;
  readonly mentions: LiveMap<string, number>;
  private readonly marks = new Map<string, ReadMark>();
  /** Where the same mark was sent again on this connection: a server may answer each one with new counts. */
  private readonly repeated = new Set<string>();

  constructor(private readonly options: UnreadCountsOptions) {
    this.unread = new LiveMap(options.signal);
    this.mentions = new LiveMap(options.signal);
  }

  /** Marks may have been lost with the last connection. */
  onConnected(): void {
    this.repeated.clear();
  }

  add(key: string, isMention: boolean): void {
    this.unread.set(key, (this.unread.get(key) ?? 0) + 1);
    if (isMention) this.mentions.set(key, (this.mentions.get(key) ?? 0) + 1);
  }

  /** Clears the badges; the server hears of it by `sendRead`. */
  markRead(key: string): void {
    if (this.unread.get(key)) this.unread.set(key, 0);
    if (this.mentions.get(key)) this.mentions.set(key, 0);
  }

  sendRead(key: string, names: Names, upToTs: number): void {
    if (this.noteRead(key, names, upToTs)) this.options.sendMark(names, upToTs);
  }

  /** False if the person is known to have read as far. */
  noteRead(key: string, names: Names, upToTs: number): boolean {
    if (upToTs <= (this.marks.get(key)?.upToTs ?? Number.NEGATIVE_INFINITY)) return false;
    this.marks.set(key, { names, upToTs, isUncounted: true });
    this.repeated.delete(key);
    return true;
  }

  /**
   * Replaces the counts with the server's, except where everything was read here since. Gives the conversations where
   * only the history can tell how much of the server's count is still unread.
   */
  recount(
    counts: Iterable<ServerCount>,
    isLookedAt: (key: string) => boolean,
  ): readonly (readonly [key: string, names: Names])[] {
    const unread = new Map<string, number>();
    const mentions = new Map<string, number>();
    const unclear: (readonly [string, Names])[] = [];
    for (const { id, unread: n = 0, mentionUnread: m = 0, lastActivityTs } of counts) {
      if (n <= 0 || isLookedAt(id)) continue;
      const mark = this.marks.get(id);
      const isRead = mark && lastActivityTs !== undefined && lastActivityTs <= mark.upToTs;
      if (mark && !this.repeated.has(id)) {
        this.repeated.add(id);
        this.options.sendMark(mark.names, mark.upToTs);
        if (mark.isUncounted && !isRead) unclear.push([id, mark.names]);
      }
      if (isRead) continue;
      unread.set(id, n);
      if (m > 0) mentions.set(id, m);
    }
    this.unread.replace(unread);
    this.mentions.replace(clampMentionUnread(unread, mentions));
    return unclear;
  }

  /**
   * To be called when the history can tell what is unread. Returns how far the person has read here; undefined when that
   * is not known, or nothing counts as unread.
   */
  settleMark(key: string): number | undefined {
    const mark = this.unread.get(key) ? this.marks.get(key) : undefined;
    // Counts that are still to come on this connection may lack the mark, too.
    if (mark && this.repeated.has(key)) this.marks.set(key, { ...mark, isUncounted: false });
    return mark?.upToTs;
  }

  /** Returns what is still unread. */
  onReadElsewhere(key: string, frame: Parameters<typeof badgesAfterRead>[0]) {
    const left = badgesAfterRead(frame);
    this.lower(key, left.unread, left.mention);
    return left;
  }

  /** Lowers the counts to these, never raises them; an absent one changes nothing. */
  lower(key: string, unread: number | undefined, mentions: number | undefined): void {
    this.unread.replace(lowerCount(this.unread.snapshot, key, unread));
    this.mentions.replace(lowerCount(this.mentions.snapshot, key, mentions));
    const most = this.unread.get(key) ?? 0;
    if ((this.mentions.get(key) ?? 0) > most) this.setMentions(key, most);
  }

  setMentions(key: string, count: number): void {
    const most = Math.min(count, this.unread.get(key) ?? 0);
    if (most > 0) this.mentions.set(key, most);
    else this.mentions.delete(key);
  }

  keep(isKept: (key: string) => boolean): void {
    this.unread.keep(isKept);
    this.mentions.keep(isKept);
    for (const key of this.marks.keys()) if (!isKept(key)) this.marks.delete(key);
  }
}
