// For a native app only: a browser can't install packages.
// When the app looks for a newer package, fetches it and offers to install it.
import type { Clock } from '../../platform/clock';
import { log } from '../../platform/log';
import { createStore } from '../../state/store';
import { type StoreCell, UNREADABLE } from '../../state/storeCell';
import {
  type CheckFailure,
  settleCheck,
  settleSelfInstall,
  type UpdateCheckResult,
  type UpdateManifest,
  type UpdateStage,
  updateFailureMessage,
} from './selfUpdateCore';

export type SelfUpdateState =
  | { readonly phase: 'idle' | 'available' | 'verifying' | 'ready' | 'launching' }
  /** From 0 to 1. */
  | { readonly phase: 'downloading'; readonly progress: number }
  | { readonly phase: 'error'; readonly stage: UpdateStage; readonly message: string };

export interface SelfUpdateSettings {
  /** Null until the stored session has been read. */
  readonly serverUrl: string | null;
  readonly autoDownload: boolean;
  readonly wifiOnly: boolean;
  /** Whether data costs nothing on this network; null if unknown. */
  readonly unmetered: boolean | null;
}

interface SelfUpdateSnapshot {
  readonly state: SelfUpdateState;
  /** The newest package found; it stays when the person dismisses it. */
  readonly available: UpdateManifest | null;
  /** The app has never updated itself, so the person may still have to allow installs from it. */
  readonly firstSelfInstall: boolean;
  /** The download starts by itself as soon as the network costs nothing. */
  readonly waitingForNetwork: boolean;
}

/** The state of the update as screens show it, and the functions that they call. */
export interface SelfUpdateControls extends SelfUpdateSnapshot {
  /** A check that the person asks for: it also finds a version they dismissed. */
  onCheck(): Promise<UpdateCheckResult>;
  onDownload(): void;
  onInstall(): void;
  onRetry(): void;
  onDismiss(): void;
  onOpenInstallSettings(): void;
}

interface SelfInstallStore {
  installedOnce(): Promise<boolean>;
  noteInstallerOpened(): Promise<void>;
}

/** Remembers across the update itself that the app opened the installer. */
export const createSelfInstallStore = (
  cell: StoreCell,
  installedVersionCode: () => number | null,
): SelfInstallStore => ({
  installedOnce: () =>
    cell.inTurn(async ({ read, write }) => {
      const stored = await read();
      if (stored === UNREADABLE) return false;
      const settled = settleSelfInstall(stored, installedVersionCode());
      if (settled.write) await write(settled.write);
      return settled.installedOnce;
    }),
  noteInstallerOpened: () =>
    cell.inTurn(async ({ read, write }) => {
      const installed = installedVersionCode();
      const stored = await read();
      if (installed === null || stored === 'done' || stored === UNREADABLE) return;
      await write(`pending:${installed}`);
    }),
});

export interface SelfUpdateHost {
  readonly clock: Pick<Clock, 'now'>;
  readonly selfInstallStore: SelfInstallStore;
  checkForUpdate(serverUrl: string): Promise<UpdateCheckResult>;
  downloadApk(manifest: UpdateManifest, onProgress: (fraction: number) => void): Promise<string>;
  verifyApk(file: string, manifest: UpdateManifest): Promise<void>;
  apkIsThere(file: string): Promise<boolean>;
  launchInstall(file: string): Promise<void>;
  openInstallPermissionSettings(): Promise<void>;
}

export const FOREGROUND_CHECK_MS = 1_800_000;

const NO_SERVER: CheckFailure = { kind: 'failed', cause: 'network', reason: 'no server is known yet' };

/** Why an update that was found isn't shown. */
const KEPT_QUIET: Readonly<Partial<Record<UpdateCheckResult['kind'], string>>> = {
  busy: 'check landed during a download/install — leaving it alone',
  dismissed: 'that version was dismissed — not re-shown automatically',
};

const percentOf = (fraction: number) => Math.round(fraction * 100);

const mayDownloadAlone = ({ autoDownload, wifiOnly, unmetered }: SelfUpdateSettings) =>
  autoDownload && (!wifiOnly || unmetered === true);

export class SelfUpdate {
  private readonly store = createStore<SelfUpdateSnapshot>({
    state: { phase: 'idle' },
    available: null,
    firstSelfInstall: true,
    waitingForNetwork: false,
  });
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;

  private settings: SelfUpdateSettings = {
    serverUrl: null,
    autoDownload: false,
    wifiOnly: true,
    unmetered: null,
  };
  private started = false;
  private lastCheckAt = 0;
  /** A download or an installation runs. */
  private busy = false;
  private dismissedVersionCode: number | null = null;
  private ready: { readonly file: string; readonly versionCode: number } | null = null;

  constructor(private readonly host: SelfUpdateHost) {}

  /** The first check runs as soon as it is known which server to ask. */
  configure = (settings: SelfUpdateSettings): void => {
    this.settings = settings;
    if (this.waitsForNetwork(this.get()) !== this.get().waitingForNetwork) this.set({});
    if (!this.started && settings.serverUrl !== null) {
      this.started = true;
      void this.check();
      void this.learnFirstInstall();
    }
    this.downloadAlone();
  };

  onForeground = (): void => {
    if (this.host.clock.now() - this.lastCheckAt >= FOREGROUND_CHECK_MS) void this.check();
  };

  check = (): Promise<UpdateCheckResult> => this.runCheck(false);
  checkManually = (): Promise<UpdateCheckResult> => this.runCheck(true);

  downloadAndInstall = (): Promise<void> =>
    this.work(async () => {
      const file = await this.download();
      if (file) await this.openInstaller(file);
    });

  install = (): Promise<void> =>
    this.work(async () => {
      if (!this.ready) return;
      const { file } = this.ready;
      if (await this.host.apkIsThere(file)) return this.openInstaller(file);
      // The system has deleted the package, so it has to be downloaded again.
      this.ready = null;
      this.show({ phase: 'available' });
    });

  /** The dismissed version, and older ones, show again only after a check by the person. */
  dismiss = (): void => {
    this.dismissedVersionCode = this.get().available?.versionCode ?? this.dismissedVersionCode;
    this.show({ phase: 'idle' });
  };

  /** The functions of `SelfUpdateControls`. */
  readonly actions = {
    onCheck: this.checkManually,
    onDownload: () => void this.downloadAndInstall(),
    onInstall: () => void this.install(),
    onRetry: () => {
      const { state } = this.get();
      void (state.phase === 'error' && state.stage === 'install'
        ? this.install()
        : this.downloadAndInstall());
    },
    onDismiss: this.dismiss,
    onOpenInstallSettings: () =>
      void this.host
        .openInstallPermissionSettings()
        .catch((error) => log.warn('[selfUpdate] could not open install-permission settings', error)),
  };

  private set(patch: Partial<SelfUpdateSnapshot>): void {
    const next = { ...this.get(), ...patch };
    this.store.set({ ...next, waitingForNetwork: this.waitsForNetwork(next) });
  }

  private waitsForNetwork({ state }: SelfUpdateSnapshot): boolean {
    return state.phase === 'available' && this.settings.autoDownload && !mayDownloadAlone(this.settings);
  }

  private show(state: SelfUpdateState): void {
    this.set({ state });
  }

  private async learnFirstInstall(): Promise<void> {
    const firstSelfInstall = !(await this.host.selfInstallStore.installedOnce());
    this.set({ firstSelfInstall });
  }

  private async runCheck(manual: boolean): Promise<UpdateCheckResult> {
    const { serverUrl } = this.settings;
    if (serverUrl === null) return NO_SERVER;
    if (this.busy) {
      log.info('[selfUpdate] check skipped — a download/install is in flight');
      return { kind: 'busy' };
    }
    this.lastCheckAt = this.host.clock.now();
    const outcome = await this.host.checkForUpdate(serverUrl);
    const settled = settleCheck({
      outcome,
      busy: this.busy,
      manual,
      dismissedVersionCode: this.dismissedVersionCode,
      readyVersionCode: this.ready?.versionCode ?? null,
    });
    const quiet = KEPT_QUIET[settled.result.kind];
    if (quiet) log.info(`[selfUpdate] ${quiet}`);
    // The person may have moved to another server meanwhile.
    if (settled.show && serverUrl === this.settings.serverUrl) {
      if (settled.clearDismissal) this.dismissedVersionCode = null;
      this.set({ available: settled.manifest, state: { phase: settled.phase } });
      this.downloadAlone();
    }
    return settled.result;
  }

  private downloadAlone(): void {
    if (this.get().state.phase !== 'available' || !mayDownloadAlone(this.settings)) return;
    void this.work(async () => {
      if (await this.download()) this.show({ phase: 'ready' });
    });
  }

  /** One piece of work at a time; a failure becomes the state that the person sees. */
  private async work(steps: () => Promise<void>): Promise<void> {
    if (this.busy) return;
    this.busy = true;
    try {
      await steps();
    } catch (error) {
      log.warn('[selfUpdate] download/install failed', error);
      const stage = this.get().state.phase === 'launching' ? 'install' : 'download';
      this.show({ phase: 'error', stage, message: updateFailureMessage(stage) });
    }
    this.busy = false;
    this.downloadAlone();
  }

  /** Returns the file name of the verified package. */
  private async download(): Promise<string | null> {
    const { available } = this.get();
    if (!available) return null;
    // The new file replaces the earlier one.
    this.ready = null;
    this.show({ phase: 'downloading', progress: 0 });
    let percent = 0;
    const file = await this.host.downloadApk(available, (progress) => {
      // Reports come many times a second; the screen only shows whole steps.
      if (percentOf(progress) === percent) return;
      percent = percentOf(progress);
      this.show({ phase: 'downloading', progress });
    });
    this.show({ phase: 'verifying' });
    await this.host.verifyApk(file, available);
    this.ready = { file, versionCode: available.versionCode };
    return file;
  }

  private async openInstaller(file: string): Promise<void> {
    this.show({ phase: 'launching' });
    await this.host.selfInstallStore.noteInstallerOpened();
    await this.host.launchInstall(file);
    // If the person leaves the system's installer, the package is still there.
    this.show({ phase: 'ready' });
  }
}
