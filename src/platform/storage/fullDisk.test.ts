import { setImmediate as nextTask } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { pick, seededDice } from '../doubles/dice';
import { createFolder, type FileBackend, isDiskFull, leavingRoom, ROOM_LEFT } from './files';

const MB = 1024 * 1024;

/** A disk that holds a number of bytes, finished or not. */
function smallDisk(capacity: number) {
  const files = new Map<string, number>();
  let free = capacity;
  const take = async (bytes: number) => {
    await nextTask();
    if (bytes > free) throw new DOMException('The disk is full', 'QuotaExceededError');
    free -= bytes;
  };
  const backend: FileBackend = {
    list: async () => [...files].map(([name, size]) => [name, { size, modifiedAt: 0 }] as const),
    read: async (name) => (files.has(name) ? new Blob() : null),
    async open(name) {
      let held = 0;
      return {
        async write(data) {
          const bytes = data instanceof Blob ? data.size : data.byteLength;
          await take(bytes);
          held += bytes;
        },
        async close() {
          free += files.get(name) ?? 0;
          files.set(name, held);
        },
        async abort() {
          free += held;
          held = 0;
        },
      };
    },
    async delete(name) {
      free += files.get(name) ?? 0;
      files.delete(name);
    },
    async move() {},
  };
  return { backend, free: () => free };
}

test('however files fill the disk, they leave room for the session, the keys and the texts', async () => {
  const contents = [0.1, 1, 3, 10, 30].map((size) => new Blob([new Uint8Array(size * MB)]));
  for (let seed = 1; seed <= 10; seed++) {
    const roll = seededDice(seed);
    const { backend, free } = smallDisk((30 + roll(100)) * MB);
    let refused = 0;
    // Twice, as after a restart.
    for (let run = 0; run < 2; run++) {
      const folder = createFolder(async () => leavingRoom(backend));
      const write = async (name: string) => {
        const writer = await folder.openWriter(name);
        try {
          await writer.write(pick(roll, contents));
          await writer.close();
        } catch (error) {
          if (!isDiskFull(error)) throw error;
          refused++;
          await writer.abort();
        }
      };
      for (let round = 0; round < 20; round++) {
        const names = Array.from({ length: 1 + roll(6) }, (_, at) => `${run} ${round} ${at}`);
        await Promise.all(names.map(write));
        expect(free(), `seed ${seed}`).toBeGreaterThanOrEqual(ROOM_LEFT / 2);
      }
      if (run === 0) continue;
      expect(refused).toBeGreaterThan(0);
      await folder.deleteAll('');
      await folder.write('again', contents[2]!);
    }
  }
});
