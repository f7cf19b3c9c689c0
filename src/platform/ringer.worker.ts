// Rings in the service worker, while no page of the app is in front. A browser lets it ring only with notifications.
import { notifications, RINGING } from './notifications';
import { notePending } from './pendingWork';
import type { Ringer } from './ringer';

const RING_EVERY_MS = 4000;
/** No caller waits longer. Chrome gives a worker 90 seconds for a push message. */
const RING_FOR_MS = 60_000;

interface Ring {
  readonly callTag: string;
  readonly decline: { readonly url: string; readonly body: object } | undefined;
}

function createNotificationRinger(): Ringer {
  let ringing: Ring | null = null;
  /** Calls whose end came before them: push messages may overtake one another. */
  const endedFirst = new Set<string>();

  async function ring(own: Ring): Promise<void> {
    const [title, body] = ['Incoming call', 'Tap to see who is calling'];
    const content = { id: RINGING, channelId: 'calls-v1', title, body, ongoing: true, ...own };
    for (let passed = 0; passed < RING_FOR_MS; passed += RING_EVERY_MS) {
      const goesOn = await notifications.display(content, (told) => {
        // The notification of another call is left from when the system ended the browser while it rang.
        const isTold = told?.callTag === own.callTag;
        // The person has pressed it or swiped it away, or the app is in front and rings by itself.
        if (ringing !== own || (passed > 0 && !isTold)) return null;
        // A hidden page tells of the call, too, and knows who is calling.
        return isTold ? { title: told.title, body: told.body } : {};
      });
      if (!goesOn) return;
      await new Promise((resolve) => setTimeout(resolve, RING_EVERY_MS));
    }
    if (ringing === own) await notifications.cancel(RINGING);
  }

  return {
    showIncomingCall(_name, tag, nonce, url, token) {
      if (tag && endedFirst.delete(tag)) return;
      const own: Ring = {
        callTag: tag ?? '',
        decline: nonce && url ? { url, body: { nonce, token } } : undefined,
      };
      ringing = own;
      void notePending(ring(own).catch(() => {}));
    },
    cancel(tag) {
      const end = async () => {
        const shown = (await notifications.displayed()).find(({ id }) => id === RINGING);
        if (!tag || shown?.callTag === tag) await notifications.cancel(RINGING);
      };
      if (!tag || ringing?.callTag === tag) ringing = null;
      else endedFirst.add(tag);
      void notePending(end().catch(() => {}));
    },
    isRinging: () => ringing !== null,
    canUseFullScreenIntent: () => true,
    openFullScreenIntentSettings() {},
    addListener: () => () => {},
  };
}

export const ringer: Ringer = createNotificationRinger();
