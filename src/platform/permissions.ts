export type DevicePermission = 'RECORD_AUDIO' | 'CAMERA' | 'BLUETOOTH_CONNECT';

export type PermissionAnswer = 'granted' | 'denied' | 'never_ask_again';

export interface Permissions {
  /** Reads without asking. */
  check(name: DevicePermission): Promise<boolean>;
  /** Asks the person where that is still open. */
  request(name: DevicePermission): Promise<PermissionAnswer>;
}

const SOURCES = {
  RECORD_AUDIO: { query: 'microphone', media: { audio: true } },
  CAMERA: { query: 'camera', media: { video: true } },
} as const;

/** Null where the browser can't say without asking. */
async function state(query: string): Promise<PermissionState | null> {
  try {
    return (await navigator.permissions.query({ name: query as PermissionName })).state;
  } catch {
    return null;
  }
}

export const permissions: Permissions = {
  // The browser finds a headset's microphone by itself, under the microphone's permission.
  check: async (name) => name === 'BLUETOOTH_CONNECT' || (await state(SOURCES[name].query)) === 'granted',
  async request(name) {
    if (name === 'BLUETOOTH_CONNECT') return 'granted';
    const { query, media } = SOURCES[name];
    const before = await state(query);
    if (before === 'granted') return 'granted';
    if (before === 'denied') return 'never_ask_again';
    // Missing on plain http, where nobody can grant it either.
    if (!navigator.mediaDevices) return 'never_ask_again';
    try {
      const stream = await navigator.mediaDevices.getUserMedia(media);
      for (const track of stream.getTracks()) track.stop();
      return 'granted';
    } catch {
      return (await state(query)) === 'denied' ? 'never_ask_again' : 'denied';
    }
  },
};
