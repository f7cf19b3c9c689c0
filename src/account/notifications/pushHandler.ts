// Handles what the server sends while the app is closed or in the background. All of it must work without a screen.
import { cancelIncomingCallNotification, displayIncomingCallNotification } from '../../calls/callNotify';
import { systemClock } from '../../platform/clock';
import { log } from '../../platform/log';
import { callInPage } from '../../platform/notifications/callInPage';
import { isAppInFront } from '../../platform/serviceWorker/workerScope';
import { secureStore } from '../../platform/storage/secureStore';
import { coverSpoilers } from '../../vocabulary/chat/spoilers';
import { createOpQueue } from '../../vocabulary/opQueue';
import { createPrefs } from '../prefs';
import { createMutes, isMutedIn } from './mutes';
import { decryptNotifBlob } from './notifBlob';
import {
  cancelMessageNotification,
  displayEventNotification,
  displayGenericEventNotification,
  displayGenericMessageNotification,
  displayGenericTimeNotification,
  displayMessageNotification,
  displayTimeNotification,
} from './notificationDisplay';
import { muteKeyOf, type NotificationTag } from './notificationTags';
import { noticeAsksToDecide } from './timeNoticeTexts';

export type PushKind = 'call' | 'dismiss' | 'msg' | 'msg-clear' | 'event' | 'time';

/** The data of a push message; the names are those of the format. */
interface PushData {
  /** A `PushKind`, or one of a newer server. */
  readonly t?: string;
  /** The tag of a call. */
  readonly c?: string;
  /** Lets the person decline the call without opening the app. */
  readonly d?: string;
  /** A sealed notification. */
  readonly n?: string;
}

/** Read from the store, since the app itself may not be running. */
const [prefs, mutes] = [createPrefs(secureStore), createMutes(secureStore, systemClock)];

async function isMuted(tag: NotificationTag): Promise<boolean> {
  const muteKey = muteKeyOf(tag);
  return muteKey !== null && isMutedIn(await mutes.stored(), muteKey);
}

/** These only remove notifications; all others tell the person of something. */
const REMOVING: ReadonlySet<string> = new Set<PushKind>(['dismiss', 'msg-clear']);

const opened = async ({ n }: PushData) => (n ? decryptNotifBlob(n) : null);

const HANDLERS: Readonly<Record<PushKind, (message: PushData) => unknown>> = {
  async call({ c, d }) {
    if (!(await callInPage.get())) await displayIncomingCallNotification(c, d);
  },
  dismiss: ({ c }) => cancelIncomingCallNotification(c),
  async msg(message) {
    if (!(await prefs.stored()).messageNotifications) return;
    const news = await opened(message);
    if (!news) await displayGenericMessageNotification();
    else if (!(await isMuted(news.c)))
      await displayMessageNotification(news.c, news.t, coverSpoilers(news.b));
  },
  async 'msg-clear'(message) {
    const news = await opened(message);
    if (news) await cancelMessageNotification(news.c);
  },
  async event(message) {
    const news = await opened(message);
    if (!news) await displayGenericEventNotification();
    else if (!(await isMuted(news.c))) await displayEventNotification(news.c, news.t, news.b);
  },
  async time(message) {
    const news = await opened(message);
    if (news) await displayTimeNotification(news.c, news.t, news.b, noticeAsksToDecide(news.k));
    else await displayGenericTimeNotification();
  },
};

async function handle(message: PushData): Promise<void> {
  const { t: kind } = message;
  if (!kind) return;
  if (!Object.hasOwn(HANDLERS, kind)) {
    log.warn(`[push] unknown wake kind "${kind}" — this build cannot act on it`);
    return;
  }
  // The open app tells of everything itself.
  if (REMOVING.has(kind) || !(await isAppInFront())) await HANDLERS[kind as PushKind](message);
}

/** A phone that was offline gets a call and its end at once, and the end must not overtake the call. */
const { run: inOrder } = createOpQueue((error) => log.warn('[push] a message was not shown', error));

/** Resolves once everything that the message asks for is done. */
export const handlePushMessage = (message: PushData): Promise<void> => inOrder(() => handle(message));
