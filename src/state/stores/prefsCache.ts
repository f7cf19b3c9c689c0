import {
  DEFAULT_AUTO_DOWNLOAD_FROM_FRIENDS,
  DEFAULT_MEDIA_RETENTION,
  knownMediaRetentionPick,
  type RetentionPick,
} from '../../vocabulary/files/media';
import { jsonObject } from '../../vocabulary/jsonObject';
import { createStore } from '../store';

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

/** The preferences in force, for code without a screen; the preferences' owner keeps them up to date. */
export const prefsStore = createStore<AppPrefs>({ ...DEFAULT_PREFS });
export const cachedPrefs = prefsStore.get;
export const setCachedPrefs = prefsStore.set;
