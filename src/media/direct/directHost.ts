import type { IceServer } from '../../gateway/contracts';
import type { Folder } from '../../platform/files';
import type { KeepAwake } from '../../platform/keepAwake';
import {
  isValidMediaRef,
  MAX_MEDIA_IMAGE_BYTES,
  mediaOriginFor,
  storeExtFor,
} from '../../vocabulary/files/mediaFiles';
import {
  MEDIA_DIRECT_CHUNK_BYTES,
  MEDIA_DIRECT_REPEAT_META_MS,
  MOBILE_DIRECT_RECEIVE_MAX_BYTES,
} from '../../vocabulary/limits';
import { remember } from '../../vocabulary/maps';
import type { TransferHolds } from '../service/transferHolds';
import { StoreRefusal } from '../store/mediaStore';
import type { LocalMediaStore, Unsubscribe } from '../types';
import type { DirectSession } from './directFrames';
import type { LinkHosts } from './directLink';
import { FileChannel } from './fileChannel';
import { FileChannelError, type FileChannelFailure } from './fileChannelError';
import type { TransferredFile } from './fileEnds';
import type { ReceiveOptions } from './fileReceiver';
import type { SendOptions } from './fileSender';
import { bytesOnDisk, PartialFile } from './partialFile';
import { readAhead } from './readAhead';

const MAX_SIZES = 500;

/** "background": nobody looks at the app, and the system may stop it at any moment. */
export type DirectFailure = FileChannelFailure | 'background';

/** One item on its way. */
export interface DirectRun {
  /** Null when it is across. Never settles when the run is closed before. */
  readonly ended: Promise<DirectFailure | null>;
  /** `keep`: what has come may be of use later. */
  close(options: { readonly keep: boolean }): void;
}

type Report = (fraction: number) => void;

/** This device's part in handing over Direct-only items. */
export interface DirectHost {
  hasLocal(item: DirectSession): Promise<boolean>;
  /** Why this device can't keep an item, whoever sends it. */
  obstacleTo(item: DirectSession): 'too-large' | 'no-place' | null;
  openSend(session: DirectSession, report: Report): DirectRun;
  openReceive(session: DirectSession, report: Report): DirectRun;
  /** How much is here of an item that didn't come whole; null for nothing. */
  keptFraction(mediaId: string): number | null;
  discardPartial(mediaId: string): void;
  onPartialsCleared(listener: () => void): Unsubscribe;
}

export interface DirectHostParts extends LinkHosts {
  readonly store: LocalMediaStore;
  readonly media: () => Folder;
  readonly holds: TransferHolds;
  readonly keepAwake: KeepAwake;
  /** Whether the app is in front, or kept alive for its transfers. */
  readonly isAwake: () => boolean;
  readonly selfId: () => string | null;
  /** The server's rooms, read at each use. */
  readonly rooms: {
    readonly serverUrl: () => string;
    readonly joinToken: string | null;
    readonly getIceServers: () => readonly IceServer[];
    readonly getSessionId: () => string | null;
  };
}

type FileEndOptions = Omit<SendOptions, keyof TransferredFile> | Omit<ReceiveOptions, keyof TransferredFile>;

export function createDirectHost(parts: DirectHostParts): DirectHost {
  const { store, media, holds, keepAwake, isAwake, selfId, rooms } = parts;
  /** How large the items are that were last received. */
  const sizes = new Map<string, number>();
  let open = 0;

  const bucketOf = ({ senderId }: DirectSession) => mediaOriginFor(senderId, selfId());

  function discardPartial(mediaId: string): void {
    const name = store.directPartialName(mediaId);
    if (!name) return;
    media()
      .deleteAll(`${name}/`)
      .catch(() => {});
  }

  /** Keeps the device awake for a channel; gives the release, which counts once. */
  function hold(kind: 'send' | 'receive'): () => void {
    const release = holds.hold(kind);
    if (open++ === 0) keepAwake.activate('direct');
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      release();
      if (--open === 0) keepAwake.deactivate('direct');
    };
  }

  /** `onEnd` hears of every end, also when the run is closed: whether what has come may be of use later. */
  function run(
    session: DirectSession,
    report: Report,
    end: FileEndOptions,
    onEnd: (keep: boolean, error?: FileChannelError) => void = () => {},
  ): DirectRun {
    if (!isAwake()) return { ended: Promise.resolve('background'), close() {} };
    const release = hold(session.role);
    let tell!: (failure: DirectFailure | null) => void;
    const ended = new Promise<DirectFailure | null>((resolve) => {
      tell = resolve;
    });
    const channel = new FileChannel(
      {
        serverUrl: rooms.serverUrl(),
        room: session.roomId,
        name: 'phone',
        joinToken: rooms.joinToken,
        getSessionId: rooms.getSessionId,
        iceServers: rooms.getIceServers(),
        transferId: session.mediaId,
        size: session.bytes,
        sha256: session.sha256,
        onProgress: (moved, size) => report(moved / size),
        onDone() {
          release();
          onEnd(false);
          tell(null);
        },
        onError(error) {
          release();
          onEnd(error.resumable, error);
          tell(error.kind);
        },
        ...end,
      },
      parts,
    );
    channel.start();
    return {
      ended,
      close({ keep }) {
        release();
        channel.close();
        onEnd(keep);
      },
    };
  }

  return {
    async hasLocal(item) {
      await store.ready;
      return store.hasLocal(item, bucketOf(item));
    },
    obstacleTo(item) {
      const most = item.kind === 'image' ? MAX_MEDIA_IMAGE_BYTES : MOBILE_DIRECT_RECEIVE_MAX_BYTES;
      if (item.bytes > most) return 'too-large';
      return isValidMediaRef(item.mediaId, storeExtFor(item)) ? null : 'no-place';
    },
    openSend(session, report) {
      const reader = store.localFile(session, bucketOf(session)).then((file) => {
        if (!file) throw new Error('stored item is gone');
        return readAhead(file);
      });
      // Heard of by the first read.
      reader.catch(() => {});
      return run(session, report, {
        role: 'send',
        fileName: store.directNameOf(session.mediaId) ?? undefined,
        mime: session.mime,
        chunkSize: MEDIA_DIRECT_CHUNK_BYTES,
        repeatMetaMs: MEDIA_DIRECT_REPEAT_META_MS,
        readChunk: async (offset, length) => (await reader)(offset, length),
      });
    },
    openReceive(session, report) {
      const { mediaId, bytes } = session;
      const intake = store.intake();
      const partial = new PartialFile(media(), store.directPartialName(mediaId) ?? '', bytes);
      remember(sizes, mediaId, bytes, MAX_SIZES);
      let resumedAt = 0;
      const receive: FileEndOptions = {
        role: 'receive',
        async getResumeOffset() {
          resumedAt = await partial.resume();
          return resumedAt;
        },
        writeChunk: (piece) => partial.write(piece),
        hashReceived: () => partial.digest(),
        async finalize() {
          try {
            await intake.put(session, await partial.contents(), bucketOf(session));
          } catch (error) {
            if (!(error instanceof StoreRefusal)) throw error;
            throw new FileChannelError('hash-mismatch', false, error.message);
          }
        },
        onMeta({ name }) {
          if (name) intake.rememberName(mediaId, name);
        },
      };
      return run(session, report, receive, (keep, error) => {
        partial.close();
        // The sender won't go on from there, so the next try begins anew.
        const isUseless = error?.kind === 'aborted' && resumedAt > 0 && partial.have === resumedAt;
        if (!keep || isUseless) discardPartial(mediaId);
      });
    },
    keptFraction(mediaId) {
      const bytes = sizes.get(mediaId) ?? 0;
      const have = bytes && bytesOnDisk(media(), store.directPartialName(mediaId) ?? '', bytes);
      return have > 0 && have < bytes ? have / bytes : null;
    },
    discardPartial,
    onPartialsCleared: store.onDirectPartialsCleared,
  };
}
