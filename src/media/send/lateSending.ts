import { log } from '../../platform/log';
import type { SecureStore } from '../../platform/secureStore';
import { createStoreCell } from '../../state/storeCell';
import type { Sending, SendingHosts } from './sending';

export interface LateSending {
  /** Fetched when it is first asked for; rejects when it can't be. */
  get(): Promise<Sending>;
  /** Puts back into the composers what the end of the app has cut off. */
  restore(): void;
  /** Deletes what is kept of messages on their way. */
  forget(): Promise<void>;
}

type Hosts = Omit<SendingHosts, 'unfinished'> & { readonly secureStore: SecureStore };

export function createLateSending(hosts: Hosts): LateSending {
  const unfinished = createStoreCell(hosts.secureStore, 'rozerivu.unfinishedSends.v1');
  let made: Promise<Sending> | null = null;

  const get = (): Promise<Sending> => {
    made ??= import('./sending').then(
      ({ createSending }) => createSending({ ...hosts, unfinished }),
      (error) => {
        // Whoever needs it next tries again.
        made = null;
        throw error;
      },
    );
    return made;
  };

  return {
    get,
    restore: () =>
      void get()
        .then(({ sends }) => sends.restore())
        .catch((error) => log.warn('[media] could not look for unfinished messages', error)),
    async forget() {
      const sending = await made?.catch(() => null);
      sending?.forget();
      await unfinished.delete();
    },
  };
}
