// What the pages of the You tab share, for as long as the tab is open.
import type { Phone } from '../../phone/phone';
import { appState } from '../../platform/appState';
import { createStore, type Readable } from '../../state/store';
import { subscribeToAll } from '../../state/subscribeToAll';
import { notificationsBlocked } from '../device/permissions';
import { createUpdateCheck, type UpdateCheck } from './about/updateCheck';
import { createLocalImages, type LocalImages } from './images/localImages';
import { createServerUsage, type ServerUsage } from './images/serverUsage';
import type { SettingsPage } from './settingsPage';

export interface Settings {
  readonly phone: Phone;
  /** The open pages, the topmost last. */
  readonly openPages: Readable<readonly SettingsPage[]>;
  openPage(page: SettingsPage): void;
  /** Closes the page and all pages above it. */
  closePage(page: SettingsPage): void;
  readonly notificationsBlocked: Readable<boolean>;
  /** Checks anew whether the system blocks notifications. */
  lookAtNotifications(): void;
  /** Wraps a change so that the person is told if it has to wait for the connection. */
  tellingOfWait<T>(change: (value: T) => void): (value: T) => void;
  readonly updateCheck: UpdateCheck;
  readonly serverUsage: ServerUsage;
  readonly localImages: LocalImages;
  /** Reports changes in everything that pages read for `summary` and `isOffered`. */
  subscribe(listener: () => void): () => void;
}

interface SettingsEngine extends Settings {
  /** Follows the account; returns the function that stops it. */
  start(): () => void;
}

export function createSettings(phone: Phone): SettingsEngine {
  const { session, gateway, selfUpdate, notices, media } = phone;
  const openPages = createStore<readonly SettingsPage[]>([]);
  const blocked = createStore(false);
  const lookAtNotifications = () => void notificationsBlocked().then(blocked.set);
  const serverUsage = createServerUsage({ ...gateway.media, isOffered: () => media.offers().tiers });
  const localImages = createLocalImages(media.store);
  return {
    phone,
    openPages,
    openPage(page) {
      if (!openPages.get().includes(page)) openPages.set([...openPages.get(), page]);
    },
    closePage(page) {
      const at = openPages.get().indexOf(page);
      if (at >= 0) openPages.set(openPages.get().slice(0, at));
    },
    notificationsBlocked: blocked,
    lookAtNotifications,
    tellingOfWait: (change) => (value) => {
      change(value);
      if (!gateway.authed) notices.showNotice('No connection. This is saved once it’s back.');
    },
    updateCheck: createUpdateCheck(selfUpdate.checkManually),
    serverUsage,
    localImages,
    subscribe: subscribeToAll(session, gateway, selfUpdate, phone.prefs, blocked),
    start() {
      lookAtNotifications();
      gateway.sessions.requestSessions();
      const ends = [gateway.ai.followAiTokens(), serverUsage.start(), localImages.start()];
      const leave = appState.onChange((phase) => {
        if (phase !== 'active') return;
        // The person may have changed something in the system's settings or on another device.
        lookAtNotifications();
        gateway.sessions.requestSessions();
      });
      return () => {
        leave();
        for (const end of ends) end();
        gateway.sessions.releaseSessions();
      };
    },
  };
}
