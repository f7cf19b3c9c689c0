export type DevicePermission = 'RECORD_AUDIO' | 'CAMERA' | 'BLUETOOTH_CONNECT';

export type PermissionAnswer = 'granted' | 'denied' | 'never_ask_again';

/** "blocked": the system no longer asks. */
export type PermissionStanding = 'unknown' | 'granted' | 'askable' | 'blocked';

export interface Permissions {
  /** Reads without asking. */
  check(name: DevicePermission): Promise<boolean>;
  /** Asks the person where that is still open. */
  request(name: DevicePermission): Promise<PermissionAnswer>;
  /** "askable" where the browser can't say without asking. */
  standing(name: keyof typeof SOURCES): Promise<Exclude<PermissionStanding, 'unknown'>>;
  /** Calls the listener with the current standing, and at each change. Returns the function that ends this. */
  follow(name: keyof typeof SOURCES, listener: (standing: PermissionStanding) => void): () => void;
}

const SOURCES = {
  RECORD_AUDIO: { query: 'microphone', media: { audio: true } },
  CAMERA: { query: 'camera', media: { video: true } },
} as const;

const STANDINGS = { granted: 'granted', prompt: 'askable', denied: 'blocked' } as const;

/** Null where the browser can't say without asking. */
async function statusOf(query: string): Promise<PermissionStatus | null> {
  try {
    return await navigator.permissions.query({ name: query as PermissionName });
  } catch {
    return null;
  }
}

const standingOf = (status: PermissionStatus | null) => (status ? STANDINGS[status.state] : 'askable');

const state = async (query: string) => (await statusOf(query))?.state ?? null;

export const permissions: Permissions = {
  // The browser finds a headset's microphone by itself, under the microphone's permission.
  check: async (name) => name === 'BLUETOOTH_CONNECT' || (await state(SOURCES[name].query)) === 'granted',
  async request(name) {
    if (name === 'BLUETOOTH_CONNECT') return 'granted';
    const { query, media } = SOURCES[name];
    const before = await state(query);
    if (before === 'granted') return 'granted';
    if (before === 'denied') return 'never_ask_again';
    // `mediaDevices` is missing on plain http, where nobody can grant access either.
    if (!navigator.mediaDevices) return 'never_ask_again';
    try {
      const stream = await navigator.mediaDevices.getUserMedia(media);
      for (const track of stream.getTracks()) track.stop();
      return 'granted';
    } catch {
      return (await state(query)) === 'denied' ? 'never_ask_again' : 'denied';
    }
  },
  standing: async (name) => standingOf(await statusOf(SOURCES[name].query)),
  follow(name, listener) {
    const ending = new AbortController();
    void statusOf(SOURCES[name].query).then((status) => {
      if (ending.signal.aborted) return;
      const tell = () => listener(standingOf(status));
      tell();
      status?.addEventListener('change', tell, { signal: ending.signal });
    });
    return () => ending.abort();
  },
};
