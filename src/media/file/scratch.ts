import type { Bytes } from '../../e2e/bytes';
import { randomUuid } from '../../platform/crypto/random';
import type { Folder } from '../../platform/storage/files';
import type { ScratchFile } from '../types';

/** For temporary files. What an earlier run of the app left here is deleted. */
const SCRATCH_FOLDER = 'scratch/';
/**
 * Smaller files stay in memory: writing an ordinary picture to disk and reading it back takes longer than sending it.
 */
const IN_MEMORY_MAX = 2 * 1024 * 1024;

export function createScratch(folder: Folder, expectedSize: number): ScratchFile {
  const name = expectedSize > IN_MEMORY_MAX ? SCRATCH_FOLDER + randomUuid() : null;
  const writer = name === null ? null : folder.openWriter(name);
  // The first write reports the error; this only prevents an unhandled rejection.
  writer?.catch(() => {});
  let pieces: Bytes[] = [];
  let whole: Blob | null = null;
  let moved = false;

  async function finish(): Promise<Blob> {
    if (whole) return whole;
    if (name === null) {
      whole = new Blob(pieces);
      pieces = [];
      return whole;
    }
    await (await writer)!.close();
    whole = await folder.blob(name);
    if (!whole) throw new Error('The file is gone');
    return whole;
  }

  return {
    async write(bytes) {
      if (whole) throw new Error('The file is finished');
      if (writer) await (await writer).write(bytes);
      else pieces.push(bytes);
    },
    finish,
    async moveTo(target) {
      const contents = await finish();
      if (name === null) await folder.write(target, contents);
      else await folder.move(name, target);
      moved = true;
    },
    async discard() {
      pieces = [];
      if (name !== null && !moved) await folder.delete(name).catch(() => {});
    },
  };
}

/** Gives the media folder; the first call deletes the temporary files of an earlier run of the app. */
export function sweptOnce(open: () => Folder): () => Folder {
  let swept = false;
  return () => {
    const folder = open();
    if (!swept) {
      swept = true;
      folder.deleteAll(SCRATCH_FOLDER).catch(() => {});
    }
    return folder;
  };
}
