// For a native app only: in a browser the scripts are updated by the page's service worker.
// Small updates that replace the app's scripts. They are fetched quietly, and take effect in the open app only
// when nothing would be lost.
import type { AppState } from '../../platform/appState';
import type { Cancel, Clock } from '../../platform/clock';
import { log } from '../../platform/log';
import type { OverTheAir } from '../../platform/native/ota';

const CHECK_EVERY_MS = 60_000;
const RETRY_MS = 5000;
/** No reload for this long after the person comes back to the app: they may be about to do something. */
const SETTLE_MS = 2000;

export interface OtaUpdateOptions {
  /** A reload would lose nothing on the screen. */
  readonly safeToApply: boolean;
  readonly applyWhileOpen: boolean;
  /** Whether work in progress allows a reload now. */
  decide(): 'reload' | 'wait' | 'wait-foreground';
}

interface OtaHost {
  readonly ota: OverTheAir;
  readonly appState: AppState;
  readonly clock: Pick<Clock, 'now' | 'setTimer'>;
}

export class OtaUpdater {
  private options: OtaUpdateOptions = {
    safeToApply: false,
    applyWhileOpen: false,
    decide: () => 'wait-foreground',
  };
  private cancelAttempt: Cancel = () => {};
  private checking = false;
  private reloading = false;
  private foregroundAt = 0;
  private checkedAt = 0;

  constructor(private readonly host: OtaHost) {}

  configure(options: OtaUpdateOptions): void {
    this.options = options;
    this.arm();
  }

  /** Returns the function that stops the updater. */
  start(): Cancel {
    const { ota, appState } = this.host;
    // Unsigned updates could be anybody's code.
    if (!ota.enabled || !ota.signed) return () => {};
    log.warn(
      `[ota] running ${ota.embedded ? 'embedded' : 'downloaded'} bundle — updateId=${ota.updateId ?? 'none'} runtime=${ota.runtimeVersion || 'unknown'}`,
    );
    const leavePending = ota.onPendingChange(() => this.arm());
    const leaveAppState = appState.onChange((phase) => {
      if (phase === 'active') this.onForeground();
    });
    this.checkWhenDue();
    return () => {
      leavePending();
      leaveAppState();
      this.cancelAttempt();
    };
  }

  private onForeground(): void {
    this.foregroundAt = this.host.clock.now();
    this.arm();
    this.checkWhenDue();
  }

  private checkWhenDue(): void {
    const now = this.host.clock.now();
    if (now - this.checkedAt < CHECK_EVERY_MS) return;
    this.checkedAt = now;
    void this.check();
  }

  private async check(): Promise<void> {
    if (this.checking) return;
    this.checking = true;
    const { ota } = this.host;
    try {
      if (await ota.check()) await ota.fetch();
    } catch (error) {
      log.warn('[ota] check/fetch failed', error);
    }
    this.checking = false;
  }

  private arm(): void {
    this.cancelAttempt();
    const { ota, clock } = this.host;
    const { safeToApply, applyWhileOpen } = this.options;
    if (!ota.enabled || !ota.signed || !safeToApply || !applyWhileOpen || !ota.pending()) return;
    this.attemptIn(Math.max(0, this.foregroundAt + SETTLE_MS - clock.now()));
  }

  private attemptIn(ms: number): void {
    this.cancelAttempt = this.host.clock.setTimer(ms, () => void this.attempt());
  }

  private async attempt(): Promise<void> {
    if (this.reloading) return;
    const decision = this.options.decide();
    if (decision === 'wait') this.attemptIn(RETRY_MS);
    // `wait-foreground` needs no timer: coming back to the app tries again.
    if (decision !== 'reload') return;
    this.reloading = true;
    try {
      await this.host.ota.reload();
    } catch (error) {
      log.warn('[ota] reload failed', error);
      this.reloading = false;
    }
  }
}
