import { notAvailable } from './notAvailable';

export interface Installer {
  /** The installed package's number; null where there is no package. */
  installedVersionCode(): number | null;
  /** Opens a page of the system, such as the one that installs a package. */
  startActivity(action: string, options?: { data?: string; type?: string; flags?: number }): Promise<void>;
}

export const installer: Installer = {
  installedVersionCode: () => null,
  startActivity: notAvailable('Installing packages'),
};
