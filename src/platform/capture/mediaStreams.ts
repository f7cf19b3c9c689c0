import { log } from '../log';
import { NotAvailable } from '../notAvailable';
import { audioRoute } from '../sound/audioRoute';
import { mainBackCamera } from './backCamera';

/** One microphone, camera or screen, here or at the other end of a connection. */
export interface MediaTrack {
  readonly id: string;
  readonly kind: string;
  readonly label: string;
  readonly readyState: 'live' | 'ended';
  /** While false it carries silence or black. */
  enabled: boolean;
  /** True while its device gives nothing, as a camera on Android while another app is in front. */
  readonly muted: boolean;
  /** Gives the device back; the track never starts again. */
  stop(): void;
  applyConstraints(constraints: CameraConstraints): Promise<void>;
  /** "ended" comes when the device is gone, or something else has taken it, but not after `stop`. */
  addEventListener(type: 'ended' | 'mute' | 'unmute', listener: () => void): void;
}

export interface MediaTracks {
  readonly id: string;
  getTracks(): MediaTrack[];
  getAudioTracks(): MediaTrack[];
  getVideoTracks(): MediaTrack[];
  addTrack(track: MediaTrack): void;
  removeTrack(track: MediaTrack): void;
}

/** The front camera and the back camera. */
export type FacingMode = 'user' | 'environment';

export interface CameraConstraints {
  /** Without "exact", another camera may open. */
  readonly facingMode?: FacingMode | { readonly exact: FacingMode };
  /** Another camera opens if this one is gone. */
  readonly deviceId?: string;
  readonly width?: { readonly ideal: number };
  readonly height?: { readonly ideal: number };
  readonly frameRate?: { readonly ideal: number };
}

export interface MediaStreams {
  /** Rejects when there is no such device, when it is in use, or when the person said no. */
  openMicrophone(): Promise<MediaTracks>;
  openCamera(constraints: CameraConstraints): Promise<MediaTracks>;
  /** The id of a computer's next camera; undefined on a phone, whose cameras are told apart by their sides. */
  cameraAfter(camera: MediaTracks): Promise<string | undefined>;
  create(): MediaTracks;
  /** Lets a sound be heard, whatever is on the screen, until the function it gives is called. */
  playAudio(track: MediaTrack): () => void;
}

async function open(wanted: MediaStreamConstraints): Promise<MediaTracks> {
  // `mediaDevices` is missing on plain http.
  if (!navigator.mediaDevices) throw new NotAvailable('Recording');
  return navigator.mediaDevices.getUserMedia(wanted);
}

/** Stops all tracks, which gives their devices back. */
export const stopTracks = (stream: MediaTracks | null): void => {
  for (const track of stream?.getTracks() ?? []) track.stop();
};

/** The sounds that are being played. */
const players = new Set<HTMLAudioElement>();

function play(player: HTMLAudioElement): void {
  player.play().catch((error: unknown) => {
    if (players.has(player)) log.warn('[media] the browser does not play the sound', error);
  });
}

audioRoute.onRestart(() => {
  for (const player of players) {
    player.load();
    play(player);
  }
});

export const mediaStreams: MediaStreams = {
  async openMicrophone() {
    const microphone = await open({ audio: true });
    audioRoute.microphoneOpened();
    return microphone;
  },
  async openCamera({ deviceId: chosen, ...video }) {
    const { facingMode } = video;
    const facing = typeof facingMode === 'object' ? facingMode.exact : facingMode;
    const deviceId = chosen ?? (facing === 'environment' ? await mainBackCamera() : undefined);
    try {
      // Without "exact", browsers open the camera that the person prefers.
      return await open({ video: { ...video, ...(deviceId ? { deviceId: { exact: deviceId } } : {}) } });
    } catch (error) {
      if (!deviceId || (error as Error).name !== 'OverconstrainedError') throw error;
      return open({ video });
    }
  },
  async cameraAfter(camera) {
    const { deviceId, facingMode } = (camera as MediaStream).getVideoTracks()[0]!.getSettings();
    if (facingMode) return undefined;
    const devices = await navigator.mediaDevices.enumerateDevices();
    const ids = devices.filter(({ kind }) => kind === 'videoinput').map((one) => one.deviceId);
    return ids[(ids.indexOf(deviceId ?? '') + 1) % ids.length];
  },
  create: () => new MediaStream(),
  playAudio(track) {
    const player = new Audio();
    player.srcObject = new MediaStream([track as MediaStreamTrack]);
    players.add(player);
    play(player);
    return () => {
      players.delete(player);
      player.pause();
      player.srcObject = null;
    };
  },
};
