import { log } from '../log';
import { pictures, type Size } from '../mediaFiles/pictures';
import { type PermissionStanding, permissions } from '../permissions';
import { orientationLock } from '../screen/orientation';
import { mainBackCamera } from './backCamera';

export type Lens = 'back' | 'front';

export interface RecordOptions {
  /** Rejects when the microphone can't be had. */
  readonly sound: boolean;
  /** The recording ends by itself before the file grows larger. */
  readonly maxBytes: number;
  /** Called again and again with how long the recording has run. */
  readonly onProgress?: (ms: number) => void;
  /** The recording ends because the phone was turned. */
  readonly onTurned?: () => void;
}

export interface Recording extends Partial<Size> {
  /** The finished video, however it came to its end; rejects when the camera failed. */
  readonly video: Promise<Blob>;
  stop(): void;
}

export interface Camera {
  /** The live picture, for a video element. */
  readonly stream: MediaStream;
  takePicture(): Promise<Size & { readonly picture: Blob }>;
  record(options: RecordOptions): Promise<Recording>;
  /** Whether the camera has a light. */
  readonly hasLight: boolean;
  light(on: boolean): void;
  /** The system took the camera away, or it was unplugged. */
  onLost(listener: () => void): () => void;
  /** Ends a recording as well. */
  close(): void;
}

const FACING: Readonly<Record<Lens, string>> = { back: 'environment', front: 'user' };
const VIDEO_SIZE = { width: { ideal: 1280 }, height: { ideal: 720 } };
const VIDEO_BPS = 2_500_000;
const TELL_EVERY_MS = 250;
/** The length of a recorded piece; each ends where the next key frame begins. */
const PIECE_MS = 1000;
/** Room for what still comes after the stop: at this bit rate it is far less. */
const LAST_PIECES_BYTES = 2_097_152;

/** In order of preference: other phones can play the first. */
const VIDEO_TYPES = ['video/mp4;codecs=avc1.42E01F,mp4a.40.2', 'video/mp4', 'video/webm'];

const endTracks = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop();
};

/** For Firefox, which has no `ImageCapture`: a frame of the live picture. */
async function frameOf(stream: MediaStream): Promise<Blob> {
  const player = document.createElement('video');
  player.srcObject = stream;
  await player.play();
  const canvas = new OffscreenCanvas(player.videoWidth, player.videoHeight);
  canvas.getContext('2d')!.drawImage(player, 0, 0);
  return canvas.convertToBlob({ type: 'image/jpeg' });
}

async function record(picture: MediaStream, options: RecordOptions): Promise<Recording> {
  const { sound, maxBytes, onProgress, onTurned } = options;
  const microphone = sound ? await navigator.mediaDevices.getUserMedia({ audio: true }) : new MediaStream();
  const mimeType = VIDEO_TYPES.find((type) => MediaRecorder.isTypeSupported(type));
  const recorder = new MediaRecorder(
    new MediaStream([...picture.getVideoTracks(), ...microphone.getAudioTracks()]),
    {
      mimeType,
      videoBitsPerSecond: VIDEO_BPS,
      videoKeyFrameIntervalDuration: PIECE_MS,
    } as MediaRecorderOptions,
  );
  const stop = () => {
    if (recorder.state !== 'inactive') recorder.stop();
  };
  const pieces: Blob[] = [];
  let size = 0;
  let ticker: ReturnType<typeof setInterval> | undefined;
  let isTurned = false;
  // The picture turns with the screen and gets another size, from which on phones can't play an MP4 file.
  const unfollow = orientationLock.onTurn(() => {
    isTurned = true;
    stop();
    onTurned?.();
  });
  const video = new Promise<Blob>((resolve, reject) => {
    recorder.onstart = () => {
      const startedAt = performance.now();
      ticker = setInterval(() => onProgress?.(performance.now() - startedAt), TELL_EVERY_MS);
    };
    recorder.ondataavailable = ({ data }) => {
      if (isTurned) return;
      pieces.push(data);
      size += data.size;
      if (size > maxBytes - LAST_PIECES_BYTES) stop();
    };
    recorder.onerror = () => reject(new Error('The camera stopped recording'));
    recorder.onstop = () => {
      // The first piece comes at once and holds no picture yet.
      const isEmpty = isTurned && pieces.length < 2;
      resolve(new Blob(isEmpty ? [] : pieces, { type: recorder.mimeType.split(';', 1)[0] }));
    };
  }).finally(() => {
    clearInterval(ticker);
    unfollow();
    endTracks(microphone);
  });
  recorder.start(PIECE_MS);
  const { width: w, height: h } = picture.getVideoTracks()[0]!.getSettings();
  return { video, stop, w, h };
}

export async function hasSeveralCameras(): Promise<boolean> {
  const devices = (await navigator.mediaDevices?.enumerateDevices()) ?? [];
  return devices.filter(({ kind }) => kind === 'videoinput').length > 1;
}

/** Asks the person for permission if that is still open. Rejects without a camera that may be used. */
export async function openCamera(lens: Lens): Promise<Camera> {
  const main = lens === 'back' ? await mainBackCamera() : undefined;
  const stream = await navigator.mediaDevices.getUserMedia({
    // Without "exact", Chromium opens any camera.
    video: { facingMode: FACING[lens], deviceId: main && { exact: main }, ...VIDEO_SIZE },
  });
  const track = stream.getVideoTracks()[0]!;
  let recording: Recording | undefined;
  return {
    stream,
    async takePicture() {
      const picture = await (typeof ImageCapture === 'undefined'
        ? frameOf(stream)
        : new ImageCapture(track).takePhoto());
      return { picture, ...(await pictures.sizeOf(picture)) };
    },
    async record(options) {
      recording = await record(stream, options);
      return recording;
    },
    // Firefox tells this from version 132 on.
    hasLight: (track.getCapabilities?.() as { torch?: boolean } | undefined)?.torch === true,
    light: (on) =>
      void track
        .applyConstraints({ advanced: [{ torch: on } as MediaTrackConstraintSet] })
        .catch((error) => log.warn('[camera] the light can’t be switched', error)),
    onLost(listener) {
      track.addEventListener('ended', listener);
      return () => track.removeEventListener('ended', listener);
    },
    close() {
      // A recording would go on with the sound alone.
      recording?.stop();
      endTracks(stream);
    },
  };
}

/** "missing" and "busy" are faults of the camera itself. */
export type CameraFault = Extract<PermissionStanding, 'askable' | 'blocked'> | 'missing' | 'busy';

/** Why the camera could not be opened. */
export async function cameraFault(error: unknown): Promise<CameraFault> {
  // `mediaDevices` is missing on plain http, where nobody can grant access either.
  if (!navigator.mediaDevices) return 'blocked';
  const name = error instanceof DOMException ? error.name : '';
  if (name === 'NotFoundError') return 'missing';
  if (name !== 'NotAllowedError') return 'busy';
  return (await permissions.standing('CAMERA')) === 'blocked' ? 'blocked' : 'askable';
}
