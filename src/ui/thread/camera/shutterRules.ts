// Rules and texts of the camera, as pure functions.
import type { Picked } from '../../../media/send/picks';
import type { CallCameraState } from '../../../state/stores/callCamera';
import { pad2 } from '../../../vocabulary/dates/calendar';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../../../vocabulary/limits';
import type { CameraAccess } from '../../device/useCameraAccess';

/** Holding the button for this long records a video. */
export const HOLD_TO_RECORD_MS = 280;
export const CAPTURE_MAX_VIDEO_BYTES = MOBILE_FILE_SEND_MAX_BYTES;

export type ShutterState =
  | { readonly phase: 'idle' | 'pressing' | 'arming' | 'stopping' | 'photo' }
  | { readonly phase: 'recording'; readonly startedAt: number };

export const SHUTTER_IDLE: ShutterState = { phase: 'idle' };

export type ShutterEvent =
  | { readonly type: 'press' | 'hold' | 'release' | 'background' | 'cancel' | 'done' }
  | { readonly type: 'recording-started'; readonly at: number };

export type ShutterEffect = 'take-photo' | 'arm-video' | 'abort-arming' | 'stop-recording';

interface ShutterStep {
  readonly state: ShutterState;
  readonly effect?: ShutterEffect;
}

const STOP: ShutterStep = { state: { phase: 'stopping' }, effect: 'stop-recording' };
const ABORT: ShutterStep = { state: SHUTTER_IDLE, effect: 'abort-arming' };

/** `videoAllowed`: the conversation takes videos. */
export function shutterStep(state: ShutterState, event: ShutterEvent, videoAllowed: boolean): ShutterStep {
  const { phase } = state;
  switch (event.type) {
    case 'done':
      return { state: SHUTTER_IDLE };
    case 'recording-started':
      // The button was released before the recording began.
      return phase === 'arming' ? { state: { phase: 'recording', startedAt: event.at } } : STOP;
    case 'press':
      return { state: phase === 'idle' ? { phase: 'pressing' } : state };
    case 'hold':
      if (phase !== 'pressing' || !videoAllowed) return { state };
      return { state: { phase: 'arming' }, effect: 'arm-video' };
  }
  if (phase === 'recording') return STOP;
  if (phase === 'arming') return ABORT;
  if (phase !== 'pressing') return { state };
  return event.type === 'release'
    ? { state: { phase: 'photo' }, effect: 'take-photo' }
    : { state: SHUTTER_IDLE };
}

/** Why the live picture can't be shown; "ready" if it can. */
export type CameraBlockKind = 'call' | 'loading' | 'ready' | 'ask' | 'settings' | 'error';

const BLOCKS: Readonly<Record<CameraAccess, CameraBlockKind>> = {
  unknown: 'loading',
  granted: 'ready',
  askable: 'ask',
  blocked: 'settings',
  missing: 'error',
  busy: 'error',
};

export const cameraBlock = (
  access: CameraAccess,
  { cameraOn }: Pick<CallCameraState, 'cameraOn'>,
): CameraBlockKind => (cameraOn ? 'call' : BLOCKS[access]);

export interface VideoSound {
  readonly mute: boolean;
  /** Why the video has no sound. */
  readonly note: string | null;
}

export function videoSound(inCall: boolean, micGranted: boolean): VideoSound {
  if (inCall) return { mute: true, note: 'No sound while you’re in a call' };
  return micGranted
    ? { mute: false, note: null }
    : { mute: true, note: 'No sound — microphone is off for Rozerivu' };
}

/** "0:59" or "1:02:03". */
export function formatClock(ms: number): string {
  const total = Math.max(0, Math.floor(ms / 1000));
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor((total % 3600) / 60), total % 60];
  return hours > 0 ? `${hours}:${pad2(minutes)}:${pad2(seconds)}` : `${minutes}:${pad2(seconds)}`;
}

const ENDINGS: ReadonlyMap<string, string> = new Map([
  ['image/png', 'png'],
  ['video/mp4', 'mp4'],
  ['video/webm', 'webm'],
]);

/** Such as "photo-20240305-070809.jpg", in local time. */
function nameOf(kind: 'photo' | 'video', file: Blob, at: number): string {
  const d = new Date(at);
  const day = `${d.getFullYear()}${pad2(d.getMonth() + 1)}${pad2(d.getDate())}`;
  const time = [d.getHours(), d.getMinutes(), d.getSeconds()].map(pad2).join('');
  return `${kind}-${day}-${time}.${ENDINGS.get(file.type) ?? (kind === 'photo' ? 'jpg' : 'mp4')}`;
}

export const capturedPhoto = (file: Blob, at: number): Picked => ({ file, name: nameOf('photo', file, at) });

export const capturedVideo = (file: Blob, durationMs: number, at: number): Picked => ({
  file,
  name: nameOf('video', file, at),
  durationMs: Math.max(0, Math.round(durationMs)),
});
