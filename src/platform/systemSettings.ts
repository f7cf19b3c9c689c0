import { notAvailable } from './notAvailable';

/** The system's own pages about this app. */
export interface SystemSettings {
  /** Whether there is one for its notifications, with their sounds. */
  readonly hasNotifications: boolean;
  openNotifications(): Promise<void>;
}

/** A browser keeps its settings to itself. */
export const systemSettings: SystemSettings = {
  hasNotifications: false,
  openNotifications: notAvailable('The page of notification settings'),
};
