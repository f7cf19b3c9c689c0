import { createDecipheriv, createHash } from 'node:crypto';
import { parseKeyEnvelope } from '../../src/e2e/mediaKeys/contentKey';
import type { UploadItem } from './mediaRecords';

const TAG_BYTES = 16;

function chunkAt(index: number, isLast: boolean): Buffer {
  const nonce = Buffer.alloc(12);
  nonce[0] = isLast ? 1 : 0;
  nonce.writeUInt32BE(index, 8);
  return nonce;
}

function bindingOf(id: string, chunkSize: number): Buffer {
  const name = Buffer.from(id);
  const [length, size] = [Buffer.alloc(2), Buffer.alloc(4)];
  length.writeUInt16BE(name.length);
  size.writeUInt32BE(chunkSize);
  return Buffer.concat([Buffer.from('rozerivu-file-v1'), length, name, size]);
}

/** What somebody sealed under this id, if the key opens it and it is what it claims to be. */
export async function openCopy(
  content: Blob,
  id: string,
  keyEnvelope: string,
  { bytes, sha256 }: Pick<UploadItem, 'bytes' | 'sha256'>,
): Promise<Blob | undefined> {
  try {
    const { key, chunkSize } = parseKeyEnvelope(keyEnvelope);
    const binding = bindingOf(id, chunkSize);
    const hash = createHash('sha256');
    const opened: Buffer<ArrayBuffer>[] = [];
    const step = chunkSize + TAG_BYTES;
    for (let index = 0; index * step < content.size; index++) {
      const isLast = (index + 1) * step >= content.size;
      const sealed = Buffer.from(await content.slice(index * step, (index + 1) * step).arrayBuffer());
      const decipher = createDecipheriv('aes-256-gcm', key, chunkAt(index, isLast));
      decipher.setAAD(binding).setAuthTag(sealed.subarray(-TAG_BYTES));
      const plain = Buffer.concat([decipher.update(sealed.subarray(0, -TAG_BYTES)), decipher.final()]);
      hash.update(plain);
      opened.push(plain);
    }
    const whole = new Blob(opened);
    return whole.size === bytes && hash.digest('hex') === sha256 ? whole : undefined;
  } catch {
    return undefined;
  }
}
