import { log } from '../../platform/log';
import {
  type CameraConstraints,
  type Lens,
  type MediaStreams,
  type MediaTrack,
  type MediaTracks,
  stopTracks,
} from '../../platform/mediaStreams';
import type { Permissions } from '../../platform/permissions';
import { firstVideoTrackId } from '../callTiles';
import type { CallState } from './types';

export const CAMERA_CAPTURE = { width: 640, height: 480, frameRate: 24 };

export const cameraConstraints = (facingMode: CameraConstraints['facingMode']): CameraConstraints => ({
  ...(facingMode ? { facingMode } : {}),
  width: { ideal: CAMERA_CAPTURE.width },
  height: { ideal: CAMERA_CAPTURE.height },
  frameRate: { ideal: CAMERA_CAPTURE.frameRate },
});

export const flipFacing = (facing: Lens): Lens => (facing === 'user' ? 'environment' : 'user');

export interface CallCameraHosts {
  readonly mediaStreams: Pick<MediaStreams, 'openCamera'>;
  readonly permissions: Pick<Permissions, 'request'>;
}

interface CameraUser {
  /** Puts the track, or nothing, on the way to the others; settles when they all have it. */
  send(track: MediaTrack | null): Promise<void>;
  notice(text: string): void;
  /** Something about it has changed. */
  onChange(): void;
}

type Shown = Pick<CallState, 'cameraOn' | 'cameraFacing' | 'cameraStream' | 'cameraTrackId'>;

/** The camera of a call. The button says what is wanted; what is under way when it changes gives in. */
export class CallCamera {
  private isWanted = false;
  private isBusy = false;
  private facing: Lens = 'user';
  private stream: MediaTracks | null = null;
  private isSent = false;

  constructor(
    private readonly hosts: CallCameraHosts,
    private readonly user: CameraUser,
  ) {}

  get shown(): Shown {
    const stream = this.isSent ? this.stream : null;
    return {
      cameraOn: stream !== null,
      cameraFacing: this.facing,
      cameraStream: stream,
      cameraTrackId: firstVideoTrackId(stream),
    };
  }

  /** Nobody else can use it now. */
  get isTaken(): boolean {
    return this.isBusy || this.stream !== null;
  }

  readonly toggle = (): void => {
    if (this.isWanted) this.stop();
    else this.start();
  };

  /** `isAsked`: the person accepted a video call, and did not press the camera's own button. */
  start(isAsked = false): void {
    this.isWanted = true;
    if (!this.isBusy && !this.stream) void this.work(() => this.open(isAsked));
  }

  /** Back to how each call begins. */
  reset(): void {
    this.facing = 'user';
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

  /** One thing at a time: many phones open no second camera beside the first. */
  private async work(step: () => Promise<void>): Promise<void> {
    this.isBusy = true;
    this.user.onChange();
    try {
      await step();
    } catch (error) {
      log.warn('[call] camera failed:', error);
      if (this.isWanted) this.user.notice("Couldn't start the camera.");
      this.stop();
    }
    this.isBusy = false;
    this.user.onChange();
    // It was turned off and on again meanwhile.
    if (this.isWanted && !this.stream) this.start();
  }

  private async open(isAsked: boolean): Promise<void> {
    const answer = await this.hosts.permissions.request('CAMERA');
    if (!this.isWanted) return;
    if (answer !== 'granted') {
      this.isWanted = false;
      this.user.notice(
        isAsked && answer === 'denied'
          ? 'Your camera is off — tap the camera button to turn it on.'
          : 'Camera permission is off — enable it in Android settings.',
      );
      return;
    }
    await this.take(await this.hosts.mediaStreams.openCamera(cameraConstraints(this.facing)));
  }

  private async turn(before: MediaTracks): Promise<void> {
    const facing = this.facing;
    this.facing = flipFacing(facing);
    this.user.onChange();
    stopTracks(before);
    let next: MediaTracks;
    try {
      next = await this.hosts.mediaStreams.openCamera(cameraConstraints({ exact: this.facing }));
    } catch (error) {
      log.warn('[call] camera flip failed:', error);
      if (!this.isWanted) return;
      this.facing = facing;
      this.user.notice("Couldn't switch camera.");
      next = await this.hosts.mediaStreams.openCamera(cameraConstraints(facing));
    }
    await this.take(next);
  }

  private async take(stream: MediaTracks): Promise<void> {
    const [track] = stream.getVideoTracks();
    if (!this.isWanted || !track) {
      stopTracks(stream);
      if (this.isWanted) throw new Error('The camera gives no picture');
      return;
    }
    this.stream = stream;
    // Another app has taken it, or it was unplugged.
    track.addEventListener('ended', () => {
      if (this.stream === stream) this.toggle();
    });
    await this.user.send(track);
    if (this.stream === stream) this.isSent = true;
  }
}
