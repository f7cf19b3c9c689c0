import { useEffect, useState, useSyncExternalStore } from 'react';
import { systemClock } from '../../platform/clock';
import { log } from '../../platform/log';
import { secureStore } from '../../platform/secureStore';
import { useOnForeground } from '../../state/hooks/useIsForeground';
import { createStoreCell } from '../../state/storeCell';
import {
  createSelfInstallStore,
  SelfUpdate,
  type SelfUpdateControls,
  type SelfUpdateSettings,
  type SelfUpdateSnapshot,
  waitsForNetwork,
} from './selfUpdate';
import {
  apkIsThere,
  checkForUpdate,
  downloadApk,
  installedVersionCode,
  launchInstall,
  openInstallPermissionSettings,
  verifyApk,
} from './selfUpdateCore';

export const selfInstallStore = createSelfInstallStore(
  createStoreCell(secureStore, 'rozerivu.selfInstall.v1'),
  installedVersionCode,
);

const openInstallSettings = (): Promise<void> =>
  openInstallPermissionSettings().catch((error) =>
    log.warn('[selfUpdate] could not open install-permission settings', error),
  );

export interface SelfUpdateHook
  extends SelfUpdateSnapshot,
    Pick<SelfUpdate, 'check' | 'checkManually' | 'downloadAndInstall' | 'install' | 'dismiss'> {
  openInstallSettings(): Promise<void>;
  readonly waitingForNetwork: boolean;
}

/** Called once, by the root screen. The functions stay the same for the life of the hook. */
export function useSelfUpdate(settings: SelfUpdateSettings): SelfUpdateHook {
  const { serverUrl, autoDownload, wifiOnly, unmetered } = settings;
  const [updater] = useState(
    () =>
      new SelfUpdate({
        clock: systemClock,
        selfInstallStore,
        checkForUpdate,
        downloadApk,
        verifyApk,
        apkIsThere,
        launchInstall,
      }),
  );
  useEffect(
    () => updater.configure({ serverUrl, autoDownload, wifiOnly, unmetered }),
    [updater, serverUrl, autoDownload, wifiOnly, unmetered],
  );
  useOnForeground(updater.onForeground);
  const snapshot = useSyncExternalStore(updater.subscribe, updater.get);
  return {
    ...snapshot,
    waitingForNetwork: waitsForNetwork(settings, snapshot.state),
    check: updater.check,
    checkManually: updater.checkManually,
    downloadAndInstall: updater.downloadAndInstall,
    install: updater.install,
    dismiss: updater.dismiss,
    openInstallSettings,
  };
}

/** What the screens take of it. */
export function selfUpdateControls(update: SelfUpdateHook): SelfUpdateControls {
  const { state, available, waitingForNetwork, firstSelfInstall } = update;
  const download = () => void update.downloadAndInstall();
  const install = () => void update.install();
  return {
    state,
    available,
    waitingForNetwork,
    firstSelfInstall,
    onCheck: update.checkManually,
    onDownload: download,
    onInstall: install,
    onRetry: state.phase === 'error' && state.stage === 'install' ? install : download,
    onDismiss: update.dismiss,
    onOpenInstallSettings: () => void update.openInstallSettings(),
  };
}
