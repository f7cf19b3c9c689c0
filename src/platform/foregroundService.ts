import { keepAwake } from './screen/keepAwake';

/** What the person reads while the app goes on without being in front. */
interface ForegroundNotice {
  readonly id: string;
  readonly channel: { readonly id: string; readonly name: string };
  readonly title: string;
  readonly body: string;
  /** The devices that the app uses meanwhile. */
  readonly devices?: readonly ('microphone' | 'camera')[];
}

/** Keeps the app, and the device, at work when another app comes to the front. There is one for the whole app. */
export interface ForegroundService {
  /** Takes the place of the notice shown before; rejects when the system doesn't let the app go on. */
  show(notice: ForegroundNotice): Promise<void>;
  stop(): Promise<void>;
}

const AWAKE_TAG = 'foreground-service';

/**
 * A page needs no notice to go on, but phones freeze it a minute after their screen has turned off. So the screen stays
 * on, except for calls: a page that uses the microphone or the camera isn't frozen.
 */
export const foregroundService: ForegroundService = {
  async show({ devices = [] }) {
    if (devices.length === 0) keepAwake.activate(AWAKE_TAG);
  },
  async stop() {
    keepAwake.deactivate(AWAKE_TAG);
  },
};
