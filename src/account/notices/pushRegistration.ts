import { clearNotifKey, getOrCreateNotifKey } from './notifBlob';
import { getFcmToken, onFcmTokenRefresh, subscribeForegroundMessages } from './push';

/** Both functions return false if the frame didn't go out at once. */
interface PushServer {
  registerPushToken(token: string, deviceId?: string, notifKey?: string): boolean;
  unregisterPushToken(token: string): boolean;
}

/** Tells the server how to reach this device while the app is closed. */
export function createPushRegistration(server: PushServer) {
  let signedIn = false;
  let token: string | null = null;
  let registered: string | null = null;
  /** Rises to cancel a registration that still waits for its key. */
  let life = 0;

  const register = async () => {
    life++;
    const own = life;
    if (!signedIn || !token) return;
    const asked = token;
    const key = await getOrCreateNotifKey();
    if (own !== life) return;
    server.registerPushToken(asked, undefined, key ?? undefined);
    registered = asked;
  };
  const setToken = (next: string) => {
    if (next === token) return;
    token = next;
    void register();
  };

  return {
    start(): () => void {
      const stopMessages = subscribeForegroundMessages();
      const stopRefresh = onFcmTokenRefresh(setToken);
      void getFcmToken().then((first) => {
        // A token refreshed meanwhile is newer than this one.
        if (first && !token) setToken(first);
      });
      return () => {
        life++;
        stopMessages();
        stopRefresh();
      };
    },
    setSignedIn(next: boolean): void {
      if (next === signedIn) return;
      signedIn = next;
      void register();
      if (signedIn || !registered) return;
      server.unregisterPushToken(registered);
      registered = null;
    },
    /** To be called before a sign-out, while the connection still belongs to the account. */
    unregisterNow(): void {
      life++;
      const known = registered ?? token;
      registered = null;
      if (known) server.unregisterPushToken(known);
      void clearNotifKey();
    },
  };
}
