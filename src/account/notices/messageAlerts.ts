// What the person hears of live news: a short notice while they use the app, else a notification.
import { type RefObject, useState } from 'react';
import { type MediaKeyNotice, mediaKeyNoticeText } from '../../e2e/mediaKeys/sendKeys';
import { systemClock } from '../../platform/clock';
import { isForeground } from '../../state/hooks/useIsForeground';
import { useLatest } from '../../state/hooks/useLatest';
import { openSecretPeer } from '../../state/stores/openSecretThread';
import type { NoticeBoard } from '../../state/stores/transientNotice';
import type { TimeNotice, TimeNoticeNames } from '../../time/records';
import { aiRequestPreview } from '../../vocabulary/aiTexts';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import {
  previewBody,
  previewKindOf,
  previewKindOfMessage,
  previewLine,
} from '../../vocabulary/chat/previews';
import type { ChannelRef, Community, CommunityEvent } from '../../vocabulary/community/communities';
import { dayKey } from '../../vocabulary/dates/calendar';
import { groupLabel } from '../../vocabulary/people/names';
import { friendAcceptedText, friendRequestText } from '../../vocabulary/people/noticeTexts';
import { isConversationMuted } from './mutes';
import {
  displayEventNotification,
  displayTimeNotification,
  scheduleMessageNotification,
} from './notifications';
import { dmTag, eventTag, groupTag, type NotificationTag, sdmTag } from './notificationTags';
import { noticeAsksToDecide, timeNoticeLines, timeNoticeTag } from './timeNoticeTexts';

export interface MessageAlertOptions {
  /** The preference for message notifications. */
  readonly bannersEnabled: boolean;
  readonly selfUserId: string | null;
  readonly showNotice: NoticeBoard['showNotice'];
  /** What is open on the screen. */
  readonly openDmRef: Readonly<RefObject<string | null>>;
  readonly openGroupRef: Readonly<RefObject<string | null>>;
  readonly openChannelRef: Readonly<RefObject<ChannelRef | null>>;
}

type GroupLike = Parameters<typeof groupLabel>[0] & { readonly id: string; readonly name: string };

export interface MessageAlertCallbacks {
  onDirectMessage(
    message: Pick<ChatMessage, 'fromUserId' | 'body' | 'attachments'>,
    senderName: string,
    mentionsMe: boolean,
  ): void;
  /** What the message says is never shown. */
  onSecretMessage(userId: string, name: string): void;
  onAiRequest(userId: string, name: string, held: number | undefined): void;
  onGroupMessage(
    message: Pick<ChatMessage, 'body' | 'attachments' | 'kind'>,
    group: GroupLike,
    authorName: string,
  ): void;
  onChannelMessage(
    message: Pick<ChatMessage, 'channelId'>,
    community: Pick<Community, 'name' | 'channels'>,
    authorName: string,
  ): void;
  onEventFire(kind: string, event: Pick<CommunityEvent, 'id' | 'communityId' | 'title' | 'ringing'>): void;
  onTimeNotice(notice: TimeNotice, names: TimeNoticeNames): void;
  onMediaKeyNotice(notice: MediaKeyNotice): void;
  onFriendRequest(from: { readonly displayName: string }): void;
  onFriendAccepted(friend: { readonly displayName: string }): void;
}

/** Where alerts go and what they depend on. */
export interface AlertSurroundings {
  now(): number;
  isForeground(): boolean;
  isMuted(muteKey: string): boolean;
  openSecretPeer(): string | null;
  notifyOfMessage(tag: NotificationTag, title: string, body: string): void;
  notifyOfEvent(tag: NotificationTag, title: string, body: string): void;
  notifyOfTime(tag: NotificationTag, title: string, body: string, asksToDecide: boolean): void;
}

interface ConversationNews {
  readonly muteKey: string;
  readonly isOpen: boolean;
  readonly notice: string;
  readonly tag: NotificationTag;
  readonly title: string;
  readonly body: string;
}

const SECRET_MESSAGE = 'Secret message';

/** A span that has passed is no longer worth its words. */
const withoutPastSpan = (notice: TimeNotice, today: string): TimeNotice => {
  const { toDay } = notice.item;
  return toDay && toDay < today ? { ...notice, item: { ...notice.item, fromDay: '', toDay: '' } } : notice;
};

export function createMessageAlerts(
  options: () => MessageAlertOptions,
  around: AlertSurroundings,
): MessageAlertCallbacks {
  const showNotice: NoticeBoard['showNotice'] = (...notice) => options().showNotice(...notice);

  const tell = ({ muteKey, isOpen, notice, tag, title, body }: ConversationNews) => {
    if (around.isMuted(muteKey)) return;
    if (!around.isForeground()) {
      if (options().bannersEnabled) around.notifyOfMessage(tag, title, body);
    } else if (!isOpen) showNotice(notice);
  };

  return {
    onDirectMessage: ({ fromUserId, body, attachments = [] }, name, mentionsMe) =>
      tell({
        muteKey: fromUserId,
        isOpen: options().openDmRef.current === fromUserId,
        notice: mentionsMe ? `${name} mentioned you` : `New message from ${name}`,
        tag: dmTag(fromUserId),
        title: name,
        body: previewBody(body, previewKindOf(body, attachments.length > 0)),
      }),

    onSecretMessage: (userId, name) =>
      tell({
        muteKey: userId,
        isOpen: around.openSecretPeer() === userId,
        notice: `${name} · ${SECRET_MESSAGE}`,
        tag: sdmTag(userId),
        title: name,
        body: SECRET_MESSAGE,
      }),

    onAiRequest(userId, name, held) {
      const preview = aiRequestPreview(held);
      tell({
        muteKey: userId,
        isOpen: options().openDmRef.current === userId,
        notice: `${name} ${preview}`,
        tag: dmTag(userId),
        title: name,
        body: preview,
      });
    },

    onGroupMessage(message, group, author) {
      const { selfUserId, openGroupRef } = options();
      const label = selfUserId === null ? group.name.trim() || author : groupLabel(group, selfUserId);
      tell({
        muteKey: group.id,
        isOpen: openGroupRef.current === group.id,
        notice: `${author} in ${label}`,
        tag: groupTag(group.id),
        title: label,
        body: previewLine(message.body, previewKindOfMessage(message), author),
      });
    },

    // The server itself notifies of the few channel messages that concern the person.
    onChannelMessage({ channelId }, { name, channels }, author) {
      if (!channelId || !around.isForeground() || around.isMuted(channelId)) return;
      if (options().openChannelRef.current?.channelId === channelId) return;
      const channel = channels.find(({ id }) => id === channelId);
      showNotice(`${author} in ${channel ? `#${channel.name}` : name}`);
    },

    onEventFire(kind, { id, communityId, title, ringing }) {
      if (!ringing || around.isMuted(communityId)) return;
      const starts = kind === 'start';
      if (around.isForeground()) showNotice(`${title} ${starts ? 'is starting now' : 'starts soon'}`);
      else if (starts) around.notifyOfEvent(eventTag(communityId, id), title, 'Starting now');
    },

    onTimeNotice(notice, names) {
      const today = dayKey(around.now());
      const lines = timeNoticeLines(withoutPastSpan(notice, today), names, today);
      if (!lines) return;
      const { title, body } = lines;
      if (around.isForeground()) showNotice(body ? `${title} — ${body}` : title);
      else around.notifyOfTime(timeNoticeTag(notice), title, body, noticeAsksToDecide(notice.kind));
    },

    onMediaKeyNotice: (notice) => showNotice(mediaKeyNoticeText(notice), { priority: true }),
    onFriendRequest: ({ displayName }) => showNotice(`${friendRequestText(displayName)} — see Friends`),
    onFriendAccepted: ({ displayName }) => showNotice(friendAcceptedText(displayName)),
  };
}

const here: AlertSurroundings = {
  now: () => systemClock.now(),
  isForeground,
  isMuted: (muteKey) => isConversationMuted(muteKey),
  openSecretPeer,
  notifyOfMessage: scheduleMessageNotification,
  notifyOfEvent: (...alert) => void displayEventNotification(...alert),
  notifyOfTime: (...alert) => void displayTimeNotification(...alert),
};

/** The callbacks stay the same for the life of the hook. */
export function useMessageAlerts(options: MessageAlertOptions): MessageAlertCallbacks {
  const latest = useLatest(options);
  const [callbacks] = useState(() => createMessageAlerts(() => latest.current, here));
  return callbacks;
}
