import type { SelfUpdateHost } from '../account/native/selfUpdate';
import { selfUpdateHost } from '../account/native/selfUpdateHost';
import { MeshConnection } from '../calls/mesh/meshConnection';
import type { MeshOpener } from '../calls/mesh/types';
import { type AppState, appState } from '../platform/appState';
import { cameraFault } from '../platform/capture/camera';
import { type MediaStreams, mediaStreams } from '../platform/capture/mediaStreams';
import { type Clock, systemClock } from '../platform/clock';
import { type Device, device } from '../platform/device';
import { type DeviceEvents, deviceEvents } from '../platform/deviceEvents';
import { type ForegroundService, foregroundService } from '../platform/foregroundService';
import { type Links, links } from '../platform/links';
import { type Pictures, pictures } from '../platform/mediaFiles/pictures';
import { type OverTheAir, ota } from '../platform/native/ota';
import { type HttpTransfers, httpTransfers } from '../platform/network/http';
import { type Network, network } from '../platform/network/network';
import { openSocket, type SocketOpener } from '../platform/network/socket';
import { connectPeer, type PeerConnector } from '../platform/network/webrtc';
import { type Permissions, permissions } from '../platform/permissions';
import { type KeepAwake, keepAwake } from '../platform/screen/keepAwake';
import { type CallAudio, callAudio } from '../platform/sound/callAudio';
import { type Folder, files } from '../platform/storage/files';
import { type Pickers, pickers } from '../platform/storage/pickers';
import { type SecureStore, secureStore } from '../platform/storage/secureStore';

/** What the phone uses of the platform; a test replaces some of it. */
export interface PhoneHosts {
  readonly clock: Clock;
  readonly openSocket: SocketOpener;
  readonly connectPeer: PeerConnector;
  readonly appState: AppState;
  readonly links: Links;
  readonly network: Network;
  readonly ota: OverTheAir;
  readonly secureStore: SecureStore;
  readonly documents: () => Folder;
  readonly media: () => Folder;
  readonly httpTransfers: HttpTransfers;
  readonly pickers: Pickers;
  readonly pictures: Pictures;
  readonly keepAwake: KeepAwake;
  readonly foregroundService: ForegroundService;
  readonly selfUpdate: SelfUpdateHost;
  readonly mediaStreams: MediaStreams;
  readonly cameraFault: typeof cameraFault;
  readonly callAudio: CallAudio;
  readonly permissions: Permissions;
  readonly device: Device;
  readonly deviceEvents: DeviceEvents;
  readonly openMesh: MeshOpener;
}

export const thisDevice: PhoneHosts = {
  clock: systemClock,
  openSocket,
  connectPeer,
  appState,
  links,
  network,
  ota,
  secureStore,
  documents: () => files.documents,
  media: () => files.media,
  httpTransfers,
  pickers,
  pictures,
  keepAwake,
  foregroundService,
  selfUpdate: selfUpdateHost,
  mediaStreams,
  cameraFault,
  callAudio,
  permissions,
  device,
  deviceEvents,
  openMesh: (...room) => new MeshConnection(...room),
};
