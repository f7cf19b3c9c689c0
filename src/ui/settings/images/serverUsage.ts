import type { MediaSyncApi, MediaUsage } from '../../../media/types';
import { createStore, type Readable } from '../../../state/store';

export interface ServerUsage extends Readable<MediaUsage | 'asking' | null> {
  /** False when the copy may still be there. */
  remove(mediaId: string): Promise<boolean>;
  /** Gives the function that ends it. */
  start(): () => void;
}

interface ServerUsageHosts
  extends Pick<MediaSyncApi, 'requestUsage' | 'onUsage' | 'removeServerCopy' | 'onReconnect'> {
  /** Whether the server tells how long it keeps things; asked at the moment of use. */
  readonly isOffered: () => boolean;
}

/** How much of what the person has sent the server holds; null when it didn't say. */
export function createServerUsage({ isOffered, ...media }: ServerUsageHosts): ServerUsage {
  const { get, set, subscribe } = createStore<MediaUsage | 'asking' | null>('asking');
  const ask = async () => {
    if (!isOffered()) return;
    const usage = await media.requestUsage();
    // Every answer comes by `onUsage` too, and one of those may have been quicker.
    if (!usage && get() === 'asking') set(null);
  };
  return {
    get,
    subscribe,
    remove: async (mediaId) => (await media.removeServerCopy(mediaId)) !== null,
    start() {
      const ends = [media.onUsage(set), media.onReconnect(() => void ask())];
      void ask();
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
