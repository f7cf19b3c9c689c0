import type { MediaKeyNotice } from '../e2e/mediaKeys/keyNotices';
import type { Gateway } from '../gateway/gatewaySyncs';
import type { GatewayConnection } from '../gateway/line/connection';
import type { Subsystem } from '../gateway/subsystem';
import type { AppState } from '../platform/appState';
import type { ForegroundService } from '../platform/foregroundService';
import { whenIdle } from '../platform/idle';
import { releasePictures } from '../platform/mediaFiles/pictureCache';
import type { Pictures } from '../platform/mediaFiles/pictures';
import type { HttpTransfers } from '../platform/network/http';
import type { SocketOpener } from '../platform/network/socket';
import type { PeerConnector } from '../platform/network/webrtc';
import type { KeepAwake } from '../platform/screen/keepAwake';
import type { Folder } from '../platform/storage/files';
import type { Pickers } from '../platform/storage/pickers';
import type { SecureStore } from '../platform/storage/secureStore';
import { derived } from '../state/live';
import type { Readable } from '../state/store';
import type { DraftStore } from '../state/stores/drafts';
import type { NoticeBoard } from '../state/stores/transientNotice';
import { subscribeToAll } from '../state/subscribeToAll';
import { JOIN_TOKEN } from '../vocabulary/config';
import { effectiveRetentionPick, type RetentionPick, retentionPicks } from '../vocabulary/files/retention';
import type { AppPrefs } from '../vocabulary/prefs';
import { createAvatarSync } from './avatar/avatarSync';
import { createCommunityIconSync } from './avatar/communityIcons';
import { createMediaClient } from './client/mediaClient';
import { mediaOffers, offersAvatars } from './client/offers';
import { createDirectHost } from './direct/directHost';
import { createDirectSync } from './direct/directSync';
import { createFileIo } from './file/fileIo';
import { sweptOnce } from './file/scratch';
import { BegunUploads } from './relay/begunUploads';
import { createFileTransfers } from './relay/fileTransfers';
import { hasVideo, RunningSends } from './send/runningSends';
import { createSending } from './send/sending';
import { SentRetentions } from './send/sentRetentions';
import { directSends, mediaSends } from './sends';
import { ServiceOwner } from './service/serviceOwner';
import { type Moving, TransferHolds } from './service/transferHolds';
import { TransferService, type TransferWork } from './service/transferService';
import { createMediaStore } from './store/mediaStore';
import { createHeldCopies } from './sync/heldCopies';
import { createMediaSync } from './sync/mediaSync';
import type { DeviceKeyHost } from './types';

interface MediaHosts {
  /** The folder with all media of the account on this device, and nothing else. */
  readonly media: () => Folder;
  readonly httpTransfers: HttpTransfers;
  readonly appState: AppState;
  readonly openSocket: SocketOpener;
  readonly connectPeer: PeerConnector;
  readonly keepAwake: KeepAwake;
  readonly foregroundService: ForegroundService;
  readonly pickers: Pickers;
  readonly pictures: Pictures;
  readonly secureStore: SecureStore;
  readonly prefs: Readable<AppPrefs>;
  readonly drafts: DraftStore;
  readonly notices: Pick<NoticeBoard, 'showNotice'>;
  readonly deviceKeys: DeviceKeyHost;
  readonly onMediaKeyNotice?: (notice: MediaKeyNotice) => void;
  readonly serverUrl: () => string;
  readonly connection: () => Pick<
    GatewayConnection,
    'authed' | 'features' | 'getIceServers' | 'getSessionId'
  >;
}

export function createMedia(gateway: Gateway, hosts: MediaHosts) {
  const { clock, selfId, syncs } = gateway;
  const { appState, connection } = hosts;
  const media = sweptOnce(hosts.media);
  const features = () => connection().features;
  const io = createFileIo({ media, transfers: hosts.httpTransfers, clock });
  const store = createMediaStore({ media, clock });

  const sends = new RunningSends();
  const holds = new TransferHolds();
  const serviceOwner = new ServiceOwner();
  const workOf = derived(
    (moving: Moving, sendingVideo: boolean): TransferWork => ({ ...moving, sendingVideo }),
  );
  const work: Readable<TransferWork> = {
    get: () => workOf(holds.get(), hasVideo(sends.byKey.get())),
    subscribe: subscribeToAll(sends.byKey, holds),
  };
  const transfers = new TransferService({
    ...hosts,
    clock,
    work,
    owner: serviceOwner,
    service: hosts.foregroundService,
  });

  const sync = createMediaSync({
    ...gateway,
    send: gateway.sender(mediaSends),
    ...createHeldCopies({ store, io, appState, whenIdle }),
    deviceKeys: hosts.deviceKeys,
    onMediaKeyNotice: (notice) => hosts.onMediaKeyNotice?.(notice),
    onMediaUnsent: (mediaIds, keepQuarantine) => void store.dropUnsent(mediaIds, keepQuarantine),
  });
  const client = createMediaClient({
    ...gateway,
    sync: sync.api,
    io,
    store,
    features,
    prefs: hosts.prefs.get,
    appState,
  });
  const direct = createDirectSync({
    ...gateway,
    send: gateway.sender(directSends),
    host: createDirectHost({
      ...hosts,
      clock,
      store,
      media,
      holds,
      isAwake: () => appState.current() === 'active' || transfers.keepAlive.get(),
      selfId,
      rooms: {
        serverUrl: hosts.serverUrl,
        joinToken: JOIN_TOKEN || null,
        getIceServers: () => connection().getIceServers(),
        getSessionId: () => connection().getSessionId(),
      },
    }),
  });
  direct.api.setDirectAutoAccept(client.takesDirect);

  const offers = () => mediaOffers(features());
  /** How long the server keeps what the person sends, unless they choose otherwise. */
  const retention: Readable<RetentionPick> = {
    get() {
      const { defaultRetention } = hosts.prefs.get();
      return effectiveRetentionPick(defaultRetention, retentionPicks(offers())) ?? defaultRetention;
    },
    subscribe: hosts.prefs.subscribe,
  };
  const retentions = new SentRetentions(hosts.secureStore);
  const sending = createSending({
    ...hosts,
    clock,
    media,
    io,
    store,
    client,
    offers,
    retentions,
    running: sends,
    holds,
    sync: sync.api,
    selfId,
    defaultRetention: retention.get,
  });

  const begunUploads = new BegunUploads(hosts.secureStore);
  const subsystem = {
    synchronisers: {
      files: createFileTransfers({
        ...gateway,
        ...hosts,
        io,
        store,
        holds,
        begun: begunUploads,
        serverLimit: () => (features().fileRelay ? (features().relayMaxBytes ?? 0) : 0),
        newestTs: (userId) => syncs.dms.api.newest.get(userId)?.ts ?? 0,
      }),
      media: sync,
      direct,
      avatar: createAvatarSync({
        ...gateway,
        ...hosts,
        io,
        sends,
        isOffered: () => offersAvatars(connection()),
      }),
      communityIcons: createCommunityIconSync(gateway),
    },
    isAtWork: () => {
      const { sending, receiving } = holds.get();
      return sends.isBusy() || sending || receiving || client.isAtWork();
    },
    restore: sending.restore,
    setAside() {
      sending.setAside();
      sends.endAll();
      client.endAll();
    },
    async forget() {
      sends.endAll();
      client.endAll();
      releasePictures();
      begunUploads.forget();
      retentions.forget();
      await Promise.all([store.forget(), sending.forget()]);
    },
    dispose() {
      sends.endAll();
      sending.setAside();
      client.dispose();
    },
  } satisfies Subsystem;
  return {
    ...subsystem,
    io,
    store,
    client,
    offers,
    retention,
    retentions,
    sends,
    sending,
    transfers,
    serviceOwner,
    sync: sync.api,
    direct: direct.api,
  };
}

/** What screens need to pick, send, fetch and show media. */
export type Media = Pick<
  ReturnType<typeof createMedia>,
  'client' | 'store' | 'offers' | 'retention' | 'retentions' | 'sends' | 'sending' | 'sync' | 'direct'
>;
