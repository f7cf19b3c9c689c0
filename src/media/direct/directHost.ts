import type { IceServer } from '../../gateway/contracts';
import type { KeepAwake } from '../../platform/screen/keepAwake';
import type { Folder } from '../../platform/storage/files';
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
import type { FileReceiverOptions } from './fileReceiver';
import type { FileSenderOptions } from './fileSender';
import { bytesOnDisk, PartialFile } from './partialFile';
import { readAhead } from './readAhead';

const MAX_SIZES = 500;

/** "background": nobody looks at the app, and the system may stop it at any moment. */
export type DirectFailure = FileChannelFailure | 'background';

export interface CloseOptions {
  /** Leaves the part that was received for a later try. */
  readonly keep: boolean;
}

/** The transfer of one item. */
export interface DirectRun {
  /** Resolves with null when the item has arrived. Never settles when `close` comes first. */
  readonly ended: Promise<DirectFailure | null>;
  close(options: CloseOptions): void;
}

type Report = (fraction: number) => void;

/** Sends and receives Direct-only items on this device. */
export interface DirectHost {
  hasLocal(item: DirectSession): Promise<boolean>;
  /** Why this device can't store the item; null when it can. */
  obstacleTo(item: DirectSession): 'too-large' | 'no-place' | null;
  openSend(session: DirectSession, report: Report): DirectRun;
  openReceive(session: DirectSession, report: Report): DirectRun;
  /** The fraction of an interrupted item that is on this device; null for nothing. */
  keptFraction(mediaId: string): number | null;
  discardPartial(mediaId: string): void;
  onPartialsCleared(listener: () => void): Unsubscribe;
}

interface DirectHostParts extends LinkHosts {
  readonly store: LocalMediaStore;
  readonly media: () => Folder;
  readonly holds: TransferHolds;
  readonly keepAwake: KeepAwake;
  /** Whether the app is in front, or kept alive for its transfers. */
  readonly isAwake: () => boolean;
  readonly selfId: () => string | null;
  /** What it takes to join the server's signaling rooms; read for each transfer. */
  readonly rooms: {
    readonly serverUrl: () => string;
    readonly joinToken: string | null;
    readonly getIceServers: () => readonly IceServer[];
    readonly getSessionId: () => string | null;
  };
}

type FileEndOptions =
  Omit<FileSenderOptions, keyof TransferredFile> | Omit<FileReceiverOptions, keyof TransferredFile>;

export function createDirectHost(parts: DirectHostParts): DirectHost {
  const { store, media, holds, keepAwake, isAwake, selfId, rooms } = parts;
  /** Sizes in bytes of the items received last, by media id. */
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

  /** Keeps the device awake during a transfer. Gives the release; calling it again does nothing. */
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

  /** `onEnd` is called at every end, also by `close`; `keep` tells whether a later try can use what was received. */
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
      // `readChunk` reports the error; this only prevents an unhandled rejection.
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
            throw new FileChannelError('hash-mismatch', error.message, { resumable: false });
          }
        },
        onMeta({ name }) {
          if (name) intake.rememberName(mediaId, name);
        },
      };
      return run(session, report, receive, (keep, error) => {
        partial.close();
        // The sender gave up without sending anything from this offset, so the next try starts from zero.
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
