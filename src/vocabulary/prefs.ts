import { DEFAULT_AUTO_DOWNLOAD_FROM_FRIENDS } from './files/media';
import { DEFAULT_MEDIA_RETENTION, knownMediaRetentionPick, type RetentionPick } from './files/retention';
import { jsonObject } from './jsonObject';

/** What the person has set on this phone. */
export type AppPrefs = {
  readonly messageNotifications: boolean;
  /** Calls start on the loudspeaker. */
  readonly speakerByDefault: boolean;
  readonly autoLeaveWhenAlone: boolean;
  readonly autoDownloadFromFriends: boolean;
  /** Small updates take effect while the app is open. */
  readonly otaApplyWhileOpen: boolean;
  readonly autoDownloadApk: boolean;
  readonly autoDownloadApkWifiOnly: boolean;
  readonly defaultRetention: RetentionPick;
};

export const DEFAULT_PREFS: AppPrefs = {
  messageNotifications: true,
  speakerByDefault: false,
  autoLeaveWhenAlone: true,
  autoDownloadFromFriends: DEFAULT_AUTO_DOWNLOAD_FROM_FRIENDS,
  otaApplyWhileOpen: true,
  autoDownloadApk: true,
  autoDownloadApkWifiOnly: true,
  defaultRetention: DEFAULT_MEDIA_RETENTION,
};

/** A complete record from whatever was stored: each unusable field takes its default. */
export function parsePrefs(stored: string | null): AppPrefs {
  const record = jsonObject(stored) ?? {};
  const flag = (name: Exclude<keyof AppPrefs, 'defaultRetention'>) => {
    const value = record[name];
    return typeof value === 'boolean' ? value : DEFAULT_PREFS[name];
  };
  return {
    messageNotifications: flag('messageNotifications'),
    speakerByDefault: flag('speakerByDefault'),
    autoLeaveWhenAlone: flag('autoLeaveWhenAlone'),
    autoDownloadFromFriends: flag('autoDownloadFromFriends'),
    otaApplyWhileOpen: flag('otaApplyWhileOpen'),
    autoDownloadApk: flag('autoDownloadApk'),
    autoDownloadApkWifiOnly: flag('autoDownloadApkWifiOnly'),
    defaultRetention: knownMediaRetentionPick(record.defaultRetention) ?? DEFAULT_PREFS.defaultRetention,
  };
}
