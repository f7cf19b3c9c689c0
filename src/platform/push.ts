// For a native app only: in a browser no push service reaches the app, and `push.available` is false.
import { notAvailable } from './notAvailable';

interface PushMessage {
  data: Readonly<Record<string, string>>;
}

export interface Push {
  /** Whether the server can reach this device while the app is closed. */
  readonly available: boolean;
  /** Rejects where no push service reaches the app; then there is nothing to register. */
  getToken(): Promise<string>;
  onTokenRefresh(listener: (token: string) => void): () => void;
  /** May run without any screen; the system waits for its promise. */
  setBackgroundHandler(handler: (message: PushMessage) => Promise<void>): void;
  onForegroundMessage(listener: (message: PushMessage) => void): () => void;
}

export const push: Push = {
  available: false,
  getToken: notAvailable('Push'),
  onTokenRefresh: () => () => {},
  setBackgroundHandler: () => {},
  onForegroundMessage: () => () => {},
};
