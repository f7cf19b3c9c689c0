import { pause } from '../../platform/clock';
import { whenIdle } from '../../platform/idle';
import { log } from '../../platform/log';
import type { SecureStore } from '../../platform/storage/secureStore';
import { createStoreCell } from '../../state/storeCell';
import type { Sending, SendingHosts } from './sending';

export interface LazySending {
  /** Loads the code at the first call; rejects when that fails. */
  get(): Promise<Sending>;
  /** Puts messages with media that were cut off when the app ended back into their composers. */
  restore(): void;
  /** Resolves when the notes of all messages sent so far are on disk. */
  noted(): Promise<void>;
  /** Stops at once, and leaves what is kept of unsent messages for the next window or the same person's next sign-in. */
  setAside(): void;
  /** Deletes what is kept of unsent messages. */
  forget(): Promise<void>;
}

type Hosts = Omit<SendingHosts, 'unsentCell'> & { readonly secureStore: SecureStore };

/** Until the second attempt to load the code; each further one waits twice as long. */
const RETRY_MS = 5000;

export function createLazySending(hosts: Hosts, fetch = () => import('./sending')): LazySending {
  const unsentCell = createStoreCell(hosts.secureStore, 'rozerivu.unfinishedSends.v1');
  let made: Promise<Sending> | null = null;
  /** The result of `made`, once it is there. Before that nothing has been kept. */
  let ready: Sending | null = null;
  /** Whether what the last run of the app has left is still to be put back. */
  let isDue = false;

  const make = async (): Promise<Sending> => {
    const { createSending } = await fetch();
    ready = createSending({ ...hosts, unsentCell });
    return ready;
  };

  const get = async (): Promise<Sending> => {
    made ??= make();
    const sending = await made.catch((error) => {
      // The next caller tries again.
      made = null;
      throw error;
    });
    if (isDue) {
      isDue = false;
      sending.restore().catch((error) => log.warn('[media] could not look for unsent messages', error));
    }
    return sending;
  };

  return {
    get,
    async restore() {
      isDue = true;
      // The list of conversations comes first, because the person waits for it.
      await whenIdle();
      for (let wait = RETRY_MS; isDue; wait *= 2) {
        await get().catch(() => pause(hosts.clock, wait));
      }
    },
    noted: () => unsentCell.inTurn(async () => {}),
    setAside() {
      isDue = false;
      ready?.setAside();
    },
    async forget() {
      isDue = false;
      ready?.forget();
      await unsentCell.delete();
    },
  };
}
