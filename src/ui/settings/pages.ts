import { aboutPage } from './about/aboutPage';
import { accountPage } from './account/accountPage';
import { callsPage } from './calls/callsPage';
import { imagesPage } from './images/imagesPage';
import { notificationsPage } from './notifications/notificationsPage';
import { privacyPage } from './privacy/privacyPage';
import { profilePage } from './profile/profilePage';
import type { SettingsPage } from './settingsPage';

/** In the order of the You tab. */
export const SETTINGS_PAGES: readonly SettingsPage[] = [
  profilePage,
  privacyPage,
  notificationsPage,
  callsPage,
  imagesPage,
  accountPage,
  aboutPage,
];
