// What waits to be sent outlives the app in two sealed files. Their key lives and dies with the session, so
// that nobody who signs in later can read them.
import type { Bytes } from '../e2e/bytes';
import { randomBytes } from '../platform/crypto';
import type { Folder } from '../platform/files';
import { log } from '../platform/log';
import { type StoreCell, UNREADABLE } from '../state/storeCell';
import { base64ToBytes, bytesToBase64 } from '../vocabulary/base64';
import type { OutboxEntry } from '../vocabulary/chat/outbox';
import { isObject, jsonObject } from '../vocabulary/jsonObject';
import { capPersistedOutbox } from '../vocabulary/limits';
import { createOpQueue } from '../vocabulary/opQueue';
import { utf8ByteLength } from '../vocabulary/text';
import { MIN_SEALED_BYTES, openSealed, SEAL_KEY_BYTES, seal } from './sealed';

export const MAX_PERSISTED_JSON_BYTES = 3_145_728;
const MAX_FILE_BYTES = 4_194_304;
const MAX_SECRET_TEXT_LENGTH = 4_194_304;

const isOutboxEntry = (value: unknown): value is OutboxEntry =>
  isObject(value) &&
  Number.isFinite(value.queuedAt) &&
  isObject(value.msg) &&
  typeof value.msg.type === 'string';

export function parsePersistedOutbox(text: string): readonly OutboxEntry[] {
  const value = jsonObject(text);
  return Array.isArray(value) ? capPersistedOutbox(value.filter(isOutboxEntry)) : [];
}

/** The newest entries that fit. */
export function serializePersistedOutbox(entries: readonly OutboxEntry[]): string {
  const texts = capPersistedOutbox(entries).map((entry) => JSON.stringify(entry));
  let room = MAX_PERSISTED_JSON_BYTES - 2;
  let from = texts.length;
  while (from > 0) {
    room -= utf8ByteLength(texts[from - 1]!) + 1;
    if (room < 0) break;
    from--;
  }
  return `[${texts.slice(from).join(',')}]`;
}

interface SealedFile {
  readonly name: string;
  /** Whether the file goes when its newest state can't be written: an old one would send again. */
  readonly deleteWhenStale: boolean;
  /** The number of the newest write asked for; older ones are skipped. */
  writes: number;
  /** Set when its content is there but could not be read: writing would lose it. */
  unread: boolean;
}

const sealedFile = (name: string, deleteWhenStale: boolean): SealedFile => ({
  name,
  deleteWhenStale,
  writes: 0,
  unread: false,
});

export interface OutboxFiles {
  loadPersistedOutbox(): Promise<readonly OutboxEntry[]>;
  /** Takes the list as it is now and writes it soon; an empty one deletes the file. */
  savePersistedOutbox(entries: readonly OutboxEntry[]): void;
  loadPersistedSecretOutbox(): Promise<object | null>;
  savePersistedSecretOutbox(value: object | null): void;
  /** Lets saves through; to be called once there is a session. */
  armPersistedOutbox(): void;
  /** Ends all saving and deletes the files and their key. */
  clearPersistedOutbox(): Promise<void>;
}

export function createOutboxFiles(keyCell: StoreCell, documents: () => Folder): OutboxFiles {
  const outbox = sealedFile('outbox.bin', false);
  const secretOutbox = sealedFile('secret-outbox.bin', true);
  // One after another: a save never overtakes the load that has yet to read the file.
  const ops = createOpQueue(() => log.warn('[outbox] a file could not be read or written'));
  let armed = false;
  let life = 0;
  let heldKey: Bytes | null = null;
  let warned = false;

  const readKey = (makeOne: boolean): Promise<Bytes | null | typeof UNREADABLE> =>
    keyCell.inTurn(async (steps) => {
      if (heldKey) return heldKey;
      const stored = await steps.read();
      if (stored === UNREADABLE) return UNREADABLE;
      const key = base64ToBytes(stored);
      if (key?.length === SEAL_KEY_BYTES) {
        heldKey = key;
      } else if (makeOne) {
        const made = randomBytes(SEAL_KEY_BYTES);
        if (!(await steps.write(bytesToBase64(made)))) return UNREADABLE;
        heldKey = made;
      }
      return heldKey;
    });

  async function load(file: SealedFile): Promise<string | null> {
    const folder = documents();
    await folder.ready;
    const size = folder.stat(file.name)?.size;
    if (size === undefined) return null;
    if (size >= MIN_SEALED_BYTES && size <= MAX_FILE_BYTES) {
      const sealed = await folder.read(file.name).catch(() => null);
      const key = sealed && (await readKey(false));
      if (!sealed || key === UNREADABLE) {
        file.unread = true;
        return null;
      }
      const plain = key && openSealed(key, sealed);
      if (plain) return new TextDecoder().decode(plain);
    }
    await folder.delete(file.name);
    return null;
  }

  /** Null when the files were cleared meanwhile: what they held belongs to an account that is gone. */
  async function loadInTurn(file: SealedFile): Promise<string | null> {
    const asked = life;
    const text = await ops.run(() => (asked === life ? load(file) : null));
    return asked === life ? (text ?? null) : null;
  }

  async function write(file: SealedFile, text: string, isNewest: () => boolean): Promise<void> {
    const key = await readKey(true);
    if (!isNewest()) return;
    if (key && key !== UNREADABLE) {
      await documents().write(file.name, seal(key, new TextEncoder().encode(text)));
      return;
    }
    if (!warned) log.warn('[outbox] keystore unavailable — not persisting queued messages');
    warned = true;
    throw new Error('There is no key to seal with');
  }

  /** Without a text the file is deleted. */
  function save(file: SealedFile, text: string | null): void {
    if (!armed) return;
    const number = ++file.writes;
    const isNewest = () => number === file.writes;
    void ops.run(async () => {
      if (!isNewest() || file.unread) return;
      if (text === null) {
        await documents().delete(file.name);
        return;
      }
      await write(file, text, isNewest).catch(() =>
        file.deleteWhenStale && isNewest() ? documents().delete(file.name) : undefined,
      );
    });
  }

  return {
    async loadPersistedOutbox() {
      const text = await loadInTurn(outbox);
      return text === null ? [] : parsePersistedOutbox(text);
    },
    savePersistedOutbox: (entries) =>
      save(outbox, armed && entries.length > 0 ? serializePersistedOutbox(entries) : null),
    async loadPersistedSecretOutbox() {
      return jsonObject(await loadInTurn(secretOutbox));
    },
    savePersistedSecretOutbox(value) {
      const text = armed && value ? JSON.stringify(value) : null;
      save(secretOutbox, text !== null && text.length <= MAX_SECRET_TEXT_LENGTH ? text : null);
    },
    armPersistedOutbox() {
      armed = true;
    },
    async clearPersistedOutbox() {
      armed = false;
      life++;
      for (const file of [outbox, secretOutbox]) {
        file.writes++;
        file.unread = false;
        void ops.run(() => documents().delete(file.name));
      }
      heldKey = null;
      const keyGone = keyCell.inTurn(async (steps) => {
        heldKey = null;
        await steps.delete();
      });
      await Promise.all([ops.idle(), keyGone]);
    },
  };
}
