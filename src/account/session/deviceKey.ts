// This device's key pair for media. Its cryptography is fetched when it is first needed, after signing in.

import type { DeviceKeyHost } from '../../media/types';
import { secureStore } from '../../platform/secureStore';
import { createStoreCell } from '../../state/storeCell';
import type { ClearableDeviceKeyHost } from './deviceKeyHost';

const cell = createStoreCell(secureStore, 'rozerivu.deviceKey');
let host: Promise<ClearableDeviceKeyHost> | null = null;

function ready(): Promise<ClearableDeviceKeyHost> {
  host ??= import('./deviceKeyHost')
    .then(({ createDeviceKeyHost }) => createDeviceKeyHost(cell))
    .catch((error) => {
      // Whoever needs it next tries again.
      host = null;
      throw error;
    });
  return host;
}

export const mobileDeviceKeyHost: DeviceKeyHost = {
  ensure: (sessionId) =>
    ready().then(
      (keys) => keys.ensure(sessionId),
      () => null,
    ),
  unwrap: async (...wrapped) => (await ready()).unwrap(...wrapped),
  rewrap: async (...wrapped) => (await ready()).rewrap(...wrapped),
  unwrapEpoch: async (...wrapped) => (await ready()).unwrapEpoch(...wrapped),
};

export async function clearDeviceKey(): Promise<void> {
  const keys = await host?.catch(() => null);
  // Until the code is there, nothing is held in memory.
  await (keys ? keys.clear() : cell.delete());
}
