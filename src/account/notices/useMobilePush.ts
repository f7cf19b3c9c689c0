import { useCallback, useEffect, useRef, useState } from 'react';
import { clearNotifKey, getOrCreateNotifKey } from './notifBlob';
import { getFcmToken, onFcmTokenRefresh, subscribeForegroundMessages } from './push';

export interface MobilePushOptions {
  readonly authed: boolean;
  register(token: string, deviceId?: string, notifKey?: string): boolean;
  unregister(token: string): boolean;
}

function usePushToken(): string | null {
  const [token, setToken] = useState<string | null>(null);
  useEffect(() => {
    let gone = false;
    const stopMessages = subscribeForegroundMessages();
    const stopRefresh = onFcmTokenRefresh(setToken);
    void getFcmToken().then((first) => {
      // A refreshed token is the newer one.
      if (first && !gone) setToken((known) => known ?? first);
    });
    return () => {
      gone = true;
      stopMessages();
      stopRefresh();
    };
  }, []);
  return token;
}

/** Tells the server how to reach this device while the app is closed. */
export function useMobilePush({ authed, register, unregister }: MobilePushOptions) {
  const token = usePushToken();
  const registered = useRef<string | null>(null);
  /** Ends a registration that still waits for its key. */
  const drop = useRef(() => {});

  useEffect(() => {
    if (authed && token) {
      let dropped = false;
      drop.current = () => {
        dropped = true;
      };
      void getOrCreateNotifKey().then((key) => {
        if (dropped) return;
        register(token, undefined, key ?? undefined);
        registered.current = token;
      });
      return () => drop.current();
    }
    if (!authed && registered.current) {
      unregister(registered.current);
      registered.current = null;
    }
  }, [authed, token, register, unregister]);

  /** To be called before a sign-out, while the connection still belongs to the account. */
  const unregisterNow = useCallback(() => {
    drop.current();
    const known = registered.current ?? token;
    registered.current = null;
    if (known) unregister(known);
    void clearNotifKey();
  }, [token, unregister]);

  return { unregisterNow };
}
