// The camera behind the capture screen: its live picture, its one button, and what it has taken.
import type { Picked } from '../../../media/send/picks';
import type { Camera, Lens, openCamera, Recording } from '../../../platform/capture/camera';
import { type Cancel, type Clock, pause } from '../../../platform/clock';
import { log } from '../../../platform/log';
import { createStore, patch } from '../../../state/store';
import type { CallCameraState } from '../../../state/stores/callCamera';
import { formatBytes } from '../../../vocabulary/bytes';
import {
  CAPTURE_MAX_VIDEO_BYTES,
  capturedPhoto,
  capturedVideo,
  HOLD_TO_RECORD_MS,
  SHUTTER_IDLE,
  type ShutterEffect,
  type ShutterEvent,
  type ShutterState,
  shutterStep,
  videoSound,
} from './shutterRules';

/** A shorter recording is dropped: the button was hardly held. */
const MIN_CLIP_MS = 300;
const PHOTO_RETRY_MS = 700;

export interface Capture {
  readonly item: Picked;
  readonly isVideo: boolean;
  /** Why the recording ended, if it wasn't the person who ended it. */
  readonly note: string | null;
}

interface CaptureState {
  readonly lens: Lens;
  readonly flashOn: boolean;
  /** Null while the camera is closed or opening. */
  readonly live: Pick<Camera, 'stream' | 'hasLight'> | null;
  readonly hasFailed: boolean;
  readonly shutter: ShutterState;
  readonly notice: string | null;
  /** The photo or video that the person looks at before sending it. */
  readonly capture: Capture | null;
}

interface CaptureHosts {
  readonly openCamera: typeof openCamera;
  readonly clock: Clock;
  /** This and the next two are functions, since their values may change while the camera is open. */
  readonly videoAllowed: () => boolean;
  readonly call: () => CallCameraState;
  readonly microphone: () => { readonly granted: boolean; readonly askable: boolean };
  readonly requestMicrophone: () => Promise<void>;
}

export class CaptureCamera {
  readonly store = createStore<CaptureState>({
    lens: 'back',
    flashOn: false,
    live: null,
    hasFailed: false,
    shutter: SHUTTER_IDLE,
    notice: null,
    capture: null,
  });
  private camera: Camera | null = null;
  private recording: Recording | null = null;
  /** Rises whenever the camera opens or closes, so that late results of an earlier one can be dropped. */
  private opening = 0;
  private cancelHold: Cancel = () => {};
  private hasAsked = false;
  /** What ended the recording, if it wasn't the person. */
  private endedBy: string | null = null;

  constructor(private readonly hosts: CaptureHosts) {}

  open = async (): Promise<void> => {
    this.close();
    const isCurrent = this.guard();
    patch(this.store, { hasFailed: false });
    try {
      const camera = await this.hosts.openCamera(this.store.get().lens);
      if (!isCurrent()) {
        camera.close();
        return;
      }
      this.camera = camera;
      const { stream, hasLight } = camera;
      camera.onLost(async () => {
        if (!isCurrent()) return;
        // The person may still want what was recorded until then.
        this.interrupt('Recording stopped when the camera was taken away.');
        await this.recording?.video.catch(() => {});
        if (isCurrent() && !this.store.get().capture) this.fail('The camera was taken away');
      });
      patch(this.store, { live: { stream, hasLight } });
      if (hasLight && this.store.get().flashOn) camera.light(true);
    } catch (error) {
      if (isCurrent()) this.fail(error);
    }
  };

  close = (): void => {
    this.opening++;
    this.cancelHold();
    this.camera?.close();
    this.camera = null;
    patch(this.store, { live: null, shutter: SHUTTER_IDLE });
  };

  /** Draws `LiveCamera` again, which opens the camera. */
  retry = (): void => patch(this.store, { hasFailed: false });

  flip = (): void => {
    patch(this.store, { lens: this.store.get().lens === 'back' ? 'front' : 'back' });
    void this.open();
  };

  toggleFlash = (): void => {
    const flashOn = !this.store.get().flashOn;
    patch(this.store, { flashOn });
    this.camera?.light(flashOn);
  };

  press = (): void => {
    patch(this.store, { notice: null });
    this.step({ type: 'press' });
    if (this.store.get().shutter.phase !== 'pressing') return;
    this.cancelHold();
    this.cancelHold = this.hosts.clock.setTimer(HOLD_TO_RECORD_MS, () => void this.hold());
  };

  release = (): void => {
    this.cancelHold();
    this.step({ type: 'release' });
  };

  /**
   * Ends whatever is in progress for a reason other than the person, and keeps a video. Returns false if there is
   * nothing to keep.
   */
  interrupt = (note: string): boolean => {
    this.cancelHold();
    const { phase } = this.store.get().shutter;
    if (phase === 'recording') this.endedBy = note;
    this.step({ type: 'background' });
    return phase === 'recording' || phase === 'stopping' || phase === 'photo';
  };

  /**
   * Handles the back button: ends a recording or a press. Returns false if there is none, so that the camera closes.
   */
  stepBack = (): boolean => {
    const { phase } = this.store.get().shutter;
    if (phase === 'idle') return false;
    if (phase === 'recording') this.release();
    else {
      this.cancelHold();
      this.step({ type: 'cancel' });
    }
    return true;
  };

  retake = (): void => patch(this.store, { capture: null });

  private step(event: ShutterEvent): void {
    const { state, effect } = shutterStep(this.store.get().shutter, event, this.hosts.videoAllowed());
    patch(this.store, { shutter: state });
    if (effect) this.effects[effect]();
  }

  private readonly effects: Readonly<Record<ShutterEffect, () => void>> = {
    'take-photo': () => void this.takePhoto(),
    'arm-video': () => void this.record(),
    // Nothing to do yet: the recording is stopped as soon as it has begun.
    'abort-arming': () => {},
    'stop-recording': () => this.recording?.stop(),
  };

  private async hold(): Promise<void> {
    if (this.store.get().shutter.phase !== 'pressing') return;
    const { videoAllowed, microphone, call, requestMicrophone } = this.hosts;
    if (!videoAllowed() || !microphone().askable || this.hasAsked || call().inCall) {
      this.step({ type: 'hold' });
      return;
    }
    // Asked only once: on a device without a microphone, the question would come back at each attempt to record.
    this.hasAsked = true;
    // The question makes the person lift their finger.
    this.step({ type: 'cancel' });
    const isCurrent = this.guard();
    patch(this.store, { notice: 'Rozerivu uses the microphone only for the sound of videos you record.' });
    await requestMicrophone().catch(() => {});
    if (isCurrent()) patch(this.store, { notice: 'Now hold the button again to record.' });
  }

  private async takePhoto(): Promise<void> {
    const isCurrent = this.guard();
    const shoot = async () => this.opened().takePicture();
    const { clock } = this.hosts;
    try {
      const { picture, ...size } = await shoot().catch(async () => {
        await pause(clock, PHOTO_RETRY_MS);
        return shoot();
      });
      if (!isCurrent()) return;
      const item = { ...capturedPhoto(picture, clock.now()), ...size };
      patch(this.store, { capture: { item, isVideo: false, note: null } });
    } catch (error) {
      if (!isCurrent()) return;
      log.warn('[camera] could not take a photo', error);
      patch(this.store, { notice: 'Couldn’t take the photo. Try again.' });
    }
    this.step({ type: 'done' });
  }

  private async record(): Promise<void> {
    const { clock, call, microphone } = this.hosts;
    const isCurrent = this.guard();
    this.endedBy = null;
    try {
      const { mute } = videoSound(call().inCall, microphone().granted);
      const camera = this.opened();
      const limits = {
        maxBytes: CAPTURE_MAX_VIDEO_BYTES,
        onTurned: () => void this.interrupt('Recording stopped when the phone was turned.'),
      };
      const recording = await camera.record({ sound: !mute, ...limits }).catch((error) => {
        if (mute) throw error;
        patch(this.store, { notice: 'No sound — the microphone can’t be used' });
        return camera.record({ sound: false, ...limits });
      });
      this.recording = recording;
      if (!isCurrent()) {
        recording.stop();
        return;
      }
      const startedAt = clock.now();
      this.step({ type: 'recording-started', at: startedAt });
      const isWanted = this.store.get().shutter.phase === 'recording';
      const video = await recording.video;
      if (!isCurrent()) return;
      if (isWanted) this.keepVideo(video, clock.now() - startedAt, recording);
    } catch (error) {
      if (!isCurrent()) return;
      log.warn('[camera] could not record', error);
      // No notice for a person who has released the button already.
      if (this.store.get().shutter.phase !== 'idle') {
        patch(this.store, { notice: 'Couldn’t record the video. Try again.' });
      }
    }
    this.step({ type: 'done' });
  }

  private keepVideo(video: Blob, durationMs: number, { w, h }: Recording): void {
    if (video.size === 0 || durationMs < MIN_CLIP_MS) {
      patch(this.store, { notice: this.endedBy ?? 'Hold the button to record a video.' });
      return;
    }
    // Nobody stopped the recording, so it has reached its maximum size.
    const isFull = this.store.get().shutter.phase === 'recording';
    const full = `Stopped at ${formatBytes(CAPTURE_MAX_VIDEO_BYTES)} — the most a phone can send.`;
    const item = { ...capturedVideo(video, durationMs, this.hosts.clock.now()), w, h };
    patch(this.store, { capture: { item, isVideo: true, note: isFull ? full : this.endedBy } });
  }

  private opened(): Camera {
    if (!this.camera) throw new Error('The camera isn’t open yet');
    return this.camera;
  }

  private fail(error: unknown): void {
    log.warn('[camera] no live picture', error);
    this.close();
    patch(this.store, { hasFailed: true });
  }

  /** Returns a function that tells whether the camera has neither closed nor opened anew since. */
  private guard(): () => boolean {
    const { opening } = this;
    return () => opening === this.opening;
  }
}
