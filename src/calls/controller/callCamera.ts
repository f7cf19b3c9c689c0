import type { CameraFault, cameraFault } from '../../platform/capture/camera';
import {
  type CameraConstraints,
  type FacingMode,
  type MediaStreams,
  type MediaTrack,
  type MediaTracks,
  stopTracks,
} from '../../platform/capture/mediaStreams';
import { log } from '../../platform/log';
import { firstVideoTrackId } from '../callTiles';
import type { CallState } from './types';

const CAMERA_CAPTURE = { width: 640, height: 480, frameRate: 24 };

/** The facing on a phone. A computer's cameras have none, and are chosen by their ids. */
interface CameraChoice {
  readonly facingMode: FacingMode;
  readonly deviceId?: string;
}

const FIRST_CHOICE: CameraChoice = { facingMode: 'user' };

const cameraConstraints = (which: Pick<CameraConstraints, 'facingMode' | 'deviceId'>): CameraConstraints => ({
  ...which,
  width: { ideal: CAMERA_CAPTURE.width },
  height: { ideal: CAMERA_CAPTURE.height },
  frameRate: { ideal: CAMERA_CAPTURE.frameRate },
});

const flipFacing = (facing: FacingMode): FacingMode => (facing === 'user' ? 'environment' : 'user');

export interface CallCameraHosts {
  readonly mediaStreams: Pick<MediaStreams, 'openCamera' | 'cameraAfter'>;
  readonly cameraFault: typeof cameraFault;
}

const FAULTS: Readonly<Record<CameraFault, string>> = {
  askable: 'Your camera is off — tap the camera button to turn it on.',
  blocked: "Camera access is off. Allow the camera for Rozerivu in your browser's settings, then try again.",
  missing: 'No camera found.',
  busy: "Couldn't start the camera.",
};

interface CameraUser {
  /** Sends the track to the others, or none; resolves when it is on all connections. */
  send(track: MediaTrack | null): Promise<void>;
  notice(text: string): void;
  /** Called when `shown` or `isTaken` has changed. */
  onChange(): void;
}

type Shown = Pick<
  CallState,
  'isCameraWanted' | 'cameraOn' | 'cameraFacing' | 'cameraStream' | 'cameraTrackId'
>;

/** The camera of a call. Pressing the button changes only `isWanted`; a step that is already running adapts to it. */
export class CallCamera {
  private isWanted = false;
  private isBusy = false;
  private choice = FIRST_CHOICE;
  private stream: MediaTracks | null = null;
  private isSent = false;

  constructor(
    private readonly hosts: CallCameraHosts,
    private readonly user: CameraUser,
  ) {}

  get shown(): Shown {
    const stream = this.isSent ? this.stream : null;
    return {
      isCameraWanted: this.isWanted,
      // While a camera pauses, the others would see its last picture.
      cameraOn: stream?.getVideoTracks()[0]?.muted === false,
      cameraFacing: this.choice.facingMode,
      cameraStream: stream,
      cameraTrackId: firstVideoTrackId(stream),
    };
  }

  /** The camera is in use or being opened, so nothing else can open it. */
  get isTaken(): boolean {
    return this.isBusy || this.stream !== null;
  }

  readonly toggle = (): void => {
    if (this.isWanted) this.stop();
    else this.start();
  };

  /** Opens it once `ready` has settled. */
  start(ready?: Promise<void>): void {
    this.isWanted = true;
    if (this.isBusy || this.stream) {
      this.user.onChange();
      return;
    }
    void this.work(async () => {
      await ready;
      if (this.isWanted) await this.open();
    });
  }

  /** Returns to the state in which every call begins. */
  reset(): void {
    this.choice = FIRST_CHOICE;
    this.stop();
  }

  readonly flip = (): void => {
    const { stream } = this;
    if (stream && this.isSent && !this.isBusy) void this.work(() => this.turn(stream));
  };

  private stop(): void {
    const { stream } = this;
    this.isWanted = false;
    this.stream = null;
    this.isSent = false;
    stopTracks(stream);
    void this.user.send(null);
    this.user.onChange();
  }

  /** One step at a time: many phones can't open a second camera beside the first. */
  private async work(step: () => Promise<void>): Promise<void> {
    this.isBusy = true;
    this.user.onChange();
    try {
      await step();
    } catch (error) {
      log.warn('[call] camera failed:', error);
      const fault = await this.hosts.cameraFault(error);
      if (this.isWanted) this.user.notice(FAULTS[fault]);
      this.stop();
    }
    this.isBusy = false;
    this.user.onChange();
    // The camera was turned off and on again during the step.
    if (this.isWanted && !this.stream) this.start();
  }

  /** The system asks the person for the permission if that is still open. */
  private async open(): Promise<void> {
    const { choice } = this;
    await this.take(await this.hosts.mediaStreams.openCamera(cameraConstraints(choice)), choice);
  }

  /** False also when another call has begun meanwhile: it begins with the front camera. */
  private wants(choice: CameraChoice): boolean {
    return this.isWanted && this.choice === choice;
  }

  private async turn(before: MediaTracks): Promise<void> {
    const { choice, hosts } = this;
    const deviceId = await hosts.mediaStreams.cameraAfter(before);
    // The camera was turned off meanwhile.
    if (this.stream !== before) return;
    const facingMode = flipFacing(choice.facingMode);
    const next = deviceId ? { ...choice, deviceId } : { facingMode };
    this.choice = next;
    this.user.onChange();
    stopTracks(before);
    let stream: MediaTracks;
    try {
      const which = deviceId ? next : { facingMode: { exact: facingMode } };
      stream = await hosts.mediaStreams.openCamera(cameraConstraints(which));
    } catch (error) {
      log.warn('[call] camera flip failed:', error);
      if (!this.wants(next)) return;
      this.choice = choice;
      this.user.notice("Couldn't switch camera.");
      await this.open();
      return;
    }
    await this.take(stream, next);
  }

  private async take(stream: MediaTracks, choice: CameraChoice): Promise<void> {
    const [track] = stream.getVideoTracks();
    if (!this.wants(choice) || !track) {
      stopTracks(stream);
      if (this.wants(choice)) throw new Error('The camera gives no picture');
      return;
    }
    this.stream = stream;
    // Another app has taken the camera, or it was unplugged.
    track.addEventListener('ended', () => {
      if (this.stream === stream) this.toggle();
    });
    for (const change of ['mute', 'unmute'] as const) {
      track.addEventListener(change, () => this.user.onChange());
    }
    await this.user.send(track);
    if (this.stream === stream) this.isSent = true;
  }
}
