// Push messages come through Firebase Cloud Messaging, by which servers reach all kinds of phones. Chrome on Android
// hands them to the app's service worker, also while the app is closed.

import { whenIdle } from '../idle';
import { NotAvailable } from '../notAvailable';
import { workerRegistration } from '../serviceWorker/registration';
import { notePending } from '../storage/pendingWork';
import { notifications } from './notifications';
import { pushProject } from './pushProject';

export interface Push {
  /**
   * The name by which the server reaches this device. Rejects as long as the person doesn't allow notifications, and
   * where no push service can be reached.
   */
  getToken(): Promise<string>;
  /** Calls the listener each time the person allows notifications. Forbidding them has ended the token before. */
  onAllowed(listener: () => void): () => void;
  /** Makes all tokens of this device invalid, also without a connection. */
  endTokens(): Promise<void>;
}

async function endTokens(): Promise<void> {
  // Without a worker there are none. The sign-in screen calls this, too, and must not wait for one to load.
  const registration = await navigator.serviceWorker?.getRegistration();
  const subscription = await registration?.pushManager?.getSubscription();
  await subscription?.unsubscribe();
}

export const push: Push = {
  async getToken() {
    // A private window has no push service, and logs an error for the attempt, but never allows notifications.
    if (!pushProject || notifications.permission() !== 'granted') throw new NotAvailable('Push');
    // By this line, a build without push messages leaves out the code for them.
    if (!import.meta.env.VITE_PUSH_PROJECT) throw new NotAvailable('Push');
    await whenIdle();
    const registration = await workerRegistration();
    if (!registration?.pushManager) throw new NotAvailable('Push');
    const { vapidKey, ...settings } = pushProject;
    const subscribed = registration.pushManager.subscribe({
      userVisibleOnly: true,
      applicationServerKey: vapidKey,
    });
    // The browser keeps to the key of an earlier build, by which the server no longer reaches it.
    await subscribed.catch((error) => (error.name === 'InvalidStateError' ? endTokens() : undefined));
    const [{ initializeApp }, { getMessaging, getToken }] = await Promise.all([
      import('@firebase/app'),
      import('@firebase/messaging'),
    ]);
    const messaging = getMessaging(initializeApp(settings));
    return getToken(messaging, { vapidKey, serviceWorkerRegistration: registration });
  },
  onAllowed: (listener) => (pushProject ? notifications.onAllowed(listener) : () => {}),
  endTokens: () => (pushProject ? notePending(endTokens()) : Promise.resolve()),
};
