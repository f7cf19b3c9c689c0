import { createFolder, type FileStat, type Folder } from '../storage/files';

export interface MemoryFolder extends Folder {
  /** While set, no write comes to its end, as on a full disk. */
  full: boolean;
  /** Deletes a file as the browser does, without telling the folder. */
  lose(name: string): void;
}

/** A folder in memory, for Node and for faults that a real disk seldom shows. */
export function createMemoryFolder(): MemoryFolder {
  const contents = new Map<string, { blob: Blob; stat: FileStat }>();
  const folder = createFolder(async () => ({
    list: async () => [],
    read: async (name) => contents.get(name)?.blob ?? null,
    async open(name) {
      const parts: (Blob | Uint8Array<ArrayBuffer>)[] = [];
      return {
        async write(data) {
          parts.push(data instanceof Blob ? data : data.slice());
        },
        async close() {
          if (memory.full) throw new DOMException('The disk is full', 'QuotaExceededError');
          const blob = new Blob(parts);
          contents.set(name, { blob, stat: { size: blob.size, modifiedAt: Date.now() } });
        },
        async abort() {},
      };
    },
    async delete(name) {
      contents.delete(name);
    },
    async move(from, to) {
      contents.set(to, contents.get(from)!);
      contents.delete(from);
    },
  }));
  const memory: MemoryFolder = Object.assign(folder, {
    full: false,
    lose: (name: string) => void contents.delete(name),
  });
  return memory;
}
