// A message whose pictures are on their way stands in no composer and in no outbox. It is written down here until it
// does, so that the end of the app loses nothing of it.
import type { Folder } from '../../platform/files';
import { log } from '../../platform/log';
import { KeptValue } from '../../state/keptValue';
import { createStore } from '../../state/store';
import type { StoreCell } from '../../state/storeCell';
import type { DraftKey } from '../../state/stores/drafts';
import type { Mention } from '../../vocabulary/chat/messages';
import type { RetentionPick } from '../../vocabulary/files/media';
import { newId } from '../../vocabulary/ids';
import { isObject } from '../../vocabulary/jsonObject';
import type { PreparedMedia } from '../types';

/** What goes back into the composer when the message could not be sent. */
export interface SentDraft {
  readonly key: DraftKey;
  readonly text: string;
  readonly picked: readonly Mention[];
  /** As the person chose it. */
  readonly retention: RetentionPick | null;
}

/** An item without its contents, which lie in the media folder. */
type StoredItem = Omit<PreparedMedia, 'file'>;

interface Entry extends SentDraft {
  readonly id: string;
  readonly items: readonly StoredItem[];
}

export interface UnfinishedSend extends SentDraft {
  readonly items: readonly PreparedMedia[];
}

export interface SendNote {
  /** What is sent, once it is known. */
  hold(items: readonly PreparedMedia[]): void;
  /** The message has gone, or gone back to its composer. */
  drop(): void;
}

const FOLDER = 'sending/';
const nameOf = (sendId: string, itemId: string) => `${FOLDER}${sendId}/${itemId}`;

function parse(text: string | null): readonly Entry[] {
  const stored: unknown = text === null ? null : JSON.parse(text);
  return Array.isArray(stored) ? stored.filter(isObject).map((entry) => entry as unknown as Entry) : [];
}

export class UnfinishedSends {
  private readonly kept: KeptValue<readonly Entry[]>;
  /** Begun since the app started. */
  private readonly current = new Set<string>();

  constructor(
    cell: StoreCell,
    private readonly media: () => Folder,
  ) {
    this.kept = new KeptValue(createStore<readonly Entry[]>([]), cell, { parse, serialize: JSON.stringify });
  }

  note(draft: SentDraft): SendNote {
    const { key, text, picked, retention } = draft;
    const id = newId();
    this.current.add(id);
    this.kept.change((entries) => [...entries, { id, key, text, picked, retention, items: [] }]);
    return {
      hold: (items) => void this.copy(id, items),
      drop: () => {
        this.current.delete(id);
        this.remove([id]);
        void this.media()
          .deleteAll(`${FOLDER}${id}/`)
          .catch(() => {});
      },
    };
  }

  /** What the last run of the app did not bring to its end; answers once. */
  async take(): Promise<readonly UnfinishedSend[]> {
    const entries = await this.kept.load();
    const old = entries.filter(({ id }) => !this.current.has(id));
    const folder = this.media();
    // What was given back earlier has been sent by now, or was thrown away.
    const wanted = new Set([...old.map(({ id }) => id), ...this.current]);
    await folder.ready;
    for (const name of folder.names(FOLDER)) {
      if (!wanted.has(name.split('/')[1] ?? '')) void folder.delete(name);
    }
    this.remove(old.map(({ id }) => id));
    return Promise.all(
      old.map(async ({ id, items, ...draft }) => {
        const found = await Promise.all(
          items.map(async (item) => {
            const file = await folder.blob(nameOf(id, item.id));
            if (file?.size !== item.bytes) return [];
            return [{ ...item, file: file.slice(0, file.size, item.mime) } as PreparedMedia];
          }),
        );
        return { ...draft, items: found.flat() };
      }),
    );
  }

  forget(): void {
    this.kept.change(() => []);
  }

  private remove(ids: readonly string[]) {
    if (ids.length > 0) this.kept.change((entries) => entries.filter(({ id }) => !ids.includes(id)));
  }

  /** Beside the upload, which doesn't wait for it. */
  private async copy(id: string, items: readonly PreparedMedia[]) {
    const stored = items.map(({ file: _, ...item }): StoredItem => item);
    this.kept.change((entries) =>
      entries.map((entry) => (entry.id === id ? { ...entry, items: stored } : entry)),
    );
    try {
      for (const item of items) {
        if (!this.current.has(id)) return;
        const writer = await this.media().openWriter(nameOf(id, item.id));
        await writer.write(item.file);
        await writer.close();
      }
    } catch (error) {
      // Dropped meanwhile, or the disk is full: what is lost then is only the safety net.
      if (this.current.has(id)) log.warn('[media] could not keep a copy of what is being sent', error);
    }
  }
}
