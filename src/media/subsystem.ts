import type { Gateway } from '../gateway/gatewaySyncs';
import type { Subsystem } from '../gateway/subsystem';
import type { Folder } from '../platform/files';
import type { FileTransfers } from '../platform/http';

export interface MediaHosts {
  /** Everything of the account's media on this device lies here, and nothing else. */
  readonly media: () => Folder;
  readonly fileTransfers: FileTransfers;
}

export function createMedia(_gateway: Gateway, { media }: MediaHosts) {
  return {
    synchronisers: {},
    forget: () => media().deleteAll(''),
  } satisfies Subsystem;
}
