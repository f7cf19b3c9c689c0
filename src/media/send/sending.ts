// All that sending media takes. It is no part of the first download: most people read first.
import type { Clock } from '../../platform/clock';
import type { Folder } from '../../platform/files';
import type { KeepAwake } from '../../platform/keepAwake';
import type { Pickers } from '../../platform/pickers';
import type { Pictures } from '../../platform/pictures';
import { shrinkVideo } from '../../platform/videoShrinker';
import { videos } from '../../platform/videos';
import type { StoreCell } from '../../state/storeCell';
import { handBack } from '../../state/stores/drafts';
import type { NoticeBoard } from '../../state/stores/transientNotice';
import { mediaTierApplies, type RetentionPick } from '../../vocabulary/files/media';
import type { MediaClient } from '../client/mediaClient';
import type { MediaOffers } from '../client/offers';
import type { LocalMediaStore, MediaSyncApi, RelayFileIo } from '../types';
import { type CarryMedia, createForwardMedia } from './forwardMedia';
import { MediaSends } from './mediaSends';
import { createPicking, type Picking } from './picking';
import type { RunningSends } from './runningSends';
import { UnfinishedSends } from './unfinishedSends';
import { createUploads } from './upload';

export interface SendingHosts {
  readonly clock: Clock;
  /** Holds the texts of messages on their way. */
  readonly unfinished: StoreCell;
  readonly pickers: Pickers;
  readonly pictures: Pictures;
  readonly keepAwake: KeepAwake;
  readonly media: () => Folder;
  readonly notices: Pick<NoticeBoard, 'showNotice'>;
  readonly running: RunningSends;
  readonly io: RelayFileIo;
  readonly store: LocalMediaStore;
  readonly sync: MediaSyncApi;
  readonly client: Pick<MediaClient, 'ensure'>;
  readonly selfId: () => string | null;
  /** What the server takes, and what the person has set; both asked at the moment of use. */
  readonly offers: () => MediaOffers;
  readonly defaultRetention: () => RetentionPick;
}

export interface Sending {
  readonly picking: Picking;
  readonly sends: MediaSends;
  /** For the attachments of a message that is forwarded. */
  readonly carryMedia: CarryMedia;
  /** The account has gone. */
  forget(): void;
}

export function createSending(hosts: SendingHosts): Sending {
  const { clock, running, io, store, sync, client, selfId, offers, defaultRetention } = hosts;
  const uploads = createUploads({ sync, io, store });
  const picking = createPicking({
    ...hosts,
    ...{ videos, shrinkVideo, sends: running, takes: offers },
  });
  const unfinished = new UnfinishedSends(hosts.unfinished, hosts.media);
  return {
    picking,
    sends: new MediaSends({
      ...{ clock, running, unfinished, uploads, picking },
      drafts: { handBack },
      notices: hosts.notices,
    }),
    carryMedia: createForwardMedia({
      ...{ uploads, store, selfId, sends: running, takes: offers },
      fetch: client.ensure,
      isTiered: (ref) => offers().tiers && mediaTierApplies(ref, offers().epochs),
      choice: defaultRetention,
    }),
    forget: () => unfinished.forget(),
  };
}
