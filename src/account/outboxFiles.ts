// Unsent messages are kept across restarts in two encrypted files. Their key is deleted as the person signs out, and
// each file names its owner, so that nobody who signs in later can read the messages or send them as their own.
import type { Bytes } from '../e2e/bytes';
import { randomBytes } from '../platform/crypto/crypto';
import { log } from '../platform/log';
import { type Folder, isDiskFull } from '../platform/storage/files';
import { createStore, type Readable } from '../state/store';
import { type StoreCell, UNREADABLE } from '../state/storeCell';
import { base64ToBytes, bytesToBase64 } from '../vocabulary/base64';
import type { OutboxEntry } from '../vocabulary/chat/outbox';
import { isObject, jsonObject } from '../vocabulary/jsonObject';
import { createOpQueue } from '../vocabulary/opQueue';
import { accountName, isAccountName } from '../vocabulary/server';
import { utf8ByteLength } from '../vocabulary/text';
import { MIN_SEALED_BYTES, openSealed, SEAL_KEY_BYTES, seal } from './sealed';

export const MAX_PERSISTED_JSON_BYTES = 3_145_728;
const MAX_FILE_BYTES = 4_194_304;

/** An account is one user on one server. */
interface OutboxOwner {
  readonly userId: string;
  readonly serverUrl: string;
}

const isOutboxEntry = (value: unknown): value is OutboxEntry =>
  isObject(value) &&
  Number.isFinite(value.queuedAt) &&
  isObject(value.msg) &&
  typeof value.msg.type === 'string' &&
  (value.writtenAt === undefined || Number.isFinite(value.writtenAt)) &&
  (value.failed === undefined || typeof value.failed === 'string');

export const readPersistedOutbox = (value: unknown): readonly OutboxEntry[] =>
  Array.isArray(value) ? value.filter(isOutboxEntry) : [];

/** The newest entries that fit into the file, each as JSON. */
export function fittingEntries(entries: readonly OutboxEntry[]): readonly string[] {
  const texts = entries.map((entry) => JSON.stringify(entry));
  let room = MAX_PERSISTED_JSON_BYTES - 2;
  let from = texts.length;
  while (from > 0) {
    room -= utf8ByteLength(texts[from - 1]!) + 1;
    if (room < 0) break;
    from--;
  }
  return texts.slice(from);
}

/** Why a file doesn't hold what it should. */
export type NotKept = 'no-room' | 'unwritable';

interface SealedFile {
  readonly name: string;
  /** Whether the file is deleted if its newest state can't be written: an old one would be sent again. */
  readonly deleteWhenStale: boolean;
  /** Null until the file was opened for an account: a save before that would destroy what it holds. */
  owner: string | null;
  /** The number of the newest write asked for; older ones are skipped. */
  writes: number;
  /** Why texts are only in memory; null if all are saved. */
  notKept: NotKept | null;
}

const sealedFile = (name: string, deleteWhenStale: boolean): SealedFile => ({
  name,
  deleteWhenStale,
  owner: null,
  writes: 0,
  notKept: null,
});

const nameOf = ({ userId, serverUrl }: OutboxOwner): string => accountName(userId, serverUrl);

/**
 * Opening a file returns what was saved for this account, and deletes what belongs to any other; saves are ignored
 * until then. It rejects if the file can't be read now, and leaves it as it is.
 */
export interface OutboxFiles {
  openPersistedOutbox(owner: OutboxOwner): Promise<readonly OutboxEntry[]>;
  /** Takes the list as it is now and writes it soon; an empty one deletes the file. */
  savePersistedOutbox(entries: readonly OutboxEntry[]): void;
  /** Resolves when all saves so far have come to their end. */
  saved(): Promise<void>;
  /** Why unsent texts would be lost if the app were closed; null if all are saved. */
  readonly notKept: Readable<NotKept | null>;
  /** Whether a file hasn't been opened yet: without a connection nobody knows who is signed in. */
  holdsUnopened(): Promise<boolean>;
  openPersistedSecretOutbox(owner: OutboxOwner): Promise<object | null>;
  savePersistedSecretOutbox(value: object | null): void;
  /** Ends all saving, and leaves the files for the next time that the same person signs in. */
  closePersistedOutbox(): void;
  /** Ends all saving and deletes the files and their key. */
  clearPersistedOutbox(): Promise<void>;
}

export function createOutboxFiles(keyCell: StoreCell, documents: () => Folder): OutboxFiles {
  const outbox = sealedFile('outbox.bin', false);
  const secretOutbox = sealedFile('secret-outbox.bin', true);
  // One after another: a save never overtakes the opening that has yet to read the file.
  const ops = createOpQueue(() => log.warn('[outbox] a file could not be read or written'));
  let life = 0;
  let heldKey: Bytes | null = null;
  let warned = false;
  const notKept = createStore<NotKept | null>(null);

  function setNotKept(file: SealedFile, reason: NotKept | null): void {
    file.notKept = reason;
    notKept.set(outbox.notKept ?? secretOutbox.notKept);
  }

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

  /** Null if there is nothing, or nothing that could ever be decrypted. */
  async function read(file: SealedFile): Promise<string | null> {
    const folder = documents();
    await folder.ready;
    const size = folder.stat(file.name)?.size;
    if (size === undefined || size < MIN_SEALED_BYTES || size > MAX_FILE_BYTES) return null;
    const sealed = await folder.read(file.name);
    const key = sealed && (await readKey(false));
    if (key === UNREADABLE) throw new Error('There is no key to open it with');
    const plain = sealed && key && openSealed(key, sealed);
    return plain ? new TextDecoder().decode(plain) : null;
  }

  /** The contents of the file if it belongs to this account; otherwise the file is deleted. */
  async function takeOwn(file: SealedFile, { userId, serverUrl }: OutboxOwner): Promise<unknown> {
    const held = jsonObject(await read(file));
    if (isAccountName(held?.owner, userId, serverUrl)) return held?.kept;
    await documents().delete(file.name);
    return null;
  }

  /** Null also if the files were closed or cleared meanwhile: their contents belong to the previous account. */
  async function open(file: SealedFile, owner: OutboxOwner): Promise<unknown> {
    const asked = life;
    const name = nameOf(owner);
    const opened = await ops.run(async () => {
      if (asked !== life) return { kept: null };
      const kept = await takeOwn(file, owner);
      if (asked === life) file.owner = name;
      return { kept };
    });
    if (!opened) throw new Error('What was saved can not be read now');
    return asked === life ? opened.kept : null;
  }

  async function write(file: SealedFile, text: string, isNewest: () => boolean): Promise<void> {
    const key = await readKey(true);
    if (!isNewest()) return;
    if (key && key !== UNREADABLE) {
      const sealed = seal(key, new TextEncoder().encode(text));
      if (sealed.length > MAX_FILE_BYTES) throw new Error('It could never be read again');
      await documents().write(file.name, sealed);
      return;
    }
    if (!warned) log.warn('[outbox] keystore unavailable — not persisting queued messages');
    warned = true;
    throw new Error('There is no key to seal with');
  }

  /** `kept` returns the JSON to save; null deletes the file. `isCut`: texts are missing there, for lack of room. */
  function save(
    file: SealedFile,
    kept: (() => string) | null,
    holdsText = kept !== null,
    isCut = false,
  ): void {
    if (file.owner === null) {
      setNotKept(file, holdsText ? 'unwritable' : null);
      return;
    }
    const text = kept && `{"owner":${JSON.stringify(file.owner)},"kept":${kept()}}`;
    const number = ++file.writes;
    const isNewest = () => number === file.writes;
    void ops.run(async () => {
      if (!isNewest()) return;
      if (text === null) {
        setNotKept(file, null);
        await documents().delete(file.name);
        return;
      }
      try {
        await write(file, text, isNewest);
        if (isNewest()) setNotKept(file, isCut ? 'unwritable' : null);
      } catch (error) {
        if (!isNewest()) return;
        const reason = isDiskFull(error) ? 'no-room' : 'unwritable';
        setNotKept(file, holdsText && file.owner !== null ? reason : null);
        if (file.deleteWhenStale) await documents().delete(file.name);
      }
    });
  }

  return {
    async openPersistedOutbox(owner) {
      // Another account's secret messages go even if this account has no secret chats.
      if (secretOutbox.owner === null) await takeOwn(secretOutbox, owner).catch(() => null);
      return readPersistedOutbox(await open(outbox, owner));
    },
    savePersistedOutbox(entries) {
      const holdsText = entries.some(({ msg }) => typeof msg.body === 'string');
      const fitting = fittingEntries(entries);
      const kept = entries.length > 0 ? () => `[${fitting.join(',')}]` : null;
      save(outbox, kept, holdsText, holdsText && fitting.length < entries.length);
    },
    saved: ops.idle,
    notKept,
    holdsUnopened() {
      const folder = documents();
      return folder.ready.then(
        () => [outbox, secretOutbox].some(({ owner, name }) => owner === null && folder.stat(name) !== null),
        () => false,
      );
    },
    async openPersistedSecretOutbox(owner) {
      const kept = await open(secretOutbox, owner);
      return isObject(kept) ? kept : null;
    },
    savePersistedSecretOutbox: (value) => save(secretOutbox, value && (() => JSON.stringify(value))),
    closePersistedOutbox() {
      life++;
      for (const file of [outbox, secretOutbox]) {
        file.owner = null;
        setNotKept(file, null);
      }
    },
    async clearPersistedOutbox() {
      life++;
      for (const file of [outbox, secretOutbox]) {
        file.owner = null;
        file.writes++;
        setNotKept(file, null);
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
