interface NetworkState {
  /** Whether data costs nothing extra. */
  unmetered: boolean;
}

export interface Network {
  /** Null when unknown. */
  current(): NetworkState | null;
  onChange(listener: (state: NetworkState | null) => void): () => void;
  /** Tells each time that there is a network again, or another one: connections through the last one may be dead. */
  onReturn(listener: () => void): () => void;
}

/** Only some browsers have it, most of them on phones. */
interface Connection extends EventTarget {
  type?: string;
  saveData?: boolean;
}

const connection = () =>
  typeof navigator === 'undefined'
    ? undefined
    : (navigator as Navigator & { connection?: Connection }).connection;

export const network: Network = {
  current() {
    const { type, saveData } = connection() ?? {};
    if (saveData || type === 'cellular') return { unmetered: false };
    return type === 'wifi' || type === 'ethernet' ? { unmetered: true } : null;
  },
  onChange(listener) {
    const source = connection();
    const tell = () => listener(network.current());
    source?.addEventListener('change', tell);
    return () => source?.removeEventListener('change', tell);
  },
  onReturn(listener) {
    if (typeof window === 'undefined') return () => {};
    const source = connection();
    let type = source?.type;
    // From a wireless network to the mobile one, the browser is never offline. Phones alone tell of the change.
    const follow = () => {
      if (source?.type === type) return;
      type = source?.type;
      if (type !== 'none') listener();
    };
    window.addEventListener('online', listener);
    source?.addEventListener('change', follow);
    return () => {
      window.removeEventListener('online', listener);
      source?.removeEventListener('change', follow);
    };
  },
};
