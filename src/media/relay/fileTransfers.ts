// Files from friend to friend through the server, which holds them only until they are fetched.
import type { GatewayBase } from '../../gateway/subsystem';
import { createSynchroniser, type Handlers } from '../../gateway/synchroniser';
import { derived } from '../../state/live';
import { apiOf } from '../../state/store';
import { SAVE_NOTICES } from '../../vocabulary/files/handingOn';
import { closedReasonToPhase, indexByUser, pruneTransfers } from '../../vocabulary/files/transfers';
import { saveToDevice, showFile } from '../file/handOn';
import type { MobileFiles } from '../refusals';
import { fileSends } from '../sends';
import type { TransferHolds } from '../service/transferHolds';
import { createIncomingFiles, type IncomingHosts } from './incomingFiles';
import { createOutgoingFiles, type Outgoing, type OutgoingHosts } from './outgoingFiles';
import { TransferBoard } from './transferBoard';
import { transferFrames } from './transferFrames';

interface FileTransferHosts extends IncomingHosts, OutgoingHosts, Pick<GatewayBase, 'selfId'> {
  readonly holds: TransferHolds;
  /** When the newest message with this friend was sent. */
  readonly newestTs: (userId: string) => number;
}

/** Accepts and confirms files that go directly from phone to phone. */
interface DirectOffers {
  acceptOffer(transferId: string): void;
  sendFileComplete(transferId: string, ok: boolean): void;
}

export function createFileTransfers(hosts: FileTransferHosts) {
  const { clock, selfId, store, holds, newestTs } = hosts;
  const send = hosts.sender(fileSends);
  const board = new TransferBoard<Outgoing>({
    holds,
    selfId: () => selfId() ?? '',
    // A phone whose clock is behind still shows a new file below the messages before it.
    nowWith: (userId) => Math.max(clock.now(), newestTs(userId)),
  });
  const outgoing = createOutgoingFiles(hosts, board);
  const incoming = createIncomingFiles(hosts, board);
  const byUser = derived(indexByUser);

  const actions: Omit<MobileFiles, 'running'> & DirectOffers = {
    transfersWith: (userId: string) => byUser(board.get().views).get(userId) ?? [],
    sendFile: outgoing.sendFile,
    saveIncoming(transferId: string) {
      if (board.viewOf(transferId)?.direction === 'incoming') void incoming.download(transferId);
    },
    declineIncoming: (transferId: string) => void send({ type: 'file-decline', transferId }),
    cancel: outgoing.cancel,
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
    maxBytes: outgoing.maxBytes,
    acceptOffer: (transferId: string) => void send({ type: 'file-accept', transferId }),
    sendFileComplete: (transferId: string, ok: boolean) =>
      void send({ type: 'file-complete', transferId, ok }),
  };

  const handlers: Handlers<typeof transferFrames> = {
    ...outgoing.handlers,
    ...incoming.handlers,
    'friend-list': ({ friends }) =>
      board.setViews(pruneTransfers(board.get().views, new Set(friends.map(({ userId }) => userId)))),
    'dm-history'({ fileTransfers = [] }) {
      board.merge(fileTransfers);
      for (const record of fileTransfers) void outgoing.endCutOff(record);
    },
    'file-event'({ record }) {
      // A file may have waited for days. Its row stays where the person sees it, until the history shows its place.
      const { ts } = board.viewOf(record.transferId) ?? record;
      board.merge([{ ...record, ts }]);
    },
    'file-offer-in': (frame) => board.begin(frame, 'incoming', frame.fromUserId, 'offered'),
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
  };

  return createSynchroniser({
    api: apiOf(board.store, actions, () => {
      const { views, running } = board.get();
      return { transfers: views, running };
    }),
    frames: transferFrames,
    handlers,
    reset() {
      board.reset();
      outgoing.reset();
      incoming.reset();
    },
  });
}
