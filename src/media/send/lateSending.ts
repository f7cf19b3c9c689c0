import { whenIdle } from '../../platform/idle';
import { log } from '../../platform/log';
import type { SecureStore } from '../../platform/secureStore';
import { createStoreCell } from '../../state/storeCell';
import type { Sending, SendingHosts } from './sending';

export interface LateSending {
  /** Fetched when it is first asked for; rejects when it can't be. */
  get(): Promise<Sending>;
  /** Puts back into the composers what the end of the app has cut off. */
  restore(): void;
  /** Resolves when all that is on its way so far has been written down. */
  noted(): Promise<void>;
  /** Leaves what is kept of unsent messages for the same person. At once. */
  setAside(): void;
  /** Deletes what is kept of unsent messages. */
  forget(): Promise<void>;
  dispose(): void;
}

type Hosts = Omit<SendingHosts, 'unsentCell'> & { readonly secureStore: SecureStore };

export function createLateSending(hosts: Hosts): LateSending {
  const unsentCell = createStoreCell(hosts.secureStore, 'rozerivu.unfinishedSends.v1');
  let made: Promise<Sending> | null = null;
  /** The same, once it is there. Nothing is kept before. */
  let ready: Sending | null = null;
  /** Becomes another one when what it is to bring back belongs to nobody here any more. */
  let restoring = {};

  const get = (): Promise<Sending> => {
    made ??= import('./sending').then(
      ({ createSending }) => {
        ready = createSending({ ...hosts, unsentCell });
        return ready;
      },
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
    restore() {
      const mine = {};
      restoring = mine;
      const bringBack = async () => {
        // The list of conversations is being drawn, which the person waits for.
        await whenIdle();
        if (restoring !== mine) return;
        const sending = await get();
        if (restoring === mine) await sending.restore();
      };
      bringBack().catch((error) => log.warn('[media] could not look for unsent messages', error));
    },
    noted: () => unsentCell.inTurn(async () => {}),
    setAside() {
      restoring = {};
      ready?.setAside();
    },
    async forget() {
      restoring = {};
      const sending = await made?.catch(() => null);
      sending?.forget();
      await unsentCell.delete();
    },
    dispose() {
      restoring = {};
      void made?.then((sending) => sending.stop()).catch(() => {});
    },
  };
}
