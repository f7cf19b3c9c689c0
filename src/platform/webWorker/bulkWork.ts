// Work over many bytes. It runs in a worker, or on the page where there is none.
import { aesGcmOpen, aesGcmSeal } from '../crypto/aesGcm';
import { type RunningHash, startHash } from '../crypto/crypto';
import { drawingWork } from './drawingWork';

type Bytes = Uint8Array<ArrayBuffer>;

const hashes = new Map<number, RunningHash>();

export const bulkWork = {
  ...drawingWork,
  seal: aesGcmSeal,
  open: aesGcmOpen,
  hashMore(id: number, data: Bytes) {
    let hash = hashes.get(id);
    if (!hash) {
      hash = startHash('sha256');
      hashes.set(id, hash);
    }
    hash.update(data);
  },
  hashEnd(id: number): Bytes {
    const hash = hashes.get(id) ?? startHash('sha256');
    hashes.delete(id);
    return hash.digest();
  },
};

export type BulkWork = typeof bulkWork;
