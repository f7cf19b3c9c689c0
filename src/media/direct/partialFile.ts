import type { Bytes } from '../../e2e/bytes';
import type { Folder } from '../../platform/files';

/** What is lost at most when the line breaks or the app ends. */
const PART_BYTES = 1_048_576;

/** A file that comes in parts, each on the disk as soon as it is whole, so that a later try goes on from there. */
export class PartialFile {
  private part: Bytes | null = null;
  private filled = 0;
  private parts = 0;

  constructor(
    private readonly folder: Folder,
    private readonly name: string,
    private readonly size: number,
  ) {}

  private nameOf(part: number): string {
    return `${this.name}/${part}`;
  }

  private sizeOf(part: number): number {
    return Math.min(PART_BYTES, this.size - part * PART_BYTES);
  }

  get have(): number {
    return Math.min(this.parts * PART_BYTES, this.size) + this.filled;
  }

  /** Gives how many bytes lie on the disk, and goes on from there. */
  resume(): number {
    const { folder } = this;
    while (
      this.sizeOf(this.parts) > 0 &&
      folder.stat(this.nameOf(this.parts))?.size === this.sizeOf(this.parts)
    ) {
      this.parts++;
    }
    return this.have;
  }

  async write(bytes: Bytes): Promise<void> {
    for (let at = 0; at < bytes.length; ) {
      this.part ??= new Uint8Array(Math.max(0, this.sizeOf(this.parts)));
      const piece = bytes.subarray(at, at + this.part.length - this.filled);
      if (piece.length === 0) throw new Error('there is no place for more');
      this.part.set(piece, this.filled);
      this.filled += piece.length;
      at += piece.length;
      if (this.filled < this.part.length) return;
      await this.folder.write(this.nameOf(this.parts), this.part);
      this.parts++;
      this.part = null;
      this.filled = 0;
    }
  }

  /** The whole file, without reading it. */
  async contents(): Promise<Blob> {
    const parts: Blob[] = [];
    for (let part = 0; part < this.parts; part++) {
      const blob = await this.folder.blob(this.nameOf(part));
      if (!blob) throw new Error('a part of the file is gone');
      parts.push(blob);
    }
    return new Blob(parts);
  }
}
