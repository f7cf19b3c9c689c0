// Uploads copies from this device for others: pictures that the server has lost, and the media of a reported
// conversation. Only in the foreground and at an idle moment, so that no screen waits for it.
import type { AppState } from '../../platform/appState';
import { log } from '../../platform/log';
import { isSuccess } from '../file/put';
import type { EvidenceHost, HeldItem, LocalMediaStore, MediaHolder, PutGrant, RelayFileIo } from '../types';

interface HeldCopiesParts {
  readonly store: Pick<LocalMediaStore, 'ready' | 'localFile' | 'evidenceFile'>;
  readonly io: Pick<RelayFileIo, 'hashFile' | 'encryptToFile' | 'putCipher'>;
  readonly appState: AppState;
  readonly whenIdle: () => Promise<void>;
}

type Find = (item: HeldItem) => Promise<Blob | null>;

export function createHeldCopies({ store, io, appState, whenIdle }: HeldCopiesParts) {
  const isForeground = () => appState.current() === 'active';

  /** The copy if its size and hash are right; "defer" when it can't be checked now. */
  async function verified(item: HeldItem, find: Find): Promise<Blob | null | 'defer'> {
    if (!isForeground()) return 'defer';
    await whenIdle();
    if (!isForeground()) return 'defer';
    try {
      await store.ready;
      const copy = await find(item);
      if (copy?.size !== item.bytes) return null;
      return (await io.hashFile(copy)) === item.sha256 ? copy : null;
    } catch {
      return 'defer';
    }
  }

  /** Gives the key envelope of the uploaded copy; null when the upload failed. */
  async function upload(contents: Blob, transferId: string, grant: PutGrant): Promise<string | null> {
    if (!isForeground()) return null;
    try {
      const { cipher, keyEnvelope, discard } = await io.encryptToFile(contents, transferId);
      try {
        return isSuccess(await io.putCipher(cipher, grant)) ? keyEnvelope : null;
      } finally {
        void discard();
      }
    } catch (error) {
      log.warn('[media] a copy was not uploaded:', error);
      return null;
    }
  }

  const live: Find = (item) => store.localFile(item, item.origin);

  const holder: MediaHolder = {
    async has(item) {
      const copy = await verified(item, live);
      return copy === 'defer' ? copy : copy !== null;
    },
    async encryptAndPut(reserveId, item, grant) {
      const copy = await verified(item, live);
      if (!copy || copy === 'defer') return copy;
      const keyEnvelope = await upload(copy, reserveId, grant);
      return keyEnvelope === null ? 'defer' : { keyEnvelope };
    },
    onServable: (listener) =>
      appState.onChange((phase) => {
        if (phase === 'active') listener();
      }),
  };

  const evidence: EvidenceHost = {
    readVerified: (item) => verified(item, (one) => store.evidenceFile(one, one.origin)),
    encryptAndPut: upload,
  };

  return { holder, evidence };
}
