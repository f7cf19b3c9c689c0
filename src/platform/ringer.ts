// The phone's own ringing. While a page is open it rings by itself, and `ringer` is null. While the app is closed, its
// service worker rings with a notification.
import { notifications } from './notifications';
import { notePending } from './pendingWork';

export type RingerEvent = 'onAnswer' | 'onDecline' | 'onRingStart' | 'onRingStop';

/** The system's own ringing screen for incoming calls. */
export interface Ringer {
  showIncomingCall(
    name: string | null,
    tag: string | null,
    nonce: string | null,
    url: string | null,
    joinToken: string | null,
  ): void;
  /** Null ends whatever rings. */
  cancel(tag: string | null): void;
  isRinging(): boolean;
  canUseFullScreenIntent(): boolean;
  openFullScreenIntentSettings(): void;
  addListener(event: RingerEvent, listener: () => void): () => void;
}

/** The notification of a ringing call, which the app's page takes over and removes. */
export const RINGING = 'ringing';

const RING_EVERY_MS = 4000;
const RING_FOR_MS = 40_000;
const TITLE = 'Incoming call';

/** Not one that is left of an earlier call, during which the system ended the browser. */
const standing = async () =>
  (await notifications.displayed()).find(
    ({ id, shownAt }) => id === RINGING && Date.now() - shownAt < RING_FOR_MS,
  );

function createNotificationRinger(): Ringer {
  let ringing: { readonly tag: string | null } | null = null;

  async function ring(own: object, decline: { url: string; body: object } | undefined) {
    // A hidden page that is still connected has told of the call already, and by the caller's name.
    if (await standing()) return;
    for (let passed = 0; ringing === own && passed < RING_FOR_MS; passed += RING_EVERY_MS) {
      // The person has swiped it away, or the app has taken over.
      if (passed && (await standing())?.title !== TITLE) return;
      await notifications.display({
        id: RINGING,
        channelId: 'calls-v1',
        title: TITLE,
        body: 'Tap to see who is calling',
        ongoing: true,
        ...(decline && { decline, actions: [{ title: 'Decline', pressActionId: 'decline' }] }),
      });
      await new Promise((resolve) => setTimeout(resolve, RING_EVERY_MS));
    }
    if (ringing === own) await notifications.cancel(RINGING);
  }

  return {
    showIncomingCall(_name, tag, nonce, url, token) {
      const own = { tag };
      ringing = own;
      void notePending(ring(own, nonce && url ? { url, body: { nonce, token } } : undefined));
    },
    cancel(tag) {
      if (tag && ringing && ringing.tag !== tag) return;
      ringing = null;
      void notePending(notifications.cancel(RINGING));
    },
    isRinging: () => ringing !== null,
    canUseFullScreenIntent: () => true,
    openFullScreenIntentSettings() {},
    addListener: () => () => {},
  };
}

export const ringer: Ringer | null = 'clients' in globalThis ? createNotificationRinger() : null;
