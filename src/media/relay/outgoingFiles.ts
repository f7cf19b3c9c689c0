// Sends files to friends: offers each one, and uploads it once the server has given the transfer its id.
import type { SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import type { GatewayBase } from '../../gateway/subsystem';
import type { Handlers } from '../../gateway/synchroniser';
import { log } from '../../platform/log';
import { copyPicked, type Pickers } from '../../platform/storage/pickers';
import { normalizeFileMime } from '../../vocabulary/files/mediaFiles';
import type { TransferRecord } from '../../vocabulary/files/transfers';
import { ciphertextTotalSize, DEFAULT_CHUNK_SIZE } from '../file/envelope';
import { isSuccess } from '../file/put';
import { type FileSendRefusal, MOBILE_RELAY_MAX_BYTES } from '../refusals';
import { FILE_LIVE_WAIT_MS, fileSends } from '../sends';
import type { PutGrant, RelayFileIo, WorkOptions } from '../types';
import type { BegunUploads } from './begunUploads';
import type { TransferBoard } from './transferBoard';
import type { transferFrames } from './transferFrames';

export interface OutgoingHosts extends Pick<GatewayBase, 'sender' | 'awaitLive' | 'clock'> {
  readonly io: RelayFileIo;
  readonly pickers: Pickers;
  readonly begun: Pick<BegunUploads, 'note' | 'has'>;
  /** The largest file that the server relays, in bytes; 0 when it relays none. */
  readonly serverLimit: () => number;
}

/** A picked file that was offered, until the server has given the transfer its id. */
interface Offer {
  readonly file: Blob;
  readonly sha256: string;
  readonly toUserId: string;
  readonly key: string;
}

/** What this phone needs to send a file. */
export interface Outgoing {
  readonly file: Blob;
  /** Set once the ciphertext is on the server: what the friend needs besides it. */
  sealed?: { readonly cipherSize: number; readonly keyEnvelope: string };
}

export function createOutgoingFiles(hosts: OutgoingHosts, board: TransferBoard<Outgoing>) {
  const { io, pickers, begun, serverLimit } = hosts;
  const send = hosts.sender(fileSends);
  const offers = new Set<Offer>();
  let offered = 0;
  const answers = new Waiters<boolean, SentBy<typeof fileSends>>({ ...hosts, send });
  let account = new AbortController();

  const maxBytes = () => Math.min(serverLimit(), MOBILE_RELAY_MAX_BYTES);

  /** Asks for the address of the upload or, after it, tells that it is done. */
  function proceed(transferId: string, { file, sealed }: Outgoing): void {
    const cipherSize = ciphertextTotalSize(file.size, DEFAULT_CHUNK_SIZE);
    if (sealed) send({ type: 'file-relay-done', transferId, ...sealed });
    else send({ type: 'file-relay-request', transferId, cipherSize });
  }

  /** Ends a transfer in either direction. */
  function cancel(transferId: string): void {
    board.stop(transferId);
    send({ type: 'file-cancel', transferId });
  }

  const upload = (transferId: string, own: Outgoing, grant: PutGrant) =>
    board.run(
      transferId,
      'send',
      async (signal) => {
        // Encrypting and uploading are half of the progress each.
        const half = (done: number): WorkOptions => ({
          signal,
          onProgress: (fraction) => board.change(transferId, { progress: (done + fraction) / 2 }),
        });
        const { cipher, keyEnvelope, discard } = await io.encryptToFile(own.file, transferId, half(0));
        try {
          const status = await io.putCipher(cipher, grant, half(1));
          if (!isSuccess(status)) throw new Error(`upload rejected (${status})`);
        } finally {
          await discard();
        }
        own.sealed = { cipherSize: cipher.size, keyEnvelope };
        signal.throwIfAborted();
        proceed(transferId, own);
        board.change(transferId, { phase: 'ready', progress: 1 });
      },
      () => {
        // Otherwise the friend would wait for the file, and the server show it as on its way for days.
        send({ type: 'file-cancel', transferId });
        return { phase: 'failed', error: 'Upload failed.' };
      },
    );

  const handlers: Handlers<typeof transferFrames> = {
    'auth-ok'() {
      // Frames sent just before the connection broke may not have arrived.
      for (const [transferId, own] of board.idle()) proceed(transferId, own);
    },
    'file-offer-out'(frame) {
      const { transferId, toUserId, sha256 } = frame;
      board.begin(frame, 'outgoing', toUserId, 'offered');
      // The answer has no request id, so the offer is found by the file's hash.
      const same = [...offers].filter((offer) => offer.sha256 === sha256 && offer.toUserId === toUserId);
      const offer = same.find(({ key }) => answers.isAwaited(key)) ?? same[0];
      if (!offer) return;
      offers.delete(offer);
      if (!answers.end(offer.key, true)) {
        // The person was told that the offer had failed.
        cancel(transferId);
        return;
      }
      const own: Outgoing = { file: offer.file };
      board.own(transferId, own);
      begun.note(transferId);
      proceed(transferId, own);
    },
    'file-relay-grant'({ transferId, url, headers }) {
      const own = board.ownOf(transferId);
      // A repeated request brings a second grant.
      if (own?.sealed) return;
      board.change(transferId, { phase: 'uploading' }, { allowRevive: true });
      if (own) void upload(transferId, own, { url, headers });
    },
  };

  return {
    handlers,
    maxBytes,
    cancel,

    async sendFile(toUserId: string): Promise<FileSendRefusal | null> {
      if (maxBytes() <= 0) return 'unavailable';
      const { signal } = account;
      const [picked] = await pickers.pick({ what: 'files', multiple: false }).catch(() => []);
      if (!picked || signal.aborted) return null;
      // The server may have stopped relaying files while the person chose one.
      if (maxBytes() <= 0) return 'unavailable';
      if (picked.size === 0 || picked.size > maxBytes()) return 'too-large';
      const file = await copyPicked(picked);
      const sha256 = await io.hashFile(file, { signal }).catch((error: unknown) => {
        if (!signal.aborted) log.warn('[files] could not read the picked file', error);
        return null;
      });
      if (signal.aborted) return null;
      if (!sha256) return 'unreadable';
      const key = `${++offered}`;
      offers.add({ file, sha256, toUserId, key });
      const { name, type } = picked;
      // The system knows no type for many kinds of files.
      const mime = normalizeFileMime(type);
      const isOut = await answers.ask(key, {
        frame: { type: 'file-offer', toUserId, name, size: file.size, mime, mode: 'relay', sha256 },
        liveMs: FILE_LIVE_WAIT_MS,
        offline: false,
      });
      return isOut || signal.aborted ? null : 'offline';
    },

    /** Cancels an upload that was cut off when the app ended: nothing resumes it, and the friend would wait for it. */
    async endCutOff({ transferId }: TransferRecord): Promise<void> {
      const isCutOff = () => {
        const phase = board.viewOf(transferId)?.phase;
        return !board.ownOf(transferId) && (phase === 'offered' || phase === 'uploading');
      };
      if (isCutOff() && (await begun.has(transferId)) && isCutOff()) cancel(transferId);
    },

    reset(): void {
      account.abort();
      account = new AbortController();
      offers.clear();
      answers.endAll(false);
    },
  };
}
