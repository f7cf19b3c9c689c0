import type { Bytes } from '../../e2e/bytes';

const BLOCK_BYTES = 1_048_576;

/** Reads a file in large blocks, for a caller that asks for small pieces in order. */
export function readAhead(file: Blob): (offset: number, length: number) => Promise<Bytes> {
  let block: Bytes = new Uint8Array(0);
  let start = 0;
  return async (offset, length) => {
    if (offset < start || offset + length > start + block.length) {
      const size = Math.max(length, BLOCK_BYTES);
      block = new Uint8Array(await file.slice(offset, offset + size).arrayBuffer());
      start = offset;
    }
    if (block.length < offset - start + length) throw new Error('stored item is short');
    return block.subarray(offset - start, offset - start + length);
  };
}
