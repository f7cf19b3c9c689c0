import type { MediaSyncApi, MediaUsage } from '../../../media/types';
import { createStore, type Readable } from '../../../state/store';

export interface ServerUsage extends Readable<MediaUsage | 'asking' | null> {
  /** Resolves to false if the copy may still be on the server. */
  remove(mediaId: string): Promise<boolean>;
  /** Requests the usage and follows its changes; returns the function that stops it. */
  start(): () => void;
}

interface ServerUsageHosts
  extends Pick<MediaSyncApi, 'requestUsage' | 'onUsage' | 'removeServerCopy' | 'onReconnect'> {
  /** Whether the connected server tells how long it keeps files; called again for each request. */
  readonly isOffered: () => boolean;
}

/** How much of what the person has sent is on the server: 'asking' until an answer comes, null if none came. */
export function createServerUsage({ isOffered, ...media }: ServerUsageHosts): ServerUsage {
  const { get, set, subscribe } = createStore<MediaUsage | 'asking' | null>('asking');
  const ask = async () => {
    if (!isOffered()) return;
    const usage = await media.requestUsage();
    // Answers also arrive by `onUsage`; don't overwrite one that came first.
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
