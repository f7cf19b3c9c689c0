// Pictures that wait in a composer or are on their way stand in no outbox. They are written down here until they do,
// so that the end of the app loses nothing of them.
import { type Folder, isDiskFull } from '../../platform/files';
import { log } from '../../platform/log';
import { KeptValue } from '../../state/keptValue';
import { createStore } from '../../state/store';
import type { StoreCell } from '../../state/storeCell';
import type { DraftKey } from '../../state/stores/drafts';
import type { Mention, ReplyTarget } from '../../vocabulary/chat/messages';
import type { RetentionPick } from '../../vocabulary/files/media';
import { newId } from '../../vocabulary/ids';
import { isObject } from '../../vocabulary/jsonObject';
import type { PreparedMedia } from '../types';

/** What goes back into the composer when the message could not be sent. */
export interface SentDraft {
  readonly key: DraftKey;
  readonly text: string;
  readonly picked: readonly Mention[];
  readonly replyTarget?: ReplyTarget | null;
  /** As the person chose it. */
  readonly retention: RetentionPick | null;
  /** Nobody has tried to send it yet. Its text is kept with the other drafts. */
  readonly isWaiting?: boolean;
}

/** An item without its contents, which lie in the media folder. */
type StoredItem = Omit<PreparedMedia, 'file'>;

interface Entry extends SentDraft {
  readonly id: string;
  readonly items: readonly StoredItem[];
  /** The contents of its items lay in the media folder already. They leave it only when the message has gone. */
  readonly isCopied?: boolean;
}

export interface UnsentMessage extends SentDraft {
  readonly items: readonly PreparedMedia[];
}

const FOLDER = 'sending/';
const pathOf = (itemId: string) => `${FOLDER}${itemId}`;

function parse(text: string | null): readonly Entry[] {
  const stored: unknown = text === null ? null : JSON.parse(text);
  return Array.isArray(stored) ? stored.filter(isObject).map((entry) => entry as unknown as Entry) : [];
}

export class UnsentMedia {
  private readonly kept: KeptValue<readonly Entry[]>;
  /** What was noted since the app started, by note. The same item may stand in two for a moment. */
  private readonly noted = new Map<string, readonly StoredItem[]>();
  /** The items whose contents lie in the folder, or are on their way there. */
  private readonly copied = new Set<string>();
  /** The last copy found no room. */
  private isFull = false;

  constructor(
    cell: StoreCell,
    private readonly media: () => Folder,
    private readonly onFull: () => void,
  ) {
    this.kept = new KeptValue(createStore<readonly Entry[]>([]), cell, { parse, serialize: JSON.stringify });
  }

  /**
   * Gives the function that strikes it out again, once the message has gone or is noted elsewhere. Until then the
   * contents of its items must not be let go.
   */
  note(draft: SentDraft, items: readonly PreparedMedia[]): () => void {
    const { key, text, picked, replyTarget, retention, isWaiting } = draft;
    const id = newId();
    const stored = items.map(({ file: _, ...item }): StoredItem => item);
    const isCopied = stored.length > 0 && stored.every(this.hasCopy);
    this.noted.set(id, stored);
    this.kept.change((entries) => [
      ...entries,
      { id, key, text, picked, replyTarget, retention, isWaiting, items: stored, isCopied },
    ]);
    void this.copy(items);
    return () => {
      if (!this.noted.delete(id)) return;
      this.strike([id]);
      for (const item of stored) if (!this.isNoted(item.id)) this.deleteCopy(item.id);
    };
  }

  /** Hands over what the last run of the app has left, once. Whoever takes it notes what is still to be kept. */
  async giveBack(take: (message: UnsentMessage) => void): Promise<void> {
    const old = (await this.kept.load()).filter(({ id }) => !this.noted.has(id));
    const folder = this.media();
    await folder.ready;
    for (const { id: _, items, isCopied, ...draft } of old) {
      // The app ended after the message had gone, and before its note had.
      if (isCopied && !items.some(this.hasCopy)) continue;
      const found = await Promise.all(items.map((item) => this.find(item)));
      take({ ...draft, items: found.flat() });
    }
    this.strike(old.map(({ id }) => id));
    for (const path of folder.names(FOLDER)) {
      const itemId = path.slice(FOLDER.length);
      if (!this.isNoted(itemId)) this.deleteCopy(itemId);
    }
  }

  /** What is noted stays, for the next time that the same person signs in. */
  setAside(): void {
    this.noted.clear();
    this.copied.clear();
  }

  forget(): void {
    this.noted.clear();
    this.copied.clear();
    this.kept.change(() => []);
  }

  /** With the copies made here in place of the person's own files, which may have changed or gone since. */
  async asPicked(items: readonly PreparedMedia[]): Promise<readonly PreparedMedia[]> {
    return Promise.all(items.map(async (item) => (item.kind && (await this.read(item))) || item));
  }

  private isNoted(itemId: string): boolean {
    return [...this.noted.values()].some((items) => items.some(({ id }) => id === itemId));
  }

  private hasCopy = ({ id }: StoredItem): boolean => this.media().stat(pathOf(id)) !== null;

  private strike(ids: readonly string[]): void {
    if (ids.length > 0) this.kept.change((entries) => entries.filter(({ id }) => !ids.includes(id)));
  }

  private async find(item: StoredItem): Promise<PreparedMedia[]> {
    // The app ended just as the item went from one note to the next.
    if (this.copied.has(item.id)) return [];
    const found = await this.read(item);
    if (!found) return [];
    this.copied.add(item.id);
    return [found];
  }

  /** Null as long as there is no whole copy. */
  private async read(item: StoredItem): Promise<PreparedMedia | null> {
    const file = await this.media()
      .blob(pathOf(item.id))
      .catch(() => null);
    if (file?.size !== item.bytes) return null;
    return { ...item, file: file.slice(0, file.size, item.mime) } as PreparedMedia;
  }

  private deleteCopy(itemId: string): void {
    this.copied.delete(itemId);
    this.media()
      .delete(pathOf(itemId))
      .catch(() => {});
  }

  /** Nobody waits for it. */
  private async copy(items: readonly PreparedMedia[]): Promise<void> {
    for (const { id, file } of items) {
      if (this.copied.has(id) || !this.isNoted(id)) continue;
      this.copied.add(id);
      try {
        const writer = await this.media().openWriter(pathOf(id));
        // The account, or the message, may have gone by now.
        if (!this.isNoted(id)) {
          await writer.abort();
          continue;
        }
        await writer.write(file);
        await writer.close();
        this.isFull = false;
      } catch (error) {
        if (!this.isNoted(id)) continue;
        // It can be sent all the same.
        log.warn('[media] could not keep a copy of what is to be sent', error);
        this.deleteCopy(id);
        if (isDiskFull(error) && !this.isFull) this.onFull();
        this.isFull = isDiskFull(error);
      }
    }
  }
}
