// Files from friend to friend through the server, which holds them only until they are fetched.
import type { SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import type { GatewayBase } from '../../gateway/subsystem';
import { createSynchroniser, type Handlers } from '../../gateway/synchroniser';
import { log } from '../../platform/log';
import { isDiskFull } from '../../platform/storage/files';
import { copyPicked, type Pickers } from '../../platform/storage/pickers';
import { derived } from '../../state/live';
import { apiOf } from '../../state/store';
import { SAVE_NOTICES } from '../../vocabulary/files/handingOn';
import { normalizeFileMime } from '../../vocabulary/files/mediaFiles';
import {
  closedReasonToPhase,
  indexByUser,
  pruneTransfers,
  type TransferRecord,
} from '../../vocabulary/files/transfers';
import { ciphertextTotalSize, DEFAULT_CHUNK_SIZE, EnvelopeError } from '../file/envelope';
import { saveToDevice, showFile } from '../file/handOn';
import { type FileSendRefusal, MOBILE_RELAY_MAX_BYTES, type MobileFiles } from '../refusals';
import { FILE_LIVE_WAIT_MS, fileSends } from '../sends';
import type { TransferHolds } from '../service/transferHolds';
import type { CipherSource, ExpectedFile, LocalMediaStore, PutGrant, RelayFileIo } from '../types';
import type { BegunUploads } from './begunUploads';
import { type SealedUpload, uploadSealed } from './sealedUpload';
import { TransferBoard } from './transferBoard';
import { transferFrames } from './transferFrames';

export interface FileTransferHosts extends Pick<GatewayBase, 'sender' | 'awaitLive' | 'clock' | 'selfIdRef'> {
  readonly io: RelayFileIo;
  readonly store: LocalMediaStore;
  readonly holds: TransferHolds;
  readonly pickers: Pickers;
  readonly begun: Pick<BegunUploads, 'note' | 'has'>;
  /** The largest file that the server relays, in bytes; 0 when it relays none. */
  readonly serverLimit: () => number;
  /** When the newest message with this friend was sent. */
  readonly newestTs: (userId: string) => number;
}

/** A picked file that was offered, until the server has given the transfer its id. */
interface Offer {
  readonly file: Blob;
  readonly sha256: string;
  readonly toUserId: string;
  readonly key: string;
}

/** What this phone needs to send a file. */
interface Outgoing {
  readonly file: Blob;
  /** Set once the ciphertext is on the server. */
  sealed?: SealedUpload;
}

function failureOf(error: unknown): string {
  if (isDiskFull(error)) return 'No room left on this device.';
  const isCorrupted = error instanceof EnvelopeError && error.kind === 'checksum';
  return isCorrupted ? 'File was corrupted.' : 'Download failed.';
}

/** Accepts and confirms files that go directly from phone to phone. */
interface DirectOffers {
  acceptOffer(transferId: string): void;
  sendFileComplete(transferId: string, ok: boolean): void;
}

export function createFileTransfers(hosts: FileTransferHosts) {
  const { clock, selfIdRef, io, store, holds, pickers, begun, serverLimit, newestTs } = hosts;
  const send = hosts.sender(fileSends);
  const board = new TransferBoard<Outgoing>({
    holds,
    selfId: () => selfIdRef.current ?? '',
    // A phone whose clock is behind still shows a new file below the messages before it.
    nowWith: (userId) => Math.max(clock.now(), newestTs(userId)),
  });
  const offers = new Set<Offer>();
  /** What the server told about the files that wait there for this account, by transfer id. */
  const announced = new Map<string, ExpectedFile & { readonly keyEnvelope: string }>();
  const echoes = new Waiters<boolean, SentBy<typeof fileSends>>({ ...hosts, send });
  const addresses = new Waiters<string | null, SentBy<typeof fileSends>>({ ...hosts, send });
  let account = new AbortController();
  let offered = 0;

  const limit = () => Math.min(serverLimit(), MOBILE_RELAY_MAX_BYTES);

  // ---- sending ----

  /** Asks for the address of the upload or, after it, tells that it is done. */
  function proceed(transferId: string, { file, sealed }: Outgoing): void {
    const cipherSize = ciphertextTotalSize(file.size, DEFAULT_CHUNK_SIZE);
    if (sealed) send({ type: 'file-relay-done', transferId, ...sealed });
    else send({ type: 'file-relay-request', transferId, cipherSize });
  }

  const upload = (transferId: string, own: Outgoing, grant: PutGrant) =>
    board.run(
      transferId,
      'send',
      async (signal) => {
        const onProgress = (progress: number) => board.change(transferId, { progress });
        own.sealed = await uploadSealed(io, own.file, transferId, grant, { signal, onProgress });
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

  /** Cancels an upload that was cut off when the app ended: nothing resumes it, and the friend would wait for it. */
  async function endCutOff({ transferId }: TransferRecord): Promise<void> {
    const isCutOff = () => {
      const phase = board.viewOf(transferId)?.phase;
      return !board.ownOf(transferId) && (phase === 'offered' || phase === 'uploading');
    };
    if (isCutOff() && (await begun.has(transferId)) && isCutOff()) actions.cancel(transferId);
  }

  async function sendFile(toUserId: string): Promise<FileSendRefusal | null> {
    if (limit() <= 0) return 'unavailable';
    const { signal } = account;
    const [picked] = await pickers.pick({ what: 'files', multiple: false }).catch(() => []);
    if (!picked || signal.aborted) return null;
    // The server may have stopped relaying files while the person chose one.
    if (limit() <= 0) return 'unavailable';
    if (picked.size === 0 || picked.size > limit()) return 'too-large';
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
    const isOut = await echoes.ask(key, {
      frame: { type: 'file-offer', toUserId, name, size: file.size, mime, mode: 'relay', sha256 },
      liveMs: FILE_LIVE_WAIT_MS,
      offline: false,
    });
    return isOut || signal.aborted ? null : 'offline';
  }

  // ---- receiving ----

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

  const download = (transferId: string) =>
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
    );

  function confirm(transferId: string): void {
    send({ type: 'file-relay-ack', transferId });
    board.change(transferId, { phase: 'completed', progress: 1 });
  }

  // ---- what the server says ----

  const byUser = derived(indexByUser);

  const actions: Omit<MobileFiles, 'running'> & DirectOffers = {
    transfersWith: (userId: string) => byUser(board.get().views).get(userId) ?? [],
    sendFile,
    saveIncoming(transferId: string) {
      if (board.viewOf(transferId)?.direction === 'incoming') void download(transferId);
    },
    declineIncoming: (transferId: string) => void send({ type: 'file-decline', transferId }),
    cancel(transferId: string) {
      board.stop(transferId);
      send({ type: 'file-cancel', transferId });
    },
    async open(transferId: string) {
      const { name = '', mime = '' } = board.viewOf(transferId) ?? {};
      return showFile(await store.receivedFiles.file(transferId), name, mime);
    },
    async saveToDevice(transferId: string) {
      const { name = '', mime = '' } = board.viewOf(transferId) ?? {};
      return SAVE_NOTICES[saveToDevice(await store.receivedFiles.file(transferId), name, mime)];
    },
    removeLocal: (transferId: string) => store.receivedFiles.delete(transferId),
    holdsFile: (transferId: string) => store.receivedFiles.has(transferId),
    maxBytes: limit,
    acceptOffer: (transferId: string) => void send({ type: 'file-accept', transferId }),
    sendFileComplete: (transferId: string, ok: boolean) =>
      void send({ type: 'file-complete', transferId, ok }),
  };

  const handlers: Handlers<typeof transferFrames> = {
    'auth-ok'() {
      // Frames sent just before the connection broke may not have arrived.
      for (const [transferId, own] of board.idle()) proceed(transferId, own);
    },
    'friend-list': ({ friends }) =>
      board.setViews(pruneTransfers(board.get().views, new Set(friends.map(({ userId }) => userId)))),
    'dm-history'({ fileTransfers = [] }) {
      board.merge(fileTransfers);
      for (const record of fileTransfers) void endCutOff(record);
    },
    'file-event'({ record }) {
      // A file may have waited for days. Its row stays where the person sees it, until the history shows its place.
      const { ts } = board.viewOf(record.transferId) ?? record;
      board.merge([{ ...record, ts }]);
    },

    'file-offer-in': (frame) => board.begin(frame, 'incoming', frame.fromUserId, 'offered'),
    'file-offer-out'(frame) {
      const { transferId, toUserId, sha256 } = frame;
      board.begin(frame, 'outgoing', toUserId, 'offered');
      // The answer has no request id, so the offer is found by the file's hash.
      const same = [...offers].filter((offer) => offer.sha256 === sha256 && offer.toUserId === toUserId);
      const offer = same.find(({ key }) => echoes.isAwaited(key)) ?? same[0];
      if (!offer) return;
      offers.delete(offer);
      if (!echoes.end(offer.key, true)) {
        // The person was told that the offer had failed.
        actions.cancel(transferId);
        return;
      }
      const own: Outgoing = { file: offer.file };
      board.own(transferId, own);
      begun.note(transferId);
      proceed(transferId, own);
    },
    'file-session': ({ transferId }) =>
      board.change(transferId, { phase: 'connecting' }, { allowRevive: true }),
    'file-closed'({ transferId, reason }) {
      // This phone cancelled the transfer after a failure, which the person must still see.
      if (reason === 'cancelled' && board.viewOf(transferId)?.phase === 'failed') return;
      const phase = closedReasonToPhase(reason);
      board.change(transferId, {
        ...(phase && { phase }),
        closedReason: reason,
        resumable: reason === 'failed',
      });
    },
    'file-delivered': ({ transferId }) => board.change(transferId, { phase: 'delivered', progress: 1 }),

    'file-relay-grant'({ transferId, url, headers }) {
      const own = board.ownOf(transferId);
      // A repeated request brings a second grant.
      if (own?.sealed) return;
      board.change(transferId, { phase: 'uploading' }, { allowRevive: true });
      if (own) void upload(transferId, own, { url, headers });
    },
    'file-relay-in'(frame) {
      const { transferId, fromUserId, size, sha256, keyEnvelope } = frame;
      announced.set(transferId, { bytes: size, sha256, keyEnvelope });
      const phase = board.viewOf(transferId)?.phase ?? 'offered';
      // After each reconnect the server lists all files that wait there, also one that is being downloaded.
      if (['offered', 'uploading', 'ready', 'failed'].includes(phase)) {
        board.begin({ ...frame, mode: 'relay' }, 'incoming', fromUserId, 'ready');
      }
      const { signal } = account;
      void store.ready.then(() => {
        // The file is stored already: the server missed the confirmation.
        if (!signal.aborted && store.receivedFiles.has(transferId)) confirm(transferId);
      });
    },
    'file-relay-url': ({ transferId, url }) => void addresses.end(transferId, url),
  };

  return createSynchroniser({
    api: apiOf(board.store, actions, () => {
      const { views, running } = board.get();
      return { transfers: views, running };
    }),
    frames: transferFrames,
    handlers,
    reset() {
      account.abort();
      account = new AbortController();
      board.reset();
      offers.clear();
      announced.clear();
      echoes.endAll(false);
      addresses.endAll(null);
    },
  });
}
