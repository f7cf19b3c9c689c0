// A page can't open settings: browsers refuse links to their own, and on Android Chromium follows `intent:` links only
// to what declares itself browsable, which the pages about an app's notifications and permissions don't.
import { notAvailable } from '../notAvailable';

/** The system's own pages about this app. */
interface SystemSettings {
  /** Whether there is a page for the app's notifications and their sounds. */
  readonly hasNotifications: boolean;
  openNotifications(): Promise<void>;
}

export const systemSettings: SystemSettings = {
  hasNotifications: false,
  openNotifications: notAvailable('The page of notification settings'),
};
