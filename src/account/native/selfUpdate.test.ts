import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { log } from '../../platform/log';
import { createStoreCell } from '../../state/storeCell';
import {
  createSelfInstallStore,
  FOREGROUND_CHECK_MS,
  SelfUpdate,
  type SelfUpdateHost,
  type SelfUpdateSettings,
} from './selfUpdate';
import type { UpdateCheckResult, UpdateManifest } from './selfUpdateCore';

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(log, level).mockImplementation(() => {});
});

const MARKER = 'rozerivu.selfInstall.v1';
const found = (versionCode = 42): UpdateCheckResult => ({
  kind: 'available',
  manifest: {
    versionName: '1',
    versionCode,
    apkUrl: '',
    sha256: '',
    md5: '',
    size: 1,
  } satisfies UpdateManifest,
});
const mobileData: SelfUpdateSettings = {
  serverUrl: 'wss://home.example',
  autoDownload: true,
  wifiOnly: true,
  unmetered: false,
};
const byHand: SelfUpdateSettings = { ...mobileData, autoDownload: false };

function setUp(marker?: string) {
  const clock = createFakeClock();
  const secure = createFakeSecureStore(marker ? { [MARKER]: marker } : {});
  const phone = { installed: 41, hasFile: false };
  const host = {
    clock,
    selfInstallStore: createSelfInstallStore(createStoreCell(secure, MARKER), () => phone.installed),
    checkForUpdate: vi.fn(async () => found()),
    downloadApk: vi.fn(async (_: UpdateManifest, onProgress: (fraction: number) => void) => {
      for (const fraction of [0.1, 0.101, 0.5]) onProgress(fraction);
      phone.hasFile = true;
      return 'r.apk';
    }),
    verifyApk: vi.fn(async () => {}),
    apkIsThere: async () => phone.hasFile,
    launchInstall: vi.fn(async () => {}),
    openInstallPermissionSettings: async () => {},
  } satisfies SelfUpdateHost;
  const update = new SelfUpdate(host);
  const phases: string[] = [];
  update.subscribe(() => {
    const { state } = update.get();
    const now = state.phase === 'downloading' ? `${state.progress}` : state.phase;
    if (phases.at(-1) !== now) phases.push(now);
  });
  return { clock, secure, phone, host, update, phases };
}

test('an update waits for a network that costs nothing, and then for the person', async () => {
  const { clock, host, update, phases } = setUp();
  update.configure({ ...mobileData, serverUrl: null });
  expect(host.checkForUpdate).not.toHaveBeenCalled();
  update.configure(mobileData);
  await clock.advance(0);
  expect(update.get().waitingForNetwork).toBe(true);
  update.configure({ ...mobileData, unmetered: true });
  await clock.advance(0);
  expect(phases).toEqual(['available', '0', '0.1', '0.5', 'verifying', 'ready']);
  expect(host.launchInstall).not.toHaveBeenCalled();
  expect(host.checkForUpdate).toHaveBeenCalledOnce();
  await update.install();
  await update.install();
  expect(host.launchInstall).toHaveBeenCalledTimes(2);
  expect(host.downloadApk).toHaveBeenCalledOnce();
});

test('a download by the person opens the installer, and each failure can be tried again', async () => {
  const { update, host, phases } = setUp();
  update.configure(byHand);
  await update.checkManually();
  host.verifyApk.mockRejectedValueOnce(new Error('damaged'));
  await update.downloadAndInstall();
  expect(update.get().state).toMatchObject({ phase: 'error', stage: 'download' });
  host.launchInstall.mockRejectedValueOnce(new Error('refused'));
  await update.downloadAndInstall();
  expect(update.get().state).toMatchObject({ phase: 'error', stage: 'install' });
  await update.install();
  expect(phases.slice(-2)).toEqual(['launching', 'ready']);
  expect(host.downloadApk).toHaveBeenCalledTimes(2);
});

test('a package that the system deleted is offered for download again', async () => {
  const { update, phone } = setUp();
  update.configure(byHand);
  await update.checkManually();
  await update.downloadAndInstall();
  phone.hasFile = false;
  await update.install();
  expect(update.get().state).toEqual({ phase: 'available' });
  await update.downloadAndInstall();
  expect(update.get().state).toEqual({ phase: 'ready' });
});

test('a dismissed version shows again only when the person asks', async () => {
  const { update, host } = setUp();
  update.configure(byHand);
  await update.checkManually();
  await update.downloadAndInstall();
  update.dismiss();
  expect(await update.check()).toEqual({ kind: 'dismissed' });
  expect(update.get().state.phase).toBe('idle');
  await update.checkManually();
  expect(update.get().state.phase).toBe('ready');
  update.dismiss();
  host.checkForUpdate.mockResolvedValueOnce(found(43));
  await update.check();
  expect(update.get().state.phase).toBe('available');
});

test('a check that ends during a download, or after the person changed the server, shows nothing', async () => {
  const { clock, update, host } = setUp();
  update.configure(byHand);
  await clock.advance(0);
  const late = update.check();
  let finish = (_: string) => {};
  host.downloadApk.mockReturnValueOnce(
    new Promise((resolve) => {
      finish = resolve;
    }),
  );
  const working = update.downloadAndInstall();
  expect([await late, await update.check()]).toEqual([{ kind: 'busy' }, { kind: 'busy' }]);
  expect(update.get().state.phase).toBe('downloading');
  finish('r.apk');
  await working;
  update.dismiss();
  const ofOldServer = update.checkManually();
  update.configure({ ...byHand, serverUrl: 'wss://other.example' });
  await ofOldServer;
  expect(update.get().state.phase).toBe('idle');
});

test('coming back to the app checks again after half an hour', async () => {
  const { clock, update, host } = setUp();
  update.configure(byHand);
  await clock.advance(FOREGROUND_CHECK_MS - 1);
  update.onForeground();
  expect(host.checkForUpdate).toHaveBeenCalledTimes(1);
  await clock.advance(1);
  update.onForeground();
  expect(host.checkForUpdate).toHaveBeenCalledTimes(2);
});

test('the first update by the app itself is remembered by the version it led to', async () => {
  const { clock, secure, phone, host, update } = setUp();
  update.configure(byHand);
  await clock.advance(0);
  await update.downloadAndInstall();
  expect([update.get().firstSelfInstall, await secure.get(MARKER)]).toEqual([true, 'pending:41']);
  phone.installed = 42;
  const next = new SelfUpdate(host);
  next.configure(byHand);
  await clock.advance(0);
  expect([next.get().firstSelfInstall, await secure.get(MARKER)]).toEqual([false, 'done']);
  secure.broken = true;
  expect(await host.selfInstallStore.installedOnce()).toBe(false);
});
