import { type Bytes, hexOf } from '../../e2e/bytes';
import type { Folder } from '../../platform/storage/files';
import { type BulkHash, startBulkHash } from '../../platform/webWorker/bulkCrypto';

/** The file is written to disk in parts of this size: no more is lost when the connection breaks or the app ends. */
const PART_BYTES = 1_048_576;

const partName = (name: string, part: number) => `${name}/${part}`;
const partSize = (size: number, part: number) => Math.min(PART_BYTES, size - part * PART_BYTES);

/** How many parts of the file are complete on the disk, counted from the first. */
function partsOnDisk(folder: Folder, name: string, size: number): number {
  let part = 0;
  while (partSize(size, part) > 0 && folder.stat(partName(name, part))?.size === partSize(size, part)) part++;
  return part;
}

export const bytesOnDisk = (folder: Folder, name: string, size: number): number =>
  Math.min(partsOnDisk(folder, name, size) * PART_BYTES, size);

/** A file received in parts, each written to disk once it is complete, so that a later try can resume. */
export class PartialFile {
  private hash: BulkHash | null = null;
  private part: Bytes | null = null;
  private filled = 0;
  private parts = 0;

  constructor(
    private readonly folder: Folder,
    private readonly name: string,
    private readonly size: number,
  ) {}

  get have(): number {
    return Math.min(this.parts * PART_BYTES, this.size) + this.filled;
  }

  /** Reads the parts on the disk into the hash; gives how many bytes they hold. */
  async resume(): Promise<number> {
    const { folder, name, size } = this;
    await folder.ready;
    this.hash = startBulkHash();
    for (const parts = partsOnDisk(folder, name, size); this.parts < parts; this.parts++) {
      const bytes = await folder.read(partName(name, this.parts));
      if (!bytes) break;
      await this.hash.update(bytes);
    }
    return this.have;
  }

  async write(bytes: Bytes): Promise<void> {
    for (let at = 0; at < bytes.length; ) {
      this.part ??= new Uint8Array(Math.max(0, partSize(this.size, this.parts)));
      const piece = bytes.subarray(at, at + this.part.length - this.filled);
      if (piece.length === 0) throw new Error('there is no place for more');
      this.part.set(piece, this.filled);
      this.filled += piece.length;
      at += piece.length;
      if (this.filled < this.part.length) return;
      await Promise.all([
        this.hash?.update(this.part),
        this.folder.write(partName(this.name, this.parts), this.part),
      ]);
      this.parts++;
      this.part = null;
      this.filled = 0;
    }
  }

  /** The SHA-256 of all bytes so far; nothing can be written afterwards. */
  async digest(): Promise<string> {
    const { hash } = this;
    this.hash = null;
    if (!hash) throw new Error('there is nothing yet');
    return hexOf(await hash.digest());
  }

  /** Releases the hash, after a success as after a failure. The parts on the disk stay. */
  close(): void {
    this.digest().catch(() => {});
  }

  /** The parts as one `Blob`, without reading them. */
  async contents(): Promise<Blob> {
    const parts: Blob[] = [];
    for (let part = 0; part < this.parts; part++) {
      const blob = await this.folder.blob(partName(this.name, part));
      if (!blob) throw new Error('a part of the file is gone');
      parts.push(blob);
    }
    return new Blob(parts);
  }
}
