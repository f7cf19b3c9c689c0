// For a native app only: a browser can't install packages.
import { systemClock } from '../../platform/clock';
import { secureStore } from '../../platform/storage/secureStore';
import { createStoreCell } from '../../state/storeCell';
import { createSelfInstallStore, type SelfUpdateHost } from './selfUpdate';
import {
  apkIsThere,
  checkForUpdate,
  downloadApk,
  installedVersionCode,
  launchInstall,
  openInstallPermissionSettings,
  verifyApk,
} from './selfUpdateCore';

/** How this device fetches and installs a package of the app. */
export const selfUpdateHost: SelfUpdateHost = {
  clock: systemClock,
  selfInstallStore: createSelfInstallStore(
    createStoreCell(secureStore, 'rozerivu.selfInstall.v1'),
    installedVersionCode,
  ),
  checkForUpdate,
  downloadApk,
  verifyApk,
  apkIsThere,
  launchInstall,
  openInstallPermissionSettings,
};
