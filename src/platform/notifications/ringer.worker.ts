// Rings in the service worker, while no page of the app is in front. A browser lets it ring only with notifications.

import { notePending } from '../storage/pendingWork';
import { notifications, RINGING } from './notifications';
import type { Ringer } from './ringer';

const RING_EVERY_MS = 4000;
/** No caller waits longer. Chrome gives a worker 90 seconds for a push message. */
const RING_FOR_MS = 60_000;
/** Push messages may overtake one another by so much. */
const OVERTAKEN_MS = 5000;

interface Ring {
  readonly callTag: string;
  readonly decline: { readonly url: string; readonly body: object } | undefined;
}

function createNotificationRinger(): Ringer {
  let ringing: Ring | null = null;
  /** Until when the push messages of each call change nothing. */
  const settledUntil = new Map<string, number>();

  async function ring(own: Ring): Promise<void> {
    const [title, body] = ['Incoming call', 'Tap to see who is calling'];
    const content = { id: RINGING, channelId: 'calls-v1', title, body, ongoing: true, ...own };
    // By the clock, since the system may have stopped all of this for a while.
    const until = Date.now() + RING_FOR_MS;
    for (let isFirst = true; Date.now() < until; isFirst = false) {
      const goesOn = await notifications.display(content, (told) => {
        // The notification of another call is left from when the system ended the browser while it rang.
        const isTold = told?.callTag === own.callTag;
        // The person has pressed it or swiped it away, or the app is in front and rings by itself.
        if (ringing !== own || (!isFirst && !isTold)) return null;
        if (!isTold) return {};
        // A hidden page tells of the call, too, and knows who is calling. It may have made a sound just now.
        const { title, body, at = 0 } = told;
        return { title, body, silent: isFirst && Date.now() - at < RING_EVERY_MS };
      });
      if (!goesOn) return;
      await new Promise((resolve) => setTimeout(resolve, RING_EVERY_MS));
    }
    if (ringing === own) await notifications.cancel(RINGING);
  }

  return {
    showIncomingCall(_name, tag, nonce, url, token) {
      if (tag && Date.now() < (settledUntil.get(tag) ?? 0)) return;
      // Servers repeat the push message of a call that rings on, since each lets the worker run for some more seconds.
      if (tag) settledUntil.set(tag, Number.POSITIVE_INFINITY);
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
      // Another caller, whom this call has interrupted, may still be waiting: the next push message lets the phone ring on.
      if (tag && ringing?.callTag === tag) settledUntil.clear();
      // Its own caller may ring once more.
      if (tag) settledUntil.set(tag, Date.now() + OVERTAKEN_MS);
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
