// File transfers between friends. After a reconnect every frame may come a second time, which then changes nothing.
import { DAY_MS } from '../../src/vocabulary/dates/calendar';
import { isSha256, normalizeFileMime, safeFileName } from '../../src/vocabulary/files/mediaFiles';
import {
  isTerminalPhase,
  type TransferPhase,
  type TransferRecord,
} from '../../src/vocabulary/files/transfers';
import { MAX_P2P_FILE_BYTES, MAX_RELAY_FILE_BYTES } from '../../src/vocabulary/limits';
import type { TimeSpan } from '../chats/threads';
import type { Concern, FrameHandler } from '../concern';
import { number, text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import { part, type World } from '../world';
import { downloadLink, uploadLink } from './links';

const LIFE_MS = 7 * DAY_MS;

interface Transfer extends Omit<TransferRecord, 'state'> {
  readonly sha256: string;
  state: TransferPhase;
  content?: Blob;
  /** Set once the whole file is uploaded and waits for the receiver. */
  sealed?: { readonly keyEnvelope: string };
}

const transfersIn = part((_: World) => new Map<string, Transfer>());

function recordOf({
  transferId,
  fromUserId,
  toUserId,
  name,
  size,
  mime,
  mode,
  state,
  ts,
}: Transfer): TransferRecord {
  return { transferId, fromUserId, toUserId, name, size, mime, mode, state, ts };
}

/** The files between two people that fall into a page of their conversation. */
export const transfersBetween = (
  world: World,
  people: readonly string[],
  { from, until }: TimeSpan,
): TransferRecord[] =>
  [...transfersIn(world).values()]
    .filter(
      (t) => people.includes(t.fromUserId) && people.includes(t.toUserId) && from <= t.ts && t.ts < until,
    )
    .map(recordOf);

const announced = ({ transferId, fromUserId, name, size, mime, sha256, sealed }: Transfer) => ({
  type: 'file-relay-in',
  transferId,
  fromUserId,
  name,
  size,
  mime,
  sha256,
  ...sealed,
});

function close(transfer: Transfer, reason: 'declined' | 'cancelled' | 'expired' | 'failed', hub: Hub): void {
  const { transferId, fromUserId, toUserId } = transfer;
  transfer.state = reason;
  delete transfer.content;
  delete transfer.sealed;
  hub.push([fromUserId, toUserId], { type: 'file-closed', transferId, reason });
}

type Act = (transfer: Transfer, from: Client, frame: Parameters<typeof text>[0], hub: Hub) => void;

/** Handles a frame about a running transfer, if it comes from the given side of it. */
const act =
  (side: 'fromUserId' | 'toUserId' | 'either', work: Act): FrameHandler =>
  (from, frame, hub) => {
    const transfer = transfersIn(hub.world).get(text(frame, 'transferId'));
    if (!transfer || isTerminalPhase(transfer.state)) return;
    const sides = side === 'either' ? (['fromUserId', 'toUserId'] as const) : [side];
    if (sides.some((s) => transfer[s] === from.account.id)) work(transfer, from, frame, hub);
  };

/** Ends a transfer whose file has arrived. */
function deliver(transfer: Transfer, hub: Hub): void {
  transfer.state = 'delivered';
  delete transfer.content;
  delete transfer.sealed;
  hub.push([transfer.fromUserId], { type: 'file-delivered', transferId: transfer.transferId });
  hub.push([transfer.toUserId], { type: 'file-event', record: recordOf(transfer) });
}

export const fileRelay: Concern = {
  frames: {
    'file-offer'({ account: me }, frame, hub) {
      const [toUserId, sha256] = [text(frame, 'toUserId'), text(frame, 'sha256')];
      const transfer: Transfer = {
        transferId: newId(),
        fromUserId: me.id,
        toUserId,
        name: safeFileName(text(frame, 'name')),
        size: number(frame, 'size') ?? 0,
        mime: normalizeFileMime(text(frame, 'mime')),
        mode: frame.mode === 'p2p' ? 'p2p' : 'relay',
        sha256,
        state: 'offered',
        ts: hub.world.now(),
      };
      const most = transfer.mode === 'p2p' ? MAX_P2P_FILE_BYTES : MAX_RELAY_FILE_BYTES;
      const { state: _state, ts: _ts, ...offer } = transfer;
      hub.push([me.id], { type: 'file-offer-out', ...offer });
      const sound = transfer.size > 0 && transfer.size <= most && isSha256(sha256);
      if (!sound || !me.friends.has(toUserId)) return close({ ...transfer, toUserId: me.id }, 'failed', hub);
      transfersIn(hub.world).set(transfer.transferId, transfer);
      hub.push([toUserId], { type: 'file-offer-in', ...offer });
    },
    'file-relay-request': act('fromUserId', (transfer, from, frame, hub) => {
      const { transferId, size, sealed } = transfer;
      const cipherSize = number(frame, 'cipherSize') ?? 0;
      if (sealed || cipherSize <= size || cipherSize > 2 * size + 16) return;
      transfer.state = 'uploading';
      const link = uploadLink(hub.world, cipherSize, (content) => {
        if (transfer.sealed || isTerminalPhase(transfer.state)) return false;
        transfer.content = content;
        return true;
      });
      from.send({ type: 'file-relay-grant', transferId, ...link });
    }),
    'file-relay-done': act('fromUserId', (transfer, _from, frame, hub) => {
      if (transfer.sealed) return;
      const keyEnvelope = text(frame, 'keyEnvelope');
      if (!keyEnvelope || transfer.content?.size !== frame.cipherSize) return close(transfer, 'failed', hub);
      transfer.sealed = { keyEnvelope };
      transfer.state = 'ready';
      hub.push([transfer.toUserId], announced(transfer));
    }),
    'file-relay-fetch': act('toUserId', (transfer, from, _frame, hub) => {
      const { transferId, sealed } = transfer;
      if (!sealed) return;
      transfer.state = 'downloading';
      const link = downloadLink(hub.world, () => transfer.content);
      from.send({ type: 'file-relay-url', transferId, ...link });
    }),
    'file-relay-ack': act('toUserId', (transfer, _from, _frame, hub) => {
      if (transfer.sealed) deliver(transfer, hub);
    }),
    'file-accept': act('toUserId', (transfer, from, _frame, hub) => {
      const { transferId, fromUserId, mode } = transfer;
      if (mode !== 'p2p') return;
      transfer.state = 'connecting';
      const session = { type: 'file-session', transferId, roomId: transferId };
      from.send(session);
      hub.push([fromUserId], session);
    }),
    'file-complete': act('toUserId', (transfer, _from, frame, hub) => {
      if (transfer.mode !== 'p2p') return;
      if (frame.ok === true) deliver(transfer, hub);
      else close(transfer, 'failed', hub);
    }),
    'file-decline': act('toUserId', (transfer, _from, _frame, hub) => close(transfer, 'declined', hub)),
    'file-cancel': act('either', (transfer, _from, _frame, hub) => close(transfer, 'cancelled', hub)),
  },
  features: { fileRelay: true, relayMaxBytes: MAX_RELAY_FILE_BYTES },
  // The history doesn't contain the keys, so waiting files are announced again at each sign-in.
  welcome({ account, send }, { world }) {
    for (const transfer of transfersIn(world).values()) {
      if (transfer.toUserId === account.id && transfer.sealed) send(announced(transfer));
    }
  },
  tick(hub, _since, now) {
    for (const transfer of transfersIn(hub.world).values()) {
      if (!isTerminalPhase(transfer.state) && transfer.ts + LIFE_MS < now) close(transfer, 'expired', hub);
    }
  },
};
