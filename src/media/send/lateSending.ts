import { whenIdle } from '../../platform/idle';
import { log } from '../../platform/log';
import type { SecureStore } from '../../platform/secureStore';
import { createStoreCell } from '../../state/storeCell';
import type { Sending, SendingHosts } from './sending';

export interface LateSending {
  /** Loads the code at the first call; rejects when that fails. */
  get(): Promise<Sending>;
  /** Puts messages with media that were cut off when the app ended back into their composers. */
  restore(): void;
  /** Resolves when the notes of all messages sent so far are on disk. */
  noted(): Promise<void>;
  /** Stops at once, and leaves what is kept of unsent messages for the same person's next sign-in. */
  setAside(): void;
  /** Deletes what is kept of unsent messages. */
  forget(): Promise<void>;
  dispose(): void;
}

type Hosts = Omit<SendingHosts, 'unsentCell'> & { readonly secureStore: SecureStore };

export function createLateSending(hosts: Hosts): LateSending {
  const unsentCell = createStoreCell(hosts.secureStore, 'rozerivu.unfinishedSends.v1');
  let made: Promise<Sending> | null = null;
  /** The result of `made`, once it is there. Before that nothing has been kept. */
  let ready: Sending | null = null;
  /** Replaced when a restore that is still waiting must not go on, as after a sign-out. */
  let restoring = {};

  const get = (): Promise<Sending> => {
    made ??= import('./sending').then(
      ({ createSending }) => {
        ready = createSending({ ...hosts, unsentCell });
        return ready;
      },
      (error) => {
        // The next caller tries again.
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
        // The list of conversations comes first, because the person waits for it.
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
      void made?.then((sending) => sending.setAside()).catch(() => {});
    },
  };
}
