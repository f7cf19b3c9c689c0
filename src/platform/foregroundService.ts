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

/** A page goes on by itself for as long as it has connections, and no notice would change that. */
export const foregroundService: ForegroundService = {
  show: async () => {},
  stop: async () => {},
};
