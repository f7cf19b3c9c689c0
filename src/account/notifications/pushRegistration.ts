import { type Push, push } from '../../platform/notifications/pushSubscription';
import { clearNotifKey, getOrCreateNotifKey } from './notifBlob';

interface PushServer {
  registerPushToken(token: string, deviceId?: string, notifKey?: string): void;
  unregisterPushToken(token: string): void;
}

/** Tells the server how to reach this device while the app is closed. */
export function createPushRegistration(server: PushServer, service: Push = push) {
  /** Another object for each sign-in; null while nobody is signed in. */
  let signIn: object | null = null;
  /** The token that the server has got last. */
  let registered: string | null = null;

  /**
   * To be called on each connection that the server accepts: the token may have changed, and what was written to the last
   * connection may be lost.
   */
  const connected = async (): Promise<void> => {
    signIn ??= {};
    const own = signIn;
    try {
      const token = await service.getToken();
      const key = await getOrCreateNotifKey();
      if (own !== signIn) return;
      registered = token;
      server.registerPushToken(token, undefined, key ?? undefined);
    } catch {
      // Without a token, the next connection tries again.
    }
  };

  const signedOut = () => {
    signIn = null;
    if (registered) server.unregisterPushToken(registered);
    registered = null;
    // The server may never hear of it, and would go on to send this phone what is meant for the last person.
    service.endTokens().catch(() => {});
  };

  return {
    connected,
    /** Registers the phone each time the person allows notifications. Returns the function that ends it. */
    followPermission: (): (() => void) =>
      service.onAllowed(() => {
        if (signIn) void connected();
      }),
    signedOut,
    /** To be called before a sign-out, while the connection still belongs to the account. */
    unregisterNow(): void {
      signedOut();
      void clearNotifKey();
    },
  };
}
