// All that is needed to send media.
import type { Clock } from '../../platform/clock';
import { log } from '../../platform/log';
import type { Pictures } from '../../platform/mediaFiles/pictures';
import { videos } from '../../platform/mediaFiles/videos';
import { shrinkVideo } from '../../platform/mediaFiles/videoTranscoder';
import type { Folder } from '../../platform/storage/files';
import type { Pickers } from '../../platform/storage/pickers';
import type { SecureStore } from '../../platform/storage/secureStore';
import { createStoreCell } from '../../state/storeCell';
import type { DraftStore } from '../../state/stores/drafts';
import type { NoticeBoard } from '../../state/stores/transientNotice';
import { mediaTierApplies, type RetentionPick } from '../../vocabulary/files/retention';
import type { MediaClient } from '../client/mediaClient';
import type { MediaOffers } from '../client/offers';
import type { TransferHolds } from '../service/transferHolds';
import type { LocalMediaStore, MediaSyncApi, RelayFileIo } from '../types';
import { type CarryMedia, createForwardMedia } from './forwardMedia';
import { keepTrays } from './keptTrays';
import { MediaSends } from './mediaSends';
import { createPicking, type Picking } from './picking';
import type { RunningSends } from './runningSends';
import type { SentRetentions } from './sentRetentions';
import { UnsentMedia } from './unsentMedia';
import { createUploads } from './upload';

interface SendingHosts {
  readonly clock: Clock;
  readonly secureStore: SecureStore;
  readonly pickers: Pickers;
  readonly pictures: Pictures;
  readonly media: () => Folder;
  readonly notices: Pick<NoticeBoard, 'showNotice'>;
  readonly drafts: DraftStore;
  readonly running: RunningSends;
  readonly holds: TransferHolds;
  readonly retentions: SentRetentions;
  readonly io: RelayFileIo;
  readonly store: LocalMediaStore;
  readonly sync: MediaSyncApi;
  readonly client: Pick<MediaClient, 'ensure'>;
  readonly selfId: () => string | null;
  /** Which media the server accepts, and the person's settings; both are called at the moment of use. */
  readonly offers: () => MediaOffers;
  readonly defaultRetention: () => RetentionPick;
}

const NOT_KEPT = 'No room left on this device. What waits to be sent is lost if the app closes.';

export interface Sending {
  readonly picking: Picking;
  readonly sends: MediaSends;
  /** Uploads the attachments of a forwarded message. */
  readonly carryMedia: CarryMedia;
  /**
   * Puts messages that were cut off when the app ended back into their composers, and from then on keeps what waits
   * there.
   */
  restore(): Promise<void>;
  /** Resolves when the notes of all messages sent so far are on disk. */
  noted(): Promise<void>;
  /** Stops keeping what waits in the composers, and leaves what is kept for the next window or sign-in. */
  setAside(): void;
  /** Stops as well, and deletes what is kept. */
  forget(): Promise<void>;
}

export function createSending(hosts: SendingHosts): Sending {
  const { clock, drafts, running, holds, retentions, io, store, sync, client, selfId, offers } = hosts;
  const uploads = createUploads({ sync, io, store, holds });
  const picking = createPicking({
    ...hosts,
    videos,
    shrinkVideo,
    takes: offers,
  });
  /** Holds the notes of messages that are still to be sent. */
  const cell = createStoreCell(hosts.secureStore, 'rozerivu.unfinishedSends.v1');
  const unsent = new UnsentMedia(cell, hosts.media, () => hosts.notices.showNotice(NOT_KEPT));
  const sends = new MediaSends({
    clock,
    running,
    retentions,
    unsent,
    uploads,
    picking,
    drafts,
    notices: hosts.notices,
  });
  let stop = () => {};
  return {
    picking,
    sends,
    carryMedia: createForwardMedia({
      uploads,
      store,
      selfId,
      sends: running,
      takes: offers,
      // Keeps the screen on, as the upload does that follows.
      fetch(attachment, senderId) {
        const release = holds.hold('send');
        return client.ensure(attachment, senderId).finally(release);
      },
      isTiered: (ref) => offers().tiers && mediaTierApplies(ref, offers().epochs),
      choice: hosts.defaultRetention,
    }),
    restore() {
      stop();
      stop = keepTrays(drafts, unsent);
      return sends.restore().catch((error) => log.warn('[media] could not look for unsent messages', error));
    },
    noted: () => cell.inTurn(async () => {}),
    setAside() {
      stop();
      unsent.setAside();
    },
    async forget() {
      stop();
      unsent.forget();
      await cell.delete();
    },
  };
}
