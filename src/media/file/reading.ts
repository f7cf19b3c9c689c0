import type { Bytes } from '../../e2e/bytes';

interface FileReading {
  /** The next `length` bytes. Rejects when the file is gone, or shorter than it was. */
  next(length: number): Promise<Bytes>;
  /** To be called after the last read, wherever that was. */
  end(): void;
}

/** Reads a file from its start as a stream, which is several times as fast as slice by slice. */
export function startReading(file: Blob): FileReading {
  const reader = file.stream().getReader();
  let piece: Uint8Array = new Uint8Array(0);
  return {
    async next(length) {
      const bytes = new Uint8Array(length);
      for (let filled = 0; filled < length; ) {
        if (piece.length === 0) {
          const { done, value } = await reader.read();
          if (done) throw new Error('The file is shorter than it was');
          piece = value;
        }
        const part = piece.subarray(0, length - filled);
        bytes.set(part, filled);
        filled += part.length;
        piece = piece.subarray(part.length);
      }
      return bytes;
    },
    end: () => void reader.cancel().catch(() => {}),
  };
}
