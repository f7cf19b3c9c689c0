// For a native app only; here, every call is rejected. From a page, Chromium opens only those pages of Android that
// declare themselves browsable, and the one that installs packages doesn't.
import { notAvailable } from '../notAvailable';

/** The system's own installer of packages, and its pages. */
export interface Installer {
  /** An address under which another app may read a file of the cache folder. */
  contentUri(fileName: string): Promise<string>;
  /** Opens a page of the system, such as the one that installs a package. */
  startActivity(action: string, options?: { data?: string; type?: string; flags?: number }): Promise<void>;
}

export const installer: Installer = {
  contentUri: notAvailable('Sharing files with other apps'),
  startActivity: notAvailable('Installing packages'),
};
