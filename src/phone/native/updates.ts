// The app's own updates: packages, and scripts that take effect when nothing would be lost.

import { OtaUpdater } from '../../account/native/otaUpdate';
import { SelfUpdate } from '../../account/native/selfUpdate';
import type { Session } from '../../account/session/session';
import type { Readable } from '../../state/store';
import type { DraftStore } from '../../state/stores/drafts';
import { subscribeToAll } from '../../state/subscribeToAll';
import type { AppPrefs } from '../../vocabulary/prefs';
import type { PhoneHosts } from '../hosts';
import { decideRestart, mayRestart, type RestartInputs } from '../restartSafety';

interface UpdateParts extends Pick<PhoneHosts, 'clock' | 'appState' | 'network' | 'ota' | 'selfUpdate'> {
  readonly session: Pick<Session, 'get' | 'subscribe'>;
  readonly prefs: Readable<AppPrefs>;
  readonly drafts: Pick<DraftStore, 'anyDraftWithContent'>;
  /** What a restart would take from the person. */
  restartInputs(): RestartInputs;
  /** Sources whose changes may change `restartInputs`. */
  readonly restartSources: readonly Pick<Readable<unknown>, 'subscribe'>[];
  /** Whether a subsystem is doing something that a restart would cut off. */
  isAtWork(): boolean;
}

export function createUpdates(parts: UpdateParts) {
  const { clock, appState, network, ota, session, prefs, drafts, restartInputs, restartSources, isAtWork } =
    parts;
  const selfUpdate = new SelfUpdate(parts.selfUpdate);
  const otaUpdater = new OtaUpdater({ ota, appState, clock });

  const configurePackages = () => {
    const { autoDownloadApk, autoDownloadApkWifiOnly } = prefs.get();
    selfUpdate.configure({
      serverUrl: session.get().serverUrl,
      autoDownload: autoDownloadApk,
      wifiOnly: autoDownloadApkWifiOnly,
      unmetered: network.current()?.unmetered ?? null,
    });
  };

  const configureScripts = () =>
    otaUpdater.configure({
      safeToApply: mayRestart(restartInputs()),
      applyWhileOpen: prefs.get().otaApplyWhileOpen,
      decide: () =>
        decideRestart({
          foreground: appState.current() === 'active',
          now: clock.now(),
          isAtWork,
          anyDraftWithContent: drafts.anyDraftWithContent,
        }),
    });

  return {
    selfUpdate,
    services: [
      () => {
        configurePackages();
        return subscribeToAll(session, prefs, { subscribe: network.onChange })(configurePackages);
      },
      () =>
        appState.onChange((phase) => {
          if (phase === 'active') selfUpdate.onForeground();
        }),
      () => {
        configureScripts();
        return subscribeToAll(prefs, ...restartSources)(configureScripts);
      },
      () => otaUpdater.start(),
    ],
  };
}
