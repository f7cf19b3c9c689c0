// This device's key pair for media. The cryptography is loaded when first needed, after signing in.

import { whenIdle } from '../../platform/idle';
import type { SecureStore } from '../../platform/storage/secureStore';
import { createStoreCell } from '../../state/storeCell';
import type { ClearableDeviceKeyHost } from './deviceKeyHost';

export function createLazyDeviceKeyHost(secureStore: SecureStore): ClearableDeviceKeyHost {
  const cell = createStoreCell(secureStore, 'rozerivu.deviceKey');
  let host: Promise<ClearableDeviceKeyHost> | null = null;

  const ready = (): Promise<ClearableDeviceKeyHost> => {
    host ??= import('./deviceKeyHost')
      .then(({ createDeviceKeyHost }) => createDeviceKeyHost(cell))
      .catch((error) => {
        // The next call tries to load the code again.
        host = null;
        throw error;
      });
    return host;
  };

  return {
    // Called as the connection opens, so it waits until the first screen is drawn.
    ensure: (sessionId) =>
      whenIdle()
        .then(ready)
        .then(
          (keys) => keys.ensure(sessionId),
          () => null,
        ),
    unwrap: async (...wrapped) => (await ready()).unwrap(...wrapped),
    rewrap: async (...wrapped) => (await ready()).rewrap(...wrapped),
    unwrapEpoch: async (...wrapped) => (await ready()).unwrapEpoch(...wrapped),
    async clear() {
      const keys = await host?.catch(() => null);
      // While the code isn't loaded, no key is in memory.
      await (keys ? keys.clear() : cell.delete());
    },
  };
}
