import type { CameraConstraints, MediaStreams, MediaTrack, MediaTracks } from '../capture/mediaStreams';

export interface FakeTrack extends MediaTrack {
  readyState: 'live' | 'ended';
  muted: boolean;
  /** Ends the track as if its device were unplugged. */
  lose(): void;
  /** Lets the device give nothing for a while, or something again. */
  pause(isPaused: boolean): void;
}

let made = 0;

export function createFakeTrack(kind: 'audio' | 'video'): FakeTrack {
  const listeners: [type: string, listener: () => void][] = [];
  const tell = (news: string) => {
    for (const [type, listener] of listeners) if (type === news) listener();
  };
  return {
    id: `${kind} ${++made}`,
    kind,
    label: kind,
    readyState: 'live',
    enabled: true,
    muted: false,
    stop() {
      this.readyState = 'ended';
    },
    applyConstraints: async () => {},
    addEventListener: (type, listener) => void listeners.push([type, listener]),
    lose() {
      this.stop();
      tell('ended');
    },
    pause(isPaused) {
      this.muted = isPaused;
      tell(isPaused ? 'mute' : 'unmute');
    },
  };
}

export function createFakeStream(...first: readonly MediaTrack[]): MediaTracks {
  const tracks = new Set(first);
  const ofKind = (kind: string) => [...tracks].filter((track) => track.kind === kind);
  return {
    id: `stream ${++made}`,
    getTracks: () => [...tracks],
    getAudioTracks: () => ofKind('audio'),
    getVideoTracks: () => ofKind('video'),
    addTrack: (track) => void tracks.add(track),
    removeTrack: (track) => void tracks.delete(track),
  };
}

/** Devices that a test can take away, and that say what is still open. */
export function createFakeMedia() {
  const opened: FakeTrack[] = [];
  const cameras: CameraConstraints[] = [];
  let heard = 0;
  const open = async (kind: 'audio' | 'video') => {
    await media.before(kind);
    const track = createFakeTrack(kind);
    opened.push(track);
    return createFakeStream(track);
  };
  const media = {
    /** All tracks that were opened, oldest first. */
    opened,
    /** What the cameras were asked for. */
    cameras,
    /** Runs before a device opens; a test can make it slow, or let it fail. */
    before: async (_kind: 'audio' | 'video'): Promise<void> => {},
    get live() {
      return opened.filter(({ readyState }) => readyState === 'live');
    },
    /** How many sounds are being played. */
    get heard() {
      return heard;
    },
    openMicrophone: () => open('audio'),
    openCamera(constraints: CameraConstraints) {
      cameras.push(constraints);
      return open('video');
    },
    /** As on a phone. */
    cameraAfter: async (): Promise<string | undefined> => undefined,
    create: () => createFakeStream(),
    playAudio() {
      heard++;
      return () => void heard--;
    },
  };
  return media satisfies MediaStreams;
}

export type FakeMedia = ReturnType<typeof createFakeMedia>;
