import { openDB } from 'idb';
import { randomUuid } from '../crypto/random';
import { createMutex } from '../locks';
import { closedWhenFrozen, lastingDatabase } from './indexedDb';
import { notePending } from './pendingWork';
import { askToLast } from './secureStore';

export interface FileStat {
  size: number;
  /** Milliseconds since the Unix epoch. */
  modifiedAt: number;
}

/** A file being written piece by piece; it appears under its name at `close`. */
interface FileWriter {
  write(data: Blob | Uint8Array<ArrayBuffer>): Promise<void>;
  close(): Promise<void>;
  /** Gives up; an earlier file of that name stays as it was. */
  abort(): Promise<void>;
}

/** The device has no room left for what was to be written, or would have hardly any. */
export const isDiskFull = (error: unknown): boolean =>
  error instanceof Error && error.name === 'QuotaExceededError';

/** Stores a folder's contents. */
export interface FileBackend {
  list(): Promise<Iterable<readonly [string, FileStat]>>;
  /** Null if the file is gone: in a private window, the browser deletes files after some idle minutes. */
  read(name: string): Promise<Blob | null>;
  open(name: string): Promise<FileWriter>;
  delete(name: string): Promise<void>;
  /** Replaces `to`. */
  move(from: string, to: string): Promise<void>;
}

/**
 * Files by name; a name may hold slashes ("media/own/x.webp"), and folders need no making.
 * `stat` and `names` answer at once from an index in memory, which is complete when `ready` resolves.
 */
export interface Folder {
  readonly ready: Promise<void>;
  stat(name: string): FileStat | null;
  names(prefix?: string): string[];
  read(name: string): Promise<Uint8Array<ArrayBuffer> | null>;
  /** The contents without reading them, good until the file changes. */
  blob(name: string): Promise<Blob | null>;
  /** Replaces an earlier file; the new one appears whole or not at all. */
  write(name: string, data: Blob | Uint8Array<ArrayBuffer>): Promise<void>;
  /** For files too large for memory. */
  openWriter(name: string): Promise<FileWriter>;
  /** Also gives up what is being written under that name. */
  delete(name: string): Promise<void>;
  deleteAll(prefix: string): Promise<void>;
  move(from: string, to: string): Promise<void>;
}

/** Each write costs a call to the browser's other process, which takes as long as writing this much. */
const WRITTEN_AT_ONCE = 1024 * 1024;

const sizeOf = (data: Blob | Uint8Array): number => (data instanceof Blob ? data.size : data.byteLength);

/** Writes in large pieces, one of them while the next is gathered. A later call reports what has failed. */
function inLargePieces(writer: FileWriter): FileWriter {
  let gathering = new Uint8Array(WRITTEN_AT_ONCE);
  let spare = new Uint8Array(WRITTEN_AT_ONCE);
  let filled = 0;
  let writing: Promise<void> = Promise.resolve();
  const flush = async () => {
    await writing;
    if (filled === 0) return;
    writing = writer.write(gathering.subarray(0, filled));
    writing.catch(() => {});
    [gathering, spare] = [spare, gathering];
    filled = 0;
  };
  return {
    async write(data) {
      if (data instanceof Blob) {
        await flush();
        await writing;
        await writer.write(data);
        return;
      }
      for (let at = 0; at < data.length; ) {
        const part = data.subarray(at, at + gathering.length - filled);
        gathering.set(part, filled);
        filled += part.length;
        at += part.length;
        if (filled === gathering.length) await flush();
      }
    },
    async close() {
      await flush();
      await writing;
      await writer.close();
    },
    abort: writer.abort,
  };
}

export function createFolder(openBackend: () => Promise<FileBackend>): Folder {
  const index = new Map<string, FileStat>();
  const writers = new Map<string, FileWriter>();
  const opened = openBackend();
  const ready = opened.then(async (backend) => {
    for (const [name, stat] of await backend.list()) index.set(name, stat);
  });
  // Each call on the folder reports the failure itself.
  ready.catch(() => {});

  // Changes happen one after another, so that a late older one never wins.
  const turns = createMutex();
  const inTurn = <T>(work: (backend: FileBackend) => Promise<T>): Promise<T> =>
    notePending(turns(() => ready.then(async () => work(await opened))));

  const blob = async (name: string) => {
    await ready;
    const stat = index.get(name);
    if (!stat) return null;
    const found = await (await opened).read(name);
    // Unless it was written anew meanwhile.
    if (!found && index.get(name) === stat) index.delete(name);
    return found;
  };

  const remove = async (backend: FileBackend, name: string) => {
    await writers.get(name)?.abort();
    if (!index.has(name)) return;
    await backend.delete(name);
    index.delete(name);
  };

  const names = (prefix = '') => [...index.keys()].filter((name) => name.startsWith(prefix));

  const startWriter = async (backend: FileBackend, name: string): Promise<FileWriter> => {
    await writers.get(name)?.abort();
    const inner = await backend.open(name);
    let size = 0;
    let ended = false;
    const end = () => {
      ended = true;
      if (writers.get(name) === writer) writers.delete(name);
    };
    const check = () => {
      if (ended) throw new Error('The write has ended');
    };
    const writer: FileWriter = {
      async write(data) {
        check();
        await inner.write(data);
        size += sizeOf(data);
      },
      async close() {
        check();
        await inner.close();
        end();
        index.set(name, { size, modifiedAt: Date.now() });
      },
      async abort() {
        if (ended) return;
        end();
        await inner.abort();
      },
    };
    writers.set(name, writer);
    return writer;
  };

  return {
    ready,
    names,
    blob,
    stat: (name) => index.get(name) ?? null,
    async read(name) {
      const found = await blob(name);
      return found && new Uint8Array(await found.arrayBuffer());
    },
    write: (name, data) =>
      inTurn(async (backend) => {
        const writer = await startWriter(backend, name);
        try {
          await writer.write(data);
          await writer.close();
        } catch (error) {
          await writer.abort().catch(() => {});
          throw error;
        }
      }),
    openWriter: (name) =>
      inTurn(async (backend) => {
        const writer = await startWriter(backend, name);
        // `close` has its turn as well, so that a deletion falls before or after it, never within.
        return inLargePieces({ ...writer, close: () => inTurn(() => writer.close()) });
      }),
    delete: (name) => inTurn((backend) => remove(backend, name)),
    deleteAll: (prefix) =>
      inTurn(async (backend) => {
        const open = [...writers.keys()].filter((name) => name.startsWith(prefix));
        const all = [...new Set([...names(prefix), ...open])];
        // All at once, for the app may end before the last of many; and one that fails must not stop the others.
        const results = await Promise.allSettled(all.map((name) => remove(backend, name)));
        for (const result of results) if (result.status === 'rejected') throw result.reason;
      }),
    move: (from, to) =>
      inTurn(async (backend) => {
        const stat = index.get(from);
        if (!stat) throw new Error('There is no such file');
        if (from === to) return;
        await writers.get(to)?.abort();
        await backend.move(from, to);
        index.delete(from);
        index.set(to, stat);
      }),
  };
}

/**
 * What files of any size leave free on a full disk. Without it, the browser can't even open its databases, so that nobody
 * could read the session and the keys, or store a text.
 */
export const ROOM_LEFT = 16 * 1024 * 1024;

/**
 * A file appears only if there is still room beside it. That has to be tried out: Chrome's `navigator.storage.estimate`
 * promises 10 GB on any disk, so that sites can't tell one device from another.
 */
export function leavingRoom(backend: FileBackend): FileBackend {
  const inTurn = createMutex();
  /** How much has been written since there was room last. */
  let written = Infinity;
  const findRoom = async () => {
    if (written < ROOM_LEFT / 2) return;
    written = 0;
    const trial = await backend.open('trial');
    try {
      const part = new Blob([new Uint8Array(WRITTEN_AT_ONCE)]);
      await trial.write(new Blob(Array(ROOM_LEFT / WRITTEN_AT_ONCE).fill(part)));
    } catch (cause) {
      written = Infinity;
      // On a full disk, browsers also give other errors.
      throw new DOMException(`No room would be left: ${cause}`, 'QuotaExceededError');
    } finally {
      await trial.abort();
    }
  };
  return {
    ...backend,
    async open(name) {
      const writer = await backend.open(name);
      return {
        ...writer,
        async write(data) {
          await writer.write(data);
          written += sizeOf(data);
        },
        async close() {
          await inTurn(findRoom);
          await writer.close();
        },
      };
    },
  };
}

/** `move` is not in the types yet. */
interface MovableHandle extends FileSystemFileHandle {
  /** Replaces a file that has the name. */
  move(name: string): Promise<void>;
}

// Ends the name of every finished file on disk; no encoded name contains it. A file without it is an unfinished write,
// ours or the browser's own hidden copy.
const FINISHED = '=';

/** Gives null for a file that the browser has deleted. */
const unlessGone = <T>(result: Promise<T>): Promise<T | null> =>
  result.catch((error: Error) => {
    if (error.name !== 'NotFoundError') throw error;
    return null;
  });

/** The origin-private file system; its writes go to a hidden copy that takes the file's place at the end. */
export async function privateFiles(folder: string): Promise<FileBackend> {
  const enter = async () =>
    (await navigator.storage.getDirectory()).getDirectoryHandle(folder, { create: true });
  let directory = await enter();
  const onDisk = (name: string) => encodeURIComponent(name) + FINISHED;
  const rename = (handle: FileSystemFileHandle, name: string) =>
    (handle as MovableHandle).move(name).catch(async (error: Error) => {
      if (error.name !== 'NotAllowedError') throw error;
      // Chrome on Android refuses all moves before version 126.
      const whole = await handle.getFile();
      const copy = await (await directory.getFileHandle(name, { create: true })).createWritable();
      await copy.write(whole);
      await copy.close();
      // Another tab may be clearing it away.
      await directory.removeEntry(handle.name).catch(() => {});
    });
  return {
    async list() {
      const found: Promise<readonly [string, FileStat]>[] = [];
      const handles = (directory as unknown as { values(): AsyncIterable<FileSystemHandle> }).values();
      for await (const handle of handles) {
        if (!handle.name.endsWith(FINISHED)) {
          // Refused while another tab is still writing it.
          await directory.removeEntry(handle.name).catch(() => {});
          continue;
        }
        found.push(
          (handle as FileSystemFileHandle)
            .getFile()
            .then((file) => [
              decodeURIComponent(file.name.slice(0, -FINISHED.length)),
              { size: file.size, modifiedAt: file.lastModified },
            ]),
        );
      }
      // An empty one is a copy that the app didn't finish.
      return (await Promise.all(found)).filter(([, { size }]) => size > 0);
    },
    read: (name) => unlessGone(directory.getFileHandle(onDisk(name)).then((handle) => handle.getFile())),
    async open(name) {
      // A file has to exist before it can be written, so it gets its name only at the end. A file that has its name is
      // never written itself: after an aborted write, the browser would keep it locked for a moment.
      const create = () => directory.getFileHandle(randomUuid(), { create: true });
      const handle = await create().catch(async () => {
        // The browser may have deleted the whole folder.
        directory = await enter();
        return create();
      });
      const stream = await handle.createWritable();
      return {
        write: (data) =>
          stream.write(data).catch((error: unknown) => {
            // On a full disk, Chrome sometimes only says that it has stopped reading.
            const isCutOff = error instanceof Error && error.name === 'AbortError';
            throw isCutOff ? new DOMException(error.message, 'QuotaExceededError') : error;
          }),
        async close() {
          await stream.close();
          await rename(handle, onDisk(name));
        },
        async abort() {
          await stream.abort().catch(() => {});
          await directory.removeEntry(handle.name).catch(() => {});
        },
      };
    },
    async delete(name) {
      const remove = () => unlessGone(directory.removeEntry(onDisk(name)));
      // If the browser has deleted the contents, the first attempt fails, but takes the name away.
      await remove().catch(remove);
    },
    async move(from, to) {
      await rename(await directory.getFileHandle(onDisk(from)), onDisk(to));
    },
  };
}

/** For browsers without a writable private file system, and for pages on plain http. */
export async function databaseFiles(folder: string): Promise<FileBackend> {
  const withDatabase = lastingDatabase(() =>
    openDB<{ files: { key: string; value: { blob: Blob | ArrayBuffer; modifiedAt: number } } }>(
      `rozerivu-files-${folder}`,
      1,
      { upgrade: (fresh) => void fresh.createObjectStore('files') },
    ).then(closedWhenFrozen),
  );
  return {
    list: () =>
      withDatabase(async (db) => {
        const found: [string, FileStat][] = [];
        for await (const { key, value } of db.transaction('files').store) {
          found.push([key, { size: new Blob([value.blob]).size, modifiedAt: value.modifiedAt }]);
        }
        return found;
      }),
    read: (name) =>
      withDatabase(async (db) => {
        const value = await db.get('files', name);
        return value ? new Blob([value.blob]) : null;
      }),
    async open(name) {
      let parts: (Blob | Uint8Array<ArrayBuffer>)[] = [];
      return {
        async write(data) {
          parts.push(data instanceof Blob ? data : data.slice());
        },
        async close() {
          const whole = new Blob(parts);
          const put = (blob: Blob | ArrayBuffer) =>
            withDatabase((db) => db.put('files', { blob, modifiedAt: Date.now() }, name));
          // Private windows of Safari store bytes, but no blobs.
          await put(whole).catch(async () => put(await whole.arrayBuffer()));
        },
        async abort() {
          parts = [];
        },
      };
    },
    delete: (name) => withDatabase((db) => db.delete('files', name)),
    move: (from, to) =>
      withDatabase(async (db) => {
        const change = db.transaction('files', 'readwrite');
        const value = await change.store.get(from);
        if (value) await change.store.put(value, to);
        await change.store.delete(from);
        await change.done;
      }),
  };
}

async function openHere(folder: string): Promise<FileBackend> {
  const hasPrivateFiles =
    typeof navigator.storage?.getDirectory === 'function' &&
    typeof FileSystemFileHandle !== 'undefined' &&
    'createWritable' in FileSystemFileHandle.prototype &&
    'move' in FileSystemFileHandle.prototype;
  if (!hasPrivateFiles) return databaseFiles(folder);
  // After a fault of the disk, Chrome refuses once, and then has all files again. Private windows may offer the interface
  // and always refuse to use it.
  return privateFiles(folder)
    .catch(() => privateFiles(folder))
    .catch(() => databaseFiles(folder));
}

let documents: Folder | null = null;
let cache: Folder | null = null;
let media: Folder | null = null;

export const files = {
  /** Files that the person would miss. */
  get documents(): Folder {
    if (!documents) {
      documents = createFolder(() => openHere('documents'));
      askToLast();
    }
    return documents;
  },
  /** Files that can be fetched or made again. */
  get cache(): Folder {
    cache ??= createFolder(() => openHere('cache'));
    return cache;
  },
  /** Pictures, videos and files of the account, with all that is half done of them: a sign-out empties it. */
  get media(): Folder {
    media ??= createFolder(() => openHere('media').then(leavingRoom));
    return media;
  },
};
