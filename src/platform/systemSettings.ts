import { notAvailable } from './notAvailable';

/** The system's own pages about this app. */
export interface SystemSettings {
  /** Whether there is a page for the app's notifications and their sounds. */
  readonly hasNotifications: boolean;
  openNotifications(): Promise<void>;
}

/** A page can't open the browser's settings. */
export const systemSettings: SystemSettings = {
  hasNotifications: false,
  openNotifications: notAvailable('The page of notification settings'),
};
