// What the pages of the You tab have in common, for as long as the tab is open.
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
  /** Those that are open, each over the one before it. */
  readonly openPages: Readable<readonly SettingsPage[]>;
  openPage(page: SettingsPage): void;
  /** Closes it, and whatever lies over it. */
  closePage(page: SettingsPage): void;
  readonly notificationsBlocked: Readable<boolean>;
  /** To be called when that may have changed. */
  lookAtNotifications(): void;
  /** The change, with a word to the person when it has to wait for the connection. */
  tellingOfWait<T>(change: (value: T) => void): (value: T) => void;
  readonly updateCheck: UpdateCheck;
  readonly serverUsage: ServerUsage;
  readonly localImages: LocalImages;
  /** Tells of changes in all that summaries and offers are read from. */
  subscribe(listener: () => void): () => void;
}

interface SettingsEngine extends Settings {
  /** Gives the function that ends it. */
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
        // The person may have been in the system's settings, or at another device.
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
