// Rings in the service worker, while no page of the app is in front. A browser lets it ring only with notifications.
import { notifications, RINGING } from './notifications';
import { notePending } from './pendingWork';
import type { Ringer } from './ringer';

const RING_EVERY_MS = 4000;
/** No caller waits longer. Chrome gives a worker 90 seconds for a push message. */
const RING_FOR_MS = 60_000;
const TITLE = 'Incoming call';

interface Ring {
  readonly callTag: string;
  readonly decline: { readonly url: string; readonly body: object } | undefined;
}

function createNotificationRinger(): Ringer {
  let ringing: Ring | null = null;

  const shown = async () => (await notifications.displayed()).find(({ id }) => id === RINGING);

  async function ring(own: Ring): Promise<void> {
    // A hidden page may have been first: it rings by itself, and tells who is calling. The notification of another call
    // is only a left one, from when the system ended the browser while it rang.
    if ((await shown())?.callTag === own.callTag) return;
    for (let passed = 0; passed < RING_FOR_MS; passed += RING_EVERY_MS) {
      if (ringing !== own) return;
      await notifications.display({
        id: RINGING,
        channelId: 'calls-v1',
        title: TITLE,
        body: 'Tap to see who is calling',
        callTag: own.callTag,
        ongoing: true,
        isReminder: passed > 0,
        decline: own.decline,
        actions: own.decline ? [{ title: 'Decline', pressActionId: 'decline' }] : [],
      });
      await new Promise((resolve) => setTimeout(resolve, RING_EVERY_MS));
      // The person has pressed it or swiped it away, or a page has taken over.
      if ((await shown())?.title !== TITLE) return;
    }
    if (ringing === own) await notifications.cancel(RINGING);
  }

  return {
    showIncomingCall(_name, tag, nonce, url, token) {
      const own: Ring = {
        callTag: tag ?? '',
        decline: nonce && url ? { url, body: { nonce, token } } : undefined,
      };
      ringing = own;
      void notePending(ring(own).catch(() => {}));
    },
    cancel(tag) {
      const end = async () => {
        if (!tag || (await shown())?.callTag === tag) await notifications.cancel(RINGING);
      };
      if (!tag || ringing?.callTag === tag) ringing = null;
      void notePending(end().catch(() => {}));
    },
    isRinging: () => ringing !== null,
    canUseFullScreenIntent: () => true,
    openFullScreenIntentSettings() {},
    addListener: () => () => {},
  };
}

export const ringer: Ringer = createNotificationRinger();
