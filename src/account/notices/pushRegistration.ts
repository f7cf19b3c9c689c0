import { type Push, push } from '../../platform/push';
import { clearNotifKey, getOrCreateNotifKey } from './notifBlob';

/** Both functions return false if the frame didn't go out at once. */
interface PushServer {
  registerPushToken(token: string, deviceId?: string, notifKey?: string): boolean;
  unregisterPushToken(token: string): boolean;
}

/** Tells the server how to reach this device while the app is closed. */
export function createPushRegistration(server: PushServer, service: Push = push) {
  let isSignedIn = false;
  let isAsking = false;
  let registered: string | null = null;
  let isReachable = false;
  /** Rises with each sign-out. */
  let life = 0;

  const register = async () => {
    let own: number;
    do {
      own = life;
      const token = await service.getToken();
      const key = await getOrCreateNotifKey();
      if (own === life) {
        registered = token;
        isReachable = server.registerPushToken(token, undefined, key ?? undefined);
      }
      // Somebody else may have signed in meanwhile: the last person's token and key are no longer good.
    } while (isSignedIn && own !== life);
  };

  const signedOut = () => {
    life++;
    isSignedIn = false;
    if (registered) server.unregisterPushToken(registered);
    registered = null;
    isReachable = false;
    // The server may never hear of it, and would go on to send this phone what is meant for the last person.
    service.endTokens().catch(() => {});
  };

  /**
   * To be called on each connection that the server accepts: the token may have changed, and what was written to the last
   * connection may be lost.
   */
  const connected = async (): Promise<void> => {
    isSignedIn = true;
    if (isAsking) return;
    isAsking = true;
    // Without a token, the next connection tries again.
    await register().catch(() => {});
    isAsking = false;
  };

  return {
    /** Whether the server can reach this device while the app is closed. */
    isReachable: () => isReachable,
    connected,
    /** Registers the phone each time the person allows notifications. Returns the function that ends it. */
    followPermission: (): (() => void) =>
      service.onAllowed(() => {
        if (isSignedIn) void connected();
      }),
    signedOut,
    /** To be called before a sign-out, while the connection still belongs to the account. */
    unregisterNow(): void {
      signedOut();
      void clearNotifKey();
    },
  };
}
