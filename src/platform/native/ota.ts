// For a native app only: in a browser the service worker updates the scripts, and `ota.enabled` is false.
import { notAvailable } from '../notAvailable';

/** Updates that replace the app's scripts without a new package. */
export interface OverTheAir {
  readonly enabled: boolean;
  /** Whether the package holds a certificate that every update is checked against before it may run. */
  readonly signed: boolean;
  /** Whether the running scripts are those of the package. */
  readonly embedded: boolean;
  readonly updateId: string | null;
  readonly createdAt: number | null;
  readonly runtimeVersion: string;
  /** Whether a fetched update waits for a reload. */
  pending(): boolean;
  onPendingChange(listener: () => void): () => void;
  check(): Promise<boolean>;
  fetch(): Promise<void>;
  reload(): Promise<void>;
}

/** A page is new whenever it is loaded, and needs none of this. */
export const ota: OverTheAir = {
  enabled: false,
  signed: false,
  embedded: true,
  updateId: null,
  createdAt: null,
  runtimeVersion: '',
  pending: () => false,
  onPendingChange: () => () => {},
  check: notAvailable('Updating over the air'),
  fetch: notAvailable('Updating over the air'),
  reload: notAvailable('Updating over the air'),
};
