import type { MediaKeyNotice } from '../e2e/mediaKeys/keyNotices';
import type { Gateway } from '../gateway/gatewaySyncs';
import type { Subsystem } from '../gateway/subsystem';
import type { AppState } from '../platform/appState';
import type { Folder } from '../platform/files';
import type { FileTransfers } from '../platform/http';
import { whenIdle } from '../platform/idle';
import { createFileIo } from './file/fileIo';
import { sweptOnce } from './file/scratch';
import { createMediaStore } from './store/mediaStore';
import { createHeldCopies } from './sync/heldCopies';
import { createMediaSync } from './sync/mediaSync';
import type { DeviceKeyHost } from './types';

export interface MediaHosts {
  /** Everything of the account's media on this device lies here, and nothing else. */
  readonly media: () => Folder;
  readonly fileTransfers: FileTransfers;
  readonly appState: AppState;
  readonly deviceKeys: DeviceKeyHost;
  readonly onMediaKeyNotice?: (notice: MediaKeyNotice) => void;
}

export function createMedia(gateway: Gateway, hosts: MediaHosts) {
  const { clock } = gateway;
  const media = sweptOnce(hosts.media);
  const io = createFileIo({ media, transfers: hosts.fileTransfers, clock });
  const store = createMediaStore({ media, clock });
  const subsystem = {
    synchronisers: {
      media: createMediaSync({
        ...gateway,
        ...createHeldCopies({ store, io, appState: hosts.appState, whenIdle }),
        deviceKeys: hosts.deviceKeys,
        onMediaKeyNotice: (notice) => hosts.onMediaKeyNotice?.(notice),
        onMediaUnsent: (mediaIds, keepQuarantine) => void store.dropUnsent(mediaIds, keepQuarantine),
      }),
    },
    forget: store.forget,
  } satisfies Subsystem;
  return { ...subsystem, io, store };
}
