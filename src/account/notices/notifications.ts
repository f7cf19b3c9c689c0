// Shows the app's notifications, without repeating any, and removes them. Calls and file transfers have notifications
// of their own.
import { type Cancel, type Clock, systemClock } from '../../platform/clock';
import {
  type NotificationContent,
  type Notifications,
  notifications,
  RINGING,
} from '../../platform/notifications';
import { type ToldNews, toldNews } from '../../platform/toldNews';
import { MISSED_CALL } from '../../vocabulary/callRows';
import { EVENT_FIRE_COOLDOWN_SEC } from '../../vocabulary/limits';
import { createOpQueue } from '../../vocabulary/opQueue';
import { escapeNotifText } from '../../vocabulary/people/noticeTexts';
import { oneLine } from '../../vocabulary/text';
import { inWordOrder } from '../../vocabulary/wordOrder';
import { missedCallTag, type NotificationTag } from './notificationTags';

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
const SAME_SOUND_MS = 5000;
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
}

interface ShownAlert extends Alert {
  readonly at: number;
}

interface DelayedAlert {
  readonly messageId?: string | undefined;
  /** What the notification would have said, had nothing newer followed at once. */
  readonly burst: readonly Alert[];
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
export function createNotificationDisplay(system: Notifications, clock: Clock, told: ToldNews = toldNews) {
  const messages = new Map<string, ShownAlert>();
  const events = new Map<string, ShownAlert>();
  const timeNotices: TimeNoticeRecords = new Map();
  const delayed = new Map<NotificationTag, DelayedAlert>();
  /** The message that each notification shows, or will show in a moment. */
  const shows = new Map<NotificationTag, string | undefined>();
  let oldChannelDeleted = false;
  // One after another, so that a cancel never comes before the display it is meant for.
  const { run } = createOpQueue(() => {});

  async function display(
    channel: typeof MESSAGES,
    { id, title, body }: Alert,
    more: Pick<NotificationContent, 'actions' | 'silent' | 'callTag' | 'decline'> = {},
  ): Promise<void> {
    if (channel === MESSAGES && !oldChannelDeleted) {
      oldChannelDeleted = true;
      await system.deleteChannel(OLD_MESSAGES).catch(() => {});
    }
    await system.createChannel(channel);
    await system.display({
      id,
      channelId: channel.id,
      title: noticeLine(title),
      body: noticeLine(body),
      ...more,
    });
  }

  const isStillShown = (id: string) =>
    system.displayed().then(
      (shown) => shown.some((one) => one.id === id),
      () => true,
    );

  const repeats = (records: ReadonlyMap<string, ShownAlert>, alert: Alert, windowMs: number) => {
    const last = records.get(alert.id);
    return last?.title === alert.title && last.body === alert.body && clock.now() - last.at < windowMs;
  };

  /** `burst`: the alert and those before it that were never shown. Their push messages may come later. */
  const showMessage = (alert: Alert, windowMs = MESSAGE_RESHOW_MS, burst: readonly Alert[] = [alert]) =>
    run(async () => {
      if (repeats(messages, alert, windowMs) && (await isStillShown(alert.id))) return;
      const news = burst.map(({ id, title, body }) => `${id}\n${title}\n${body}`);
      const last = messages.get(alert.id);
      const silent = last !== undefined && clock.now() - last.at < SAME_SOUND_MS;
      if (await told.claim(...news)) await display(MESSAGES, alert, { silent });
      messages.set(alert.id, { ...alert, at: clock.now() });
    });

  /** Unlike a message, an event that was swiped away stays away. */
  const showEvent = (alert: Alert, windowMs = EVENT_WINDOW_MS) =>
    run(async () => {
      if (repeats(events, alert, windowMs)) return;
      if (await told.claim(`${alert.id}\n${alert.title}`)) await display(EVENTS, alert);
      events.set(alert.id, { ...alert, at: clock.now() });
    });

  const stopDelayed = (tag: NotificationTag) => {
    delayed.get(tag)?.stop();
    delayed.delete(tag);
  };

  const stopAllDelayed = () => {
    for (const tag of [...delayed.keys()]) stopDelayed(tag);
  };

  const cancelMessage = (id: string) => {
    stopDelayed(id);
    shows.delete(id);
    return run(() => {
      messages.delete(id);
      return system.cancel(id);
    });
  };

  const cancelShown = (matches: (shown: { id: string; channelId: string }) => boolean) =>
    run(async () => {
      const found = (await system.displayed()).filter((shown) => shown.id && matches(shown));
      await Promise.allSettled(found.map(({ id }) => system.cancel(id)));
    });

  /** Waits a moment, so that a burst from one conversation puts up one notification with the newest text. */
  const scheduleMessage = (id: NotificationTag, { title, body, messageId }: MessageNews) => {
    const alert = { id, title, body };
    const burst = [...(delayed.get(id)?.burst ?? []), alert];
    stopDelayed(id);
    const show = () => {
      delayed.delete(id);
      shows.set(id, messageId);
      void showMessage(alert, MESSAGE_RESHOW_MS, burst);
    };
    delayed.set(id, { messageId, burst, stop: clock.setTimer(MESSAGE_DEBOUNCE_MS, show) });
  };

  /** Replaces a notification without a sound, and only if it wasn't swiped away. */
  const showInPlace = (id: NotificationTag, { title, body, messageId }: MessageNews) => {
    shows.set(id, messageId);
    return run(async () => {
      messages.delete(id);
      if (await isStillShown(id)) await display(MESSAGES, { id, title, body }, { silent: true });
    });
  };

  return {
    displayMessageNotification: (id: NotificationTag, title: string, body: string) =>
      showMessage({ id, title, body }),

    scheduleMessageNotification: scheduleMessage,

    /** The tags of all notifications of messages and missed calls, also of those about to be shown. */
    notifiedTags: (): ReadonlySet<NotificationTag> =>
      new Set([...messages.keys(), ...shows.keys(), ...delayed.keys()]),

    /** Whether a notification shows that message, or is about to. */
    isMessageNotified: (messageId: string): boolean =>
      [...delayed.values()].some((one) => one.messageId === messageId) ||
      [...shows.values()].includes(messageId),

    /** For a deleted or edited message: its notification shows `news` instead, or goes. */
    replaceMessageNotification(staleId: string, news?: MessageNews): void {
      for (const [tag, { messageId }] of [...delayed]) {
        if (messageId !== staleId) continue;
        if (news && news.messageId !== shows.get(tag)) scheduleMessage(tag, news);
        else stopDelayed(tag);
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
      void run(() => messages.clear());
      return cancelShown(({ channelId }) => channelId === MESSAGES.id || channelId === OLD_MESSAGES);
    },

    /** For a call that rings where the phone has no ringer of its own. */
    displayRinging: (name: string, line: string, callTag?: string) =>
      run(async () => {
        const shown = (await system.displayed()).find(({ id }) => id === RINGING);
        // The service worker may have told of the call already, but doesn't know who is calling.
        const silent = callTag !== undefined && shown?.callTag === callTag;
        const decline = silent ? shown?.decline : undefined;
        await display(CALLS, { id: RINGING, title: name, body: line }, { callTag, decline, silent });
      }),
    cancelRinging: () => run(() => system.cancel(RINGING)),

    /** Shown for each call, however soon it follows the last. Cleared together with the messages. */
    displayMissedCall: (userId: string, name: string) =>
      showMessage({ id: missedCallTag(userId), title: name, body: MISSED_CALL }, 0),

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
      await run(async () => {
        if (!(await told.claim(`${id}\n${title}`))) return;
        await display(TIME, alert, asksToDecide ? { actions: DECIDE_ACTIONS } : {});
      });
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
        messages.clear();
        events.clear();
        timeNotices.clear();
        return told.forget();
      });
      return cancelShown(({ channelId }) => CHANNELS.has(channelId));
    },
  };
}

export const {
  displayMessageNotification,
  scheduleMessageNotification,
  notifiedTags,
  isMessageNotified,
  replaceMessageNotification,
  displayGenericMessageNotification,
  displaySecretNudge,
  cancelSecretNudge,
  cancelMessageNotification,
  cancelMessageNotifications,
  displayRinging,
  cancelRinging,
  displayMissedCall,
  displayEventNotification,
  displayGenericEventNotification,
  displayTimeNotification,
  displayGenericTimeNotification,
  clearNotifications,
} = createNotificationDisplay(notifications, systemClock);
