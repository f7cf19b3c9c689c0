import { isSuccess } from '../file/put';
import type { PutGrant, RelayFileIo, WorkOptions } from '../types';

/** What the receiver needs beside the ciphertext. */
export interface SealedUpload {
  readonly cipherSize: number;
  readonly keyEnvelope: string;
}

/** Encrypts a file and uploads it; each step is half of the progress. */
export async function uploadSealed(
  io: Pick<RelayFileIo, 'encryptToFile' | 'putCipher'>,
  file: Blob,
  transferId: string,
  grant: PutGrant,
  { signal, onProgress = () => {} }: WorkOptions,
): Promise<SealedUpload> {
  const options = (done: number): WorkOptions => ({
    ...(signal && { signal }),
    onProgress: (fraction) => onProgress((done + fraction) / 2),
  });
  const { cipher, keyEnvelope, discard } = await io.encryptToFile(file, transferId, options(0));
  try {
    const status = await io.putCipher(cipher, grant, options(1));
    if (!isSuccess(status)) throw new Error(`upload rejected (${status})`);
    return { cipherSize: cipher.size, keyEnvelope };
  } finally {
    await discard();
  }
}
