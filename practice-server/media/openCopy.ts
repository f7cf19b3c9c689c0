import { createHash } from 'node:crypto';
import { createDecryptor } from '../../src/media/file/envelope';
import type { UploadItem } from './mediaRecords';

/** Decrypts an upload bound to this id; undefined if the key is wrong or the content isn't what was announced. */
export async function openCopy(
  content: Blob,
  id: string,
  keyEnvelope: string,
  { bytes, sha256 }: Pick<UploadItem, 'bytes' | 'sha256'>,
): Promise<Blob | undefined> {
  try {
    const { total, nextLength, decryptChunk } = createDecryptor(id, bytes, keyEnvelope);
    if (content.size !== total) return undefined;
    const hash = createHash('sha256');
    const opened: Uint8Array<ArrayBuffer>[] = [];
    let at = 0;
    for (let length = nextLength(); length !== null; length = nextLength()) {
      const sealed = await content.slice(at, at + length).arrayBuffer();
      const plain = await decryptChunk(new Uint8Array(sealed));
      at += length;
      hash.update(plain);
      opened.push(plain);
    }
    return hash.digest('hex') === sha256 ? new Blob(opened) : undefined;
  } catch {
    return undefined;
  }
}
