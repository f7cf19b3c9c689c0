// The newest message of each conversation, for the list of conversations. The server's list gives its text without its
// id; what is known here replaces that text, so that none stays which was edited or deleted.
import { LiveMap } from '../../state/live';
import type { Signal } from '../../state/signal';
import { applyEditedFrame } from '../../vocabulary/chat/conversationState';
import { type HistoryPage, newestOf, pageReachesBackTo } from '../../vocabulary/chat/history';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import { previewBody, previewKindOfMessage } from '../../vocabulary/chat/previews';
import type { ConversationSummary } from '../../vocabulary/people/people';
import type { EditedFrame } from './frames';

interface NewestMessagesOptions {
  readonly signal: Signal;
  /** Whether the message came live since the connection was made. */
  readonly cameLive: (message: ChatMessage) => boolean;
  /** Asks for the newest page, which then reaches `onPage`. */
  readonly ask: (key: string) => void;
}

/**
 * A frame may not name its conversation, as when a secret message is deleted. Only this many, the latest active ones, are
 * then asked about: the account may have hundreds.
 */
const MAX_DOUBTED = 20;

const isTextOf = (message: ChatMessage, { lastMessage }: ConversationSummary): boolean =>
  message.fromUserId === lastMessage?.fromUserId &&
  previewBody(message.body, previewKindOfMessage(message)) ===
    previewBody(lastMessage.body, lastMessage.kind);

/** Some servers send no texts with their list. Once a connection, direct conversations are then asked for theirs. */
const isAskedFor = ({ kind, lastMessage }: ConversationSummary): boolean => kind === 'dm' && !lastMessage;

export class NewestMessages {
  /** Null where no text may be shown: the conversation is empty, or its newest page has yet to come. */
  readonly known: LiveMap<string, ChatMessage | null>;
  private listed: ReadonlyMap<string, ConversationSummary> = new Map();

  constructor(private readonly options: NewestMessagesOptions) {
    this.known = new LiveMap(options.signal);
  }

  /** Takes the server's list, which may be a moment older than a message that came live. */
  onList(summaries: readonly ConversationSummary[]): void {
    this.listed = new Map(summaries.map((summary) => [summary.id, summary]));
    this.known.keep((key) => {
      const [message, summary] = [this.known.get(key), this.listed.get(key)];
      if (!message) return false;
      if (this.options.cameLive(message) && message.ts >= (summary?.lastActivityTs ?? 0)) return true;
      if (summary && isAskedFor(summary)) return true;
      return message.ts === summary?.lastActivityTs && isTextOf(message, summary);
    });
  }

  onMessage(key: string, message: ChatMessage): void {
    if (message.ts >= this.lastTsOf(key)) this.known.set(key, message);
  }

  /** The time of the newest message, as far as it is known. */
  lastTsOf(key: string): number {
    const known = this.known.get(key);
    return known === undefined ? (this.listed.get(key)?.lastActivityTs ?? 0) : (known?.ts ?? 0);
  }

  /**
   * Whether the server's last list has counted this new message, as it has all until the one that it shows has come.
   * To be called before `onMessage`.
   */
  isListed(key: string, { ts }: ChatMessage): boolean {
    return ts > (this.known.get(key)?.ts ?? 0) && ts <= (this.listed.get(key)?.lastActivityTs ?? 0);
  }

  /** The time of the message in the server's list, if somebody else wrote it and the newest page lacks it. */
  listedGone(key: string, page: HistoryPage<ChatMessage>, selfId: string | null): number | undefined {
    const summary = this.listed.get(key);
    if (!summary?.lastMessage || summary.lastMessage.fromUserId === selfId) return undefined;
    const { lastActivityTs } = summary;
    if (pageReachesBackTo(page) >= lastActivityTs) return undefined;
    const last = newestOf(page.messages.filter(({ ts }) => ts <= lastActivityTs));
    // After the message, there may have been other activity, such as a call.
    const isListed = last && (last.ts === lastActivityTs || isTextOf(last, summary));
    return isListed ? undefined : lastActivityTs;
  }

  /** `newest`: the last message on the newest page. */
  onPage(key: string, newest: ChatMessage | undefined): void {
    const known = this.known.get(key);
    if (known && this.options.cameLive(known) && known.ts > (newest?.ts ?? 0)) return;
    this.known.set(key, newest ?? null);
  }

  /** `isOlder`: the message is loaded, and there are newer ones. */
  onEdited(key: string | undefined, edit: EditedFrame, isOlder: boolean): void {
    for (const [id, message] of this.knownAt(key)) {
      if (message?.id === edit.messageId) {
        this.known.set(id, applyEditedFrame(message, edit));
        return;
      }
    }
    if (!isOlder) this.doubt(key, edit.fromUserId);
  }

  /** `next`: the newest message that is left in the loaded window. */
  onDeleted(
    key: string | undefined,
    messageId: string,
    next: ChatMessage | undefined,
    isOlder: boolean,
    authorId?: string,
  ): void {
    for (const [id, message] of this.knownAt(key)) {
      if (message?.id !== messageId) continue;
      this.known.set(id, next ?? null);
      if (!next) this.options.ask(id);
      return;
    }
    if (!isOlder) this.doubt(key, authorId);
  }

  /** Whether the newest page is on its way, or `onDeleted` asks for it because only the server's list has a text. */
  asksItself(key: string): boolean {
    const known = this.known.get(key);
    return known === undefined ? this.listed.get(key)?.lastMessage !== undefined : known === null;
  }

  private knownAt(key: string | undefined): Iterable<readonly [string, ChatMessage | null | undefined]> {
    return key === undefined ? [...this.known.entries()] : [[key, this.known.get(key)]];
  }

  reset(): void {
    this.listed = new Map();
    this.known.clear();
  }

  /**
   * The server's list may show the text of this unknown message: hides it and asks for the newest page. Not every frame
   * says who wrote the message.
   */
  private doubt(key: string | undefined, authorId: string | undefined): void {
    for (const summary of key === undefined ? this.latestListed() : [this.listed.get(key)]) {
      if (!summary?.lastMessage || this.known.has(summary.id)) continue;
      if (authorId !== undefined && summary.lastMessage.fromUserId !== authorId) continue;
      this.known.set(summary.id, null);
      this.options.ask(summary.id);
    }
  }

  private latestListed(): readonly ConversationSummary[] {
    const latestFirst = [...this.listed.values()].sort((a, b) => b.lastActivityTs - a.lastActivityTs);
    return latestFirst.slice(0, MAX_DOUBTED);
  }
}
