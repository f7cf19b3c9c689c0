// The page in which `direct.ts` measures: two devices that hand over a file, and a bare data channel beside them.
import { createDirectHost } from '../src/media/direct/directHost';
import { createFakeRooms } from '../src/media/doubles/rooms';
import { createFileIo } from '../src/media/file/fileIo';
import { TransferHolds } from '../src/media/service/transferHolds';
import { createMediaStore } from '../src/media/store/mediaStore';
import { systemClock as clock } from '../src/platform/clock';
import { randomBytes } from '../src/platform/crypto/random';
import { httpTransfers } from '../src/platform/network/http';
import { connectPeer } from '../src/platform/network/webrtc';
import { createFolder, privateFiles } from '../src/platform/storage/files';
import { MEDIA_DIRECT_CHUNK_BYTES } from '../src/vocabulary/limits';

const SIZE = 32 * 1024 * 1024;
const BUFFER = 4 * 1024 * 1024;

const contents = new Blob(Array.from({ length: SIZE / 65_536 }, () => randomBytes(65_536)));
const openSocket = createFakeRooms();

function createDevice(selfId: string) {
  const folder = createFolder(() => privateFiles(selfId));
  const media = () => folder;
  const store = createMediaStore({ media, clock });
  const io = createFileIo({ media, transfers: httpTransfers, clock });
  const host = createDirectHost({
    clock,
    connectPeer,
    openSocket,
    store,
    media,
    holds: new TransferHolds(),
    keepAwake: { activate() {}, deactivate() {} },
    isAwake: () => true,
    selfId: () => selfId,
    rooms: { serverUrl: () => '', joinToken: null, getIceServers: () => [], getSessionId: () => null },
  });
  return { store, io, host };
}

const [ada, ben] = [createDevice('ada'), createDevice('ben')];
const sha256 = ada.io.hashFile(contents);
let transfers = 0;

const directBench = {
  /** The time from the first byte until the receiver has stored the file, in ms. */
  async ours(): Promise<number> {
    const mediaId = `item-${++transfers}`;
    const item = { mediaId, kind: 'file', mime: '', bytes: SIZE, sha256: await sha256, senderId: 'ada' };
    await ada.store.intake().put(item, contents, 'own');
    const session = { ...item, roomId: mediaId };
    let begun = 0;
    ada.host.openSend({ ...session, role: 'send' }, () => {});
    const receiving = ben.host.openReceive({ ...session, role: 'receive' }, () => {
      begun ||= performance.now();
    });
    const failure = await receiving.ended;
    if (failure) throw new Error(`The transfer failed: ${failure}`);
    const ms = performance.now() - begun;
    await Promise.all([ada.store.deleteLocal(item), ben.store.deleteLocal(item)]);
    return ms;
  },
  async bare(): Promise<number> {
    const [from, to] = [connectPeer([]), connectPeer([])];
    from.onIceCandidate = (candidate) => void to.addIceCandidate(candidate);
    to.onIceCandidate = (candidate) => void from.addIceCandidate(candidate);
    let received = 0;
    const arrived = new Promise<void>((done) => {
      to.onDataChannel = (channel) => {
        channel.onMessage = ({ length }) => {
          received += length;
          if (received === SIZE) done();
        };
      };
    });
    const channel = from.createDataChannel('bare');
    await from.setLocalDescription();
    await to.setRemoteDescription(from.localDescription!);
    await to.setLocalDescription();
    await from.setRemoteDescription(to.localDescription!);
    await new Promise<void>((opened) => {
      channel.onOpen = opened;
    });
    const piece = randomBytes(MEDIA_DIRECT_CHUNK_BYTES);
    const begun = performance.now();
    channel.bufferedAmountLowThreshold = BUFFER / 4;
    for (let sent = 0; sent < SIZE; sent += piece.length) {
      if (channel.bufferedAmount >= BUFFER) {
        await new Promise<void>((low) => {
          channel.onBufferedAmountLow = low;
        });
      }
      channel.send(piece);
    }
    await arrived;
    const ms = performance.now() - begun;
    from.close();
    to.close();
    return ms;
  },
};

export type DirectBench = typeof directBench;
Object.assign(globalThis, { directBench });
