import type { Gateway } from '../gateway/gatewaySyncs';
import type { Subsystem } from '../gateway/subsystem';
import type { Folder } from '../platform/files';
import type { FileTransfers } from '../platform/http';
import { createFileIo } from './file/fileIo';
import { sweptOnce } from './file/scratch';
import { createMediaStore } from './store/mediaStore';

export interface MediaHosts {
  /** Everything of the account's media on this device lies here, and nothing else. */
  readonly media: () => Folder;
  readonly fileTransfers: FileTransfers;
}

export function createMedia({ clock }: Gateway, hosts: MediaHosts) {
  const media = sweptOnce(hosts.media);
  const io = createFileIo({ media, transfers: hosts.fileTransfers, clock });
  const store = createMediaStore({ media, clock });
  const subsystem = {
    synchronisers: {},
    forget: store.forget,
  } satisfies Subsystem;
  return { ...subsystem, io, store };
}
