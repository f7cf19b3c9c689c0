// Receives files from friends: the server tells which ones wait there, and gives the address of a download on request.
import type { SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import type { GatewayBase } from '../../gateway/subsystem';
import type { Handlers } from '../../gateway/synchroniser';
import { isDiskFull } from '../../platform/storage/files';
import { EnvelopeError } from '../file/envelope';
import { FILE_LIVE_WAIT_MS, fileSends } from '../sends';
import type { CipherSource, ExpectedFile, LocalMediaStore, RelayFileIo } from '../types';
import type { TransferBoard } from './transferBoard';
import type { transferFrames } from './transferFrames';

export interface IncomingHosts extends Pick<GatewayBase, 'sender' | 'awaitLive' | 'clock'> {
  readonly io: RelayFileIo;
  readonly store: LocalMediaStore;
}

function failureOf(error: unknown): string {
  if (isDiskFull(error)) return 'No room left on this device.';
  const isCorrupted = error instanceof EnvelopeError && error.kind === 'checksum';
  return isCorrupted ? 'File was corrupted.' : 'Download failed.';
}

export function createIncomingFiles(hosts: IncomingHosts, board: TransferBoard<object>) {
  const { io, store } = hosts;
  const send = hosts.sender(fileSends);
  /** What the server told about the files that wait there for this account, by transfer id. */
  const announced = new Map<string, ExpectedFile & { readonly keyEnvelope: string }>();
  const addresses = new Waiters<string | null, SentBy<typeof fileSends>>({ ...hosts, send });

  /** The address of a download expires, so it is requested when it is needed. */
  async function sourceOf(transferId: string): Promise<CipherSource | null> {
    const url = await addresses.ask(transferId, {
      frame: { type: 'file-relay-fetch', transferId },
      liveMs: FILE_LIVE_WAIT_MS,
      offline: null,
    });
    const file = announced.get(transferId);
    return url && file ? { url, transferId, keyEnvelope: file.keyEnvelope } : null;
  }

  function confirm(transferId: string): void {
    send({ type: 'file-relay-ack', transferId });
    board.change(transferId, { phase: 'completed', progress: 1 });
  }

  const handlers: Handlers<typeof transferFrames> = {
    'file-relay-in'(frame) {
      const { transferId, fromUserId, size, sha256, keyEnvelope } = frame;
      announced.set(transferId, { bytes: size, sha256, keyEnvelope });
      const phase = board.viewOf(transferId)?.phase ?? 'offered';
      // After each reconnect the server lists all files that wait there, also one that is being downloaded.
      if (['offered', 'uploading', 'ready', 'failed'].includes(phase)) {
        board.begin({ ...frame, mode: 'relay' }, 'incoming', fromUserId, 'ready');
      }
      void store.ready.then(() => {
        // The file is stored already: the server missed the confirmation.
        if (announced.has(transferId) && store.receivedFiles.has(transferId)) confirm(transferId);
      });
    },
    'file-relay-url': ({ transferId, url }) => void addresses.end(transferId, url),
  };

  return {
    handlers,

    download: (transferId: string) =>
      board.run(
        transferId,
        'receive',
        async (signal) => {
          const start = { phase: 'downloading', progress: 0, error: undefined } as const;
          board.change(transferId, start, { allowRevive: true });
          const intake = store.intake();
          const source = await sourceOf(transferId);
          signal.throwIfAborted();
          const file = announced.get(transferId);
          if (!source || !file) throw new Error('The server gave no address');
          const received = await io.receiveFile(source, file, {
            signal,
            onProgress: (progress) => board.change(transferId, { progress }),
            refresh: () => sourceOf(transferId),
          });
          try {
            signal.throwIfAborted();
            await intake.receive(transferId, received);
          } finally {
            await received.discard();
          }
          confirm(transferId);
        },
        // The file is still on the server, so the person can try again.
        (error) => ({ phase: 'ready', progress: 0, error: failureOf(error) }),
      ),

    reset(): void {
      announced.clear();
      addresses.endAll(null);
    },
  };
}
