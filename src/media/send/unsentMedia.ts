// Media in a composer or on their way to the server are in no outbox yet. Until they are, they are kept on disk here,
// so that nothing is lost when the app ends.

import { whenIdle } from '../../platform/idle';
import { log } from '../../platform/log';
import { type Folder, isDiskFull } from '../../platform/storage/files';
import { notePending } from '../../platform/storage/pendingWork';
import { KeptValue } from '../../state/keptValue';
import { createStore } from '../../state/store';
import type { StoreCell } from '../../state/storeCell';
import type { DraftKey } from '../../state/stores/drafts';
import type { Mention, ReplyTarget } from '../../vocabulary/chat/messages';
import type { RetentionPick } from '../../vocabulary/files/retention';
import { newId } from '../../vocabulary/ids';
import { isObject } from '../../vocabulary/jsonObject';
import type { PreparedMedia } from '../types';

/** What goes back into the composer when the message could not be sent. */
export interface SentDraft {
  readonly key: DraftKey;
  readonly text: string;
  readonly picked: readonly Mention[];
  readonly replyTarget?: ReplyTarget | null;
  /** What the person chose; null when they chose nothing. */
  readonly retention: RetentionPick | null;
  /** The message waits in its composer, and nobody has tried to send it. Its text is kept with the other drafts. */
  readonly isWaiting?: boolean;
  /** The conversation's name, for notices. Notes of earlier versions have none. */
  readonly title?: string;
}

/** An item without its contents, which lie in the media folder. */
type StoredItem = Omit<PreparedMedia, 'file'>;

interface Entry extends SentDraft {
  readonly id: string;
  readonly items: readonly StoredItem[];
  /** The items' files were in the media folder when this was written. If they are gone later, the message was sent. */
  readonly isCopied?: boolean;
}

interface UnsentMessage extends SentDraft {
  readonly items: readonly PreparedMedia[];
}

const FOLDER = 'sending/';
const pathOf = (itemId: string) => `${FOLDER}${itemId}`;

function parse(text: string | null): readonly Entry[] {
  const stored: unknown = text === null ? null : JSON.parse(text);
  return Array.isArray(stored) ? stored.filter(isObject).map((entry) => entry as unknown as Entry) : [];
}

export class UnsentMedia {
  /** All notes. An item may be in two of them for a moment. */
  private readonly entries = createStore<readonly Entry[]>([]);
  private readonly kept: KeptValue<readonly Entry[]>;
  /** Ids of the notes that were made here, rather than by the last run of the app. */
  private readonly noted = new Set<string>();
  /** Ids of items whose files are in the folder, or are being copied there. */
  private readonly copied = new Set<string>();
  /** Replaced when the notes pass to the next window or sign-in: what was begun before leaves them alone. */
  private life = {};
  /** Whether the last copy failed because the disk was full. */
  private isFull = false;

  constructor(
    cell: StoreCell,
    private readonly media: () => Folder,
    private readonly onFull: () => void,
  ) {
    this.kept = new KeptValue(this.entries, cell, { parse, serialize: JSON.stringify });
  }

  /**
   * Writes a message down. Gives the function that deletes the note, to be called once the message was sent or is noted
   * elsewhere; it also deletes the items' files, unless another note has them.
   */
  note(draft: SentDraft, items: readonly PreparedMedia[]): () => void {
    const { key, text, picked, replyTarget, retention, isWaiting, title } = draft;
    const id = newId();
    const stored = items.map(({ file: _, ...item }): StoredItem => item);
    const isCopied = stored.length > 0 && stored.every(this.hasCopy);
    this.noted.add(id);
    this.kept.change((entries) => [
      ...entries,
      { id, key, text, picked, replyTarget, retention, isWaiting, title, items: stored, isCopied },
    ]);
    // Also the next window has to wait for it, or it would find the note without the files.
    void notePending(this.copy(items));
    return () => {
      if (!this.noted.delete(id)) return;
      this.strike([id]);
      for (const item of stored) if (!this.isNoted(item.id)) this.deleteCopy(item.id);
    };
  }

  /**
   * Hands over the messages that the last run of the app has left, once. `take` must note again what is still to be
   * kept.
   */
  async giveBack(take: (message: UnsentMessage) => void): Promise<void> {
    const { life } = this;
    const old = (await this.kept.load()).filter(({ id }) => !this.noted.has(id));
    // If nothing comes back, only leftover files are deleted here, for which nobody waits.
    if (old.length === 0) await whenIdle();
    const folder = this.media();
    await folder.ready;
    // If the store can't be read, nobody knows which files are still needed; the next start tries again.
    if (life !== this.life || !this.kept.isKnown) return;
    for (const { id: _, items, isCopied, ...draft } of old) {
      // The message was sent, but the app ended before the note and perhaps some of the files were deleted. Of a message
      // that waits in its composer, the person may have removed single items.
      const isLeft = draft.isWaiting ? items.some(this.hasCopy) : items.every(this.hasCopy);
      if (isCopied && !isLeft) continue;
      const found = await Promise.all(items.map((item) => this.find(item)));
      if (life !== this.life) return;
      take({ ...draft, items: found.flat() });
    }
    this.strike(old.map(({ id }) => id));
    for (const path of folder.names(FOLDER)) {
      const itemId = path.slice(FOLDER.length);
      if (!this.isNoted(itemId)) this.deleteCopy(itemId);
    }
  }

  /** Leaves the notes on disk, for the next window or the same person's next sign-in. Their files are still copied. */
  setAside(): void {
    this.life = {};
    this.noted.clear();
    this.copied.clear();
  }

  forget(): void {
    this.setAside();
    this.kept.change(() => []);
  }

  private isNoted(itemId: string): boolean {
    return this.entries.get().some(({ items }) => items.some(({ id }) => id === itemId));
  }

  private hasCopy = ({ id }: StoredItem): boolean => this.media().stat(pathOf(id)) !== null;

  private strike(ids: readonly string[]): void {
    if (ids.length > 0) this.kept.change((entries) => entries.filter(({ id }) => !ids.includes(id)));
  }

  private async find(item: StoredItem): Promise<PreparedMedia[]> {
    // The app ended while the item was in two notes; it comes back once.
    if (this.copied.has(item.id)) return [];
    const found = await this.read(item);
    if (!found) return [];
    this.copied.add(item.id);
    return [found];
  }

  /** Null until the copy is complete. */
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

  /** Copies the items' files into the media folder, in the background. */
  private async copy(items: readonly PreparedMedia[]): Promise<void> {
    for (const { id, file } of items) {
      if (this.copied.has(id) || !this.isNoted(id)) continue;
      this.copied.add(id);
      try {
        const writer = await this.media().openWriter(pathOf(id));
        // The account may have signed out meanwhile, or the message been sent.
        if (!this.isNoted(id)) {
          await writer.abort();
          continue;
        }
        await writer.write(file);
        await writer.close();
        this.isFull = false;
      } catch (error) {
        if (!this.isNoted(id)) continue;
        // The item can be sent without a copy.
        log.warn('[media] could not keep a copy of what is to be sent', error);
        this.deleteCopy(id);
        if (isDiskFull(error) && !this.isFull) this.onFull();
        this.isFull = isDiskFull(error);
      }
    }
  }
}
