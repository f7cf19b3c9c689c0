// Shows the app's notifications, without repeating any, and removes them. Calls and file transfers have notifications
// of their own.
//
// A hidden page and its service worker both hear of the same news, the slower one perhaps minutes later. So each looks
// at what stands there already. The page also remembers when the worker has shown something, since the person may have
// swiped it away. The worker knows a message only by its words: in doubt, it tells twice rather than never.
import { type Cancel, type Clock, systemClock } from '../../platform/clock';
import {
  type NotificationContent,
  type Notifications,
  notifications,
  RINGING,
  type ShownNotification,
} from '../../platform/notifications/notifications';
import { EVENT_FIRE_COOLDOWN_SEC } from '../../vocabulary/limits';
import { createOpQueue } from '../../vocabulary/opQueue';
import { escapeNotifText } from '../../vocabulary/people/noticeTexts';
import { oneLine } from '../../vocabulary/text';
import { inWordOrder } from '../../vocabulary/wordOrder';
import type { NotificationTag } from './notificationTags';

const MESSAGES = { id: 'messages-v2', name: 'Messages' };
const EVENTS = { id: 'events-v1', name: 'Events' };
const CALLS = { id: 'calls-v1', name: 'Calls' };
const TIME = { id: 'time-v1', name: 'Time off and hours' };
/** The message channel of earlier versions. */
const OLD_MESSAGES = 'messages';

const CHANNELS: ReadonlySet<string> = new Set([MESSAGES.id, OLD_MESSAGES, EVENTS.id, TIME.id, CALLS.id]);

const SECRET_DEVICES = 'secret-devices';
const TIME_GENERIC = 'time-generic';

/** On a single line: a second one could pretend to come from somebody else. */
const noticeLine = (text: string) => escapeNotifText(oneLine(text));

const MESSAGE_RESHOW_MS = 30_000;
const MESSAGE_DEBOUNCE_MS = 1500;
/** After a flight, all messages of a conversation arrive at once, and one sound is enough. */
const AT_ONCE_MS = 5000;
/** A new message that bears an older time came late, or the clocks of phone and server differ. */
const LOOKS_OLD_MS = 10_000;
/** By how much a page may hear later than the service worker: its line may stall, or the system stop it. */
const HEARD_LATE_MS = 600_000;
/** Shorter than the server's own pause, so that clocks which differ a little swallow no event. */
const EVENT_WINDOW_MS = EVENT_FIRE_COOLDOWN_SEC * 1000 * 0.8;
const TIME_NOTICE_DEDUPE_MS = 600_000;

const DECIDE_ACTIONS = [
  { title: 'Decline', pressActionId: 'decline' },
  { title: 'Approve', pressActionId: 'approve' },
] as const;

interface Alert {
  readonly id: string;
  readonly title: string;
  readonly body: string;
}

export interface MessageNews extends Omit<Alert, 'id'> {
  /** The message that the notification shows: an edit changes the notification, a deletion removes it. */
  readonly messageId?: string | undefined;
  /** By the server's clock. */
  readonly sentAt?: number | undefined;
}

interface Telling extends Partial<NotificationContent> {
  /** How long the same text is no news while it stands there. */
  readonly windowMs: number;
  /** Absent for news that bears no time. */
  readonly sentAt?: number | undefined;
  /** The texts that it makes out of date. Absent for a push message, which may itself be out of date. */
  readonly older?: readonly string[];
}

const textShownBy = ({ title, body }: ShownNotification) => `${title}\n${body}`;
/** The text that the alert's notification will show. */
const textOf = ({ title, body }: Alert) => `${noticeLine(title)}\n${noticeLine(body)}`;

interface ShownAlert extends Alert {
  readonly at: number;
}

interface DelayedAlert {
  readonly messageId?: string | undefined;
  /** What the notification would have said, had nothing newer followed at once. */
  readonly older: readonly string[];
  readonly stop: Cancel;
}

export type TimeNoticeRecords = Map<NotificationTag, { readonly title: string; readonly at: number }>;

/** Whether the same notice was shown a short while ago; if not, it is added to the records. */
export function isDuplicateTimeNotice(
  records: TimeNoticeRecords,
  tag: NotificationTag,
  title: string,
  at: number,
): boolean {
  for (const [old, record] of records) if (at - record.at > TIME_NOTICE_DEDUPE_MS) records.delete(old);
  if (records.get(tag)?.title === title) return true;
  records.set(tag, { title, at });
  return false;
}

/** None of the operations fails: what the system refuses is not shown. */
export function createNotificationDisplay(system: Notifications, clock: Clock) {
  /** When the service worker has shown each notification, newest last. */
  const shownByWorker = new Map<string, readonly number[]>();
  const workerTimes = (id: string) =>
    (shownByWorker.get(id) ?? []).filter((at) => clock.now() - at < HEARD_LATE_MS);
  system.onShownByWorker(({ id, at = 0 }) => shownByWorker.set(id, [...workerTimes(id), at]));
  /** For news that bears no time: each telling of the worker counts for one hearing of the page. */
  const takeTelling = (id: string): boolean => {
    const [told, ...left] = workerTimes(id);
    shownByWorker.set(id, left);
    return told !== undefined;
  };
  const events = new Map<string, ShownAlert>();
  const timeNotices: TimeNoticeRecords = new Map();
  const delayed = new Map<NotificationTag, DelayedAlert>();
  /** The message that each notification shows, or will show in a moment. */
  const shows = new Map<NotificationTag, string | undefined>();
  /** Whether a call rings, as far as the page has heard. */
  let isRinging = false;
  let oldChannelDeleted = false;
  // One after another, so that a cancel never comes before the display it is meant for.
  const { run } = createOpQueue(() => {});

  async function display(
    channel: typeof MESSAGES,
    { id, title, body }: Alert,
    more: Partial<NotificationContent> = {},
    revise?: Parameters<Notifications['display']>[1],
  ): Promise<void> {
    if (channel === MESSAGES && !oldChannelDeleted) {
      oldChannelDeleted = true;
      await system.deleteChannel(OLD_MESSAGES).catch(() => {});
    }
    await system.createChannel(channel);
    const texts = { title: noticeLine(title), body: noticeLine(body) };
    await system.display({ id, channelId: channel.id, ...texts, at: clock.now(), ...more }, revise);
  }

  /** Shows it unless the person was told of it already; with a sound unless the last one was a moment ago. */
  const tell = (channel: typeof MESSAGES, alert: Alert, { windowMs, sentAt, older, ...more }: Telling) => {
    // Page and server may word the rest of a time notice differently.
    const text = channel === TIME ? noticeLine(alert.title) : textOf(alert);
    return display(channel, alert, { ...more, standsFor: [...(older ?? []), text] }, (shown) => {
      const isTold =
        sentAt === undefined
          ? takeTelling(alert.id)
          : // The server's clock may be somewhat ahead of the phone's.
            workerTimes(alert.id).some((at) => at > sentAt - AT_ONCE_MS);
      const { at = 0, standsFor = [] } = shown ?? {};
      const age = clock.now() - at;
      const says = older ? shown?.body === noticeLine(alert.body) : standsFor.includes(text);
      if (shown ? says && (isTold || age < windowMs) : isTold) return null;
      const looksOld = sentAt !== undefined && clock.now() - sentAt > LOOKS_OLD_MS;
      // If the clocks differ, the person may not have been told: then the push message still makes its sound.
      return isTold && looksOld
        ? { silent: true, at, standsFor: [...standsFor, ...(older ?? [])] }
        : { silent: isTold || age < AT_ONCE_MS };
    });
  };

  const showMessage = (alert: Alert, more: Partial<Telling> = {}) =>
    run(() => tell(MESSAGES, alert, { windowMs: MESSAGE_RESHOW_MS, ...more }));

  /** Unlike a message, an event that was swiped away stays away. */
  const showEvent = (alert: Alert, windowMs = EVENT_WINDOW_MS) =>
    run(async () => {
      const last = events.get(alert.id);
      const repeats = last?.title === alert.title && last.body === alert.body;
      if (repeats && clock.now() - last.at < windowMs) return;
      await tell(EVENTS, alert, { windowMs });
      events.set(alert.id, { ...alert, at: clock.now() });
    });

  const stopDelayed = (tag: NotificationTag) => {
    delayed.get(tag)?.stop();
    delayed.delete(tag);
  };

  const stopAllDelayed = () => {
    for (const tag of [...delayed.keys()]) stopDelayed(tag);
  };

  const remove = (id: string) => {
    shownByWorker.delete(id);
    return system.cancel(id);
  };

  const cancelMessage = (id: string) => {
    stopDelayed(id);
    shows.delete(id);
    return run(() => remove(id));
  };

  const cancelShown = (matches: (shown: { id: string; channelId: string }) => boolean) =>
    run(async () => {
      shownByWorker.clear();
      const found = (await system.displayed()).filter((shown) => shown.id && matches(shown));
      await Promise.allSettled(found.map(({ id }) => system.cancel(id)));
    });

  /** Waits a moment, so that a burst from one conversation puts up one notification with the newest text. */
  const scheduleMessage = (id: NotificationTag, { title, body, messageId, sentAt }: MessageNews) => {
    const alert = { id, title, body };
    const older = delayed.get(id)?.older ?? [];
    stopDelayed(id);
    const show = () => {
      delayed.delete(id);
      shows.set(id, messageId);
      void showMessage(alert, { sentAt, older });
    };
    const stop = clock.setTimer(MESSAGE_DEBOUNCE_MS, show);
    delayed.set(id, { messageId, older: [...older, textOf(alert)], stop });
  };

  /** Replaces a notification without a sound, and only if it wasn't swiped away. */
  const replace = (alert: Alert) =>
    display(MESSAGES, alert, { silent: true }, (shown) => {
      if (!shown || shown.body === noticeLine(alert.body)) return null;
      const { at, standsFor = [] } = shown;
      return { at, standsFor: [...standsFor, textShownBy(shown), textOf(alert)] };
    });

  const showInPlace = (id: NotificationTag, news: MessageNews) => {
    shows.set(id, news.messageId);
    return run(() => replace({ ...news, id }));
  };

  /** For a message of which only the service worker may have told: it may also have told of something newer since. */
  const takeBack = (id: NotificationTag, text: string | undefined, news: MessageNews | undefined) =>
    run(async () => {
      const shown = (await system.displayed()).find((one) => one.id === id);
      if (!shown || textShownBy(shown) !== text) return;
      return news ? replace({ ...news, id }) : remove(id);
    });

  return {
    displayMessageNotification: (id: NotificationTag, title: string, body: string) =>
      showMessage({ id, title, body }),

    scheduleMessageNotification: scheduleMessage,

    /** Whether a notification shows that message, or is about to. */
    isMessageNotified: (messageId: string): boolean =>
      [...delayed.values()].some((one) => one.messageId === messageId) ||
      [...shows.values()].includes(messageId),

    /** For a deleted or edited message: its notification shows `news` instead, or goes. */
    replaceMessageNotification(staleId: string, news?: MessageNews): void {
      for (const [tag, { messageId, older }] of [...delayed]) {
        if (messageId !== staleId) continue;
        if (news && news.messageId !== shows.get(tag)) scheduleMessage(tag, news);
        else {
          stopDelayed(tag);
          void takeBack(tag, older.at(-1), news);
        }
      }
      for (const [tag, messageId] of shows) {
        if (messageId === staleId) void (news ? showInPlace(tag, news) : cancelMessage(tag));
      }
    },

    displayGenericMessageNotification: () =>
      showMessage({ id: 'msg-generic', title: 'Rozerivu', body: 'New message' }),

    displaySecretNudge: (title: string, body: string) => showMessage({ id: SECRET_DEVICES, title, body }),
    cancelSecretNudge: () => cancelMessage(SECRET_DEVICES),

    cancelMessageNotification: (tag: NotificationTag) => cancelMessage(tag),

    cancelMessageNotifications() {
      stopAllDelayed();
      shows.clear();
      return cancelShown(({ channelId }) => channelId === MESSAGES.id || channelId === OLD_MESSAGES);
    },

    /** For a call that rings where the phone has no ringer of its own. */
    displayRinging(name: string, line: string, callTag?: string) {
      isRinging = true;
      return run(() =>
        display(CALLS, { id: RINGING, title: name, body: line }, { callTag }, (shown) => {
          // A page that the system had stopped hears of an old call and its end at once.
          if (!isRinging) return null;
          // The service worker may have told of the call already, but doesn't know who is calling.
          const silent = callTag !== undefined && shown?.callTag === callTag;
          return { silent, decline: silent ? shown?.decline : undefined };
        }),
      );
    },
    cancelRinging() {
      isRinging = false;
      return run(() => system.cancel(RINGING));
    },

    displayEventNotification: (id: NotificationTag, title: string, body: string) =>
      showEvent({ id, title, body }),

    displayGenericEventNotification: () =>
      showEvent(
        {
          id: 'event-generic',
          title: 'Event starting',
          body: 'An event you are attending is starting now',
        },
        0,
      ),

    async displayTimeNotification(
      id: NotificationTag,
      title: string,
      body: string,
      asksToDecide = false,
    ): Promise<void> {
      if (isDuplicateTimeNotice(timeNotices, id, title, clock.now())) return;
      const alert = { id, title: inWordOrder(title), body: inWordOrder(body) };
      const more = asksToDecide ? { actions: DECIDE_ACTIONS } : {};
      await run(() => tell(TIME, alert, { windowMs: TIME_NOTICE_DEDUPE_MS, ...more }));
    },

    displayGenericTimeNotification: () =>
      run(() =>
        display(TIME, {
          id: TIME_GENERIC,
          title: 'Time off and hours',
          body: 'Something about a time off or hours request',
        }),
      ),

    /** Removes all notifications of an account, also those about to be shown. */
    clearNotifications() {
      stopAllDelayed();
      shows.clear();
      void run(() => {
        events.clear();
        timeNotices.clear();
      });
      return cancelShown(({ channelId }) => CHANNELS.has(channelId));
    },
  };
}

export const {
  displayMessageNotification,
  scheduleMessageNotification,
  isMessageNotified,
  replaceMessageNotification,
  displayGenericMessageNotification,
  displaySecretNudge,
  cancelSecretNudge,
  cancelMessageNotification,
  cancelMessageNotifications,
  displayRinging,
  cancelRinging,
  displayEventNotification,
  displayGenericEventNotification,
  displayTimeNotification,
  displayGenericTimeNotification,
  clearNotifications,
} = createNotificationDisplay(notifications, systemClock);
