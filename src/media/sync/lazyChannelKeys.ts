import { log } from '../../platform/log';
import type { ChannelKeys, ChannelKeysOptions } from './channelKeys';
import { unopened } from './deviceKeys';
import type { MediaFrames } from './mediaFrames';

/** The channel keys, whose cryptography is loaded when the first picture of a channel is sent or received. */
export function createLazyChannelKeys(options: ChannelKeysOptions) {
  let loading: Promise<ChannelKeys> | null = null;
  let loaded: ChannelKeys | null = null;

  async function load(): Promise<ChannelKeys> {
    const { createChannelKeys } = await import('./channelKeys');
    loaded = createChannelKeys(options);
    return loaded;
  }

  /** Gives the fallback after an error. If the code couldn't be loaded, the next call tries again. */
  async function use<T>(fallback: T, work: (keys: ChannelKeys) => T | Promise<T>): Promise<T> {
    loading ??= load();
    try {
      return await work(await loading);
    } catch (error) {
      log.warn('[media] channel keys failed:', error);
      if (!loaded) loading = null;
      return fallback;
    }
  }

  return {
    openSeal: (...sealed: Parameters<ChannelKeys['openSeal']>) =>
      use(unopened('retry'), (keys) => keys.openSeal(...sealed)),
    prepare: (...epoch: Parameters<ChannelKeys['prepare']>) => use(null, (keys) => keys.prepare(...epoch)),
    rewrap: (...need: Parameters<ChannelKeys['rewrap']>) => use(null, (keys) => keys.rewrap(...need)),
    onKey: (frame: MediaFrames['chan-epoch-key']) => void use(undefined, (keys) => keys.onKey(frame)),
    // Until the code is loaded, no key has been requested or stored.
    onCommitted: (frame: MediaFrames['chan-epoch-committed']) => loaded?.onCommitted(frame),
    onAuthOk: () => loaded?.onAuthOk(),
    reset: () => loaded?.reset(),
  };
}

export type LazyChannelKeys = ReturnType<typeof createLazyChannelKeys>;
