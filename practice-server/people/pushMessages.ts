// Push messages, by which a real server reaches phones whose app is closed or hidden. Here they are only kept.

import type { NotificationTag } from '../../src/account/notifications/notificationTags';
import { seal } from '../../src/account/sealed';
import type { Hub } from '../hub';
import { part, type World } from '../world';
import { sessionsOf } from './sessions';

/** The field names are those of the format, as in `News`. */
type PushData = Readonly<Record<string, string>> & { readonly t: string };

export interface PushMessage {
  /** Of the phone that the message is for. */
  readonly token: string;
  readonly data: PushData;
}

/** What a notification is about and says, encrypted on its way to the phone. */
interface News {
  readonly tag: NotificationTag;
  readonly title: string;
  readonly body: string;
  /** The kind of a time notice. */
  readonly kind?: string;
}

const MAX_KEPT = 100;

/** The newest push messages, oldest first. */
export const pushMessagesIn = part((_: World): PushMessage[] => []);

const sealed = (notifKey: string, { tag, title, body, kind }: News): string => {
  const payload = JSON.stringify({ v: 1, c: tag, t: title, b: body, k: kind });
  return Buffer.from(seal(Buffer.from(notifKey, 'base64'), Buffer.from(payload))).toString('base64');
};

/** Sends a push message to those of the person's phones on which the app isn't in front. */
export function sendPush(userId: string, data: PushData, hub: Hub, news?: News): void {
  const inUse = hub.clientsOf(userId).filter(({ presence }) => presence !== 'background');
  const idsInUse = new Set(inUse.map(({ session }) => session.id));
  const messages = pushMessagesIn(hub.world);
  for (const { id, push } of sessionsOf(userId, hub)) {
    if (!push || idsInUse.has(id)) continue;
    const { token, notifKey } = push;
    messages.push({ token, data: news && notifKey ? { ...data, n: sealed(notifKey, news) } : data });
  }
  messages.splice(0, messages.length - MAX_KEPT);
}

/** Tells of a message. While the person is busy, their phones get none of these. */
export function pushNews(userId: string, news: News, hub: Hub): void {
  const account = hub.world.accounts.get(userId);
  const isBusy = account?.status === 'busy' || (account?.profile.busyUntil ?? 0) > hub.world.now();
  if (!isBusy) sendPush(userId, { t: 'msg' }, hub, news);
}

/** Removes the notification of what the person has read on another device. */
export const pushRead = (userId: string, tag: NotificationTag, hub: Hub): void =>
  sendPush(userId, { t: 'msg-clear' }, hub, { tag, title: '', body: '' });
