// How the person is told of live news: by a short notice while they use the app, otherwise by a notification.
import { type MediaKeyNotice, mediaKeyNoticeText } from '../../e2e/mediaKeys/keyNotices';
import type { Belated } from '../../gateway/chats/belatedAlerts';
import type { NoticeBoard } from '../../state/stores/transientNotice';
import type { TimeNotice, TimeNoticeContext } from '../../time/records';
import { aiRequestPreview } from '../../vocabulary/aiTexts';
import { MISSED_CALL } from '../../vocabulary/callRows';
import { isMentionOf } from '../../vocabulary/chat/conversationState';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import {
  previewBody,
  previewKindOf,
  previewKindOfMessage,
  previewLine,
} from '../../vocabulary/chat/previews';
import type { Community, CommunityEvent } from '../../vocabulary/community/communities';
import { dayKey } from '../../vocabulary/dates/calendar';
import { groupLabel } from '../../vocabulary/people/names';
import { channelPingLine, friendAcceptedText, friendRequestText } from '../../vocabulary/people/noticeTexts';
import type { RequestEntry } from '../../vocabulary/people/people';
import type { MessageNews } from './notificationDisplay';
import {
  channelTag,
  dmTag,
  eventTag,
  groupTag,
  type KnownTag,
  type NotificationTag,
  sdmTag,
} from './notificationTags';
import { noticeAsksToDecide, timeNoticeLines, timeNoticeTag } from './timeNoticeTexts';

/** Where alerts go and what they depend on; all of it is read when there is news. */
interface MessageAlertHost {
  now(): number;
  isForeground(): boolean;
  isMuted(muteKey: string): boolean;
  /** The tag of the conversation on the screen. */
  openTag(): NotificationTag | null;
  selfUserId(): string | null;
  /** Whether the person wants message notifications now. */
  bannersEnabled(): boolean;
  readonly showNotice: NoticeBoard['showNotice'];
  notifyOfMessage(tag: KnownTag, news: MessageNews): void;
  /** Replaces the notification of a deleted or edited message by `news`, or removes it. */
  replaceMessage(staleId: string, news?: MessageNews): void;
  notifyOfEvent(tag: KnownTag, title: string, body: string): void;
  notifyOfTime(tag: KnownTag, title: string, body: string, asksToDecide: boolean): void;
}

type Told = Pick<ChatMessage, 'id' | 'ts' | 'editedAt' | 'body' | 'attachments'>;
type GroupLike = Parameters<typeof groupLabel>[0] & { readonly id: string; readonly name: string };

export interface MessageAlertCallbacks {
  onDirectMessage(
    message: Told & Pick<ChatMessage, 'fromUserId' | 'mentions' | 'replyTo'>,
    senderName: string,
    mentionsMe: boolean,
    belated?: Belated,
  ): void;
  /** The text of a secret message is never shown. */
  onSecretMessage(userId: string, name: string, sentAt: number, belated?: Belated): void;
  onAiRequest(userId: string, name: string, sentAt: number, held: number | undefined): void;
  onMissedCall(friend: Pick<RequestEntry, 'userId' | 'displayName'>): void;
  onGroupMessage(
    message: Told & Pick<ChatMessage, 'kind'>,
    group: GroupLike,
    authorName: string,
    mentionsMe: boolean,
    belated?: Belated,
  ): void;
  onChannelMessage(
    message: Told & Pick<ChatMessage, 'channelId' | 'kind'>,
    community: Pick<Community, 'id' | 'name' | 'channels'>,
    authorName: string,
    mentionsMe: boolean,
    belated?: Belated,
  ): void;
  onEventFire(
    kind: string,
    event: Pick<CommunityEvent, 'id' | 'communityId' | 'title' | 'ringing' | 'endsAt'>,
  ): void;
  onTimeNotice(notice: TimeNotice, context: TimeNoticeContext): void;
  onMediaKeyNotice(notice: MediaKeyNotice): void;
  onFriendRequest(from: { readonly displayName: string }): void;
  onFriendAccepted(friend: { readonly displayName: string }): void;
}

interface ConversationNews extends MessageNews {
  readonly muteKey: string;
  /** Absent for a missed call: while the app is in use, the call itself tells of it. */
  readonly notice?: string;
  readonly tag: KnownTag;
  readonly belated?: Belated | undefined;
}

const SECRET_MESSAGE = 'Secret message';

/** When it became news: an edit that mentions the person is news, too. */
const newsSince = ({ ts, editedAt = ts }: Told, belated?: Belated) => (belated ? ts : editedAt);

/** Leaves out days that have passed. */
const withoutPastSpan = (notice: TimeNotice, today: string): TimeNotice => {
  const { toDay } = notice.item;
  return toDay && toDay < today ? { ...notice, item: { ...notice.item, fromDay: '', toDay: '' } } : notice;
};

export function createMessageAlerts(host: MessageAlertHost): MessageAlertCallbacks {
  const { showNotice } = host;

  const tell = ({ muteKey, notice, tag, belated, ...news }: ConversationNews) => {
    const isMuted = host.isMuted(muteKey);
    const isNotified = !isMuted && !host.isForeground() && host.bannersEnabled();
    if (belated?.insteadOf) host.replaceMessage(belated.insteadOf, isNotified ? news : undefined);
    else if (isNotified) host.notifyOfMessage(tag, news);
    else if (notice && !isMuted && !belated && host.isForeground() && host.openTag() !== tag)
      showNotice(notice);
  };

  return {
    onDirectMessage(message, name, mentionsMe, belated) {
      const { id, fromUserId, body, attachments = [] } = message;
      const me = host.selfUserId() ?? undefined;
      // A reply counts as a mention, even if it names nobody.
      const replyOnly = isMentionOf(message, me) && !isMentionOf({ ...message, replyTo: undefined }, me);
      tell({
        muteKey: fromUserId,
        notice: mentionsMe
          ? channelPingLine({ author: name, body: '', replyOnly })
          : `New message from ${name}`,
        tag: dmTag(fromUserId),
        title: name,
        body: previewBody(body, previewKindOf(body, attachments.length > 0)),
        messageId: id,
        sentAt: newsSince(message, belated),
        belated,
      });
    },

    onSecretMessage: (userId, name, sentAt, belated) =>
      tell({
        muteKey: userId,
        notice: `${name} · ${SECRET_MESSAGE}`,
        tag: sdmTag(userId),
        title: name,
        body: SECRET_MESSAGE,
        sentAt,
        belated,
      }),

    onAiRequest(userId, name, sentAt, held) {
      const preview = aiRequestPreview(held);
      tell({
        muteKey: userId,
        notice: `${name} ${preview}`,
        tag: dmTag(userId),
        title: name,
        body: preview,
        sentAt,
      });
    },

    onMissedCall: ({ userId, displayName }) =>
      tell({
        muteKey: userId,
        tag: dmTag(userId),
        title: displayName,
        body: MISSED_CALL,
        sentAt: host.now(),
      }),

    onGroupMessage(message, group, author, _mentionsMe, belated) {
      const selfUserId = host.selfUserId();
      const label = selfUserId === null ? group.name.trim() || author : groupLabel(group, selfUserId);
      const body = previewLine(message.body, previewKindOfMessage(message), author);
      tell({
        muteKey: group.id,
        // A call in a group doesn't ring.
        notice: `${message.kind === 'call' ? body : author} in ${label}`,
        tag: groupTag(group.id),
        title: label,
        body,
        messageId: message.id,
        sentAt: newsSince(message, belated),
        belated,
      });
    },

    onChannelMessage(message, { id, name, channels }, author, mentionsMe, belated) {
      const { channelId } = message;
      if (!channelId) return;
      if (!host.isForeground() && !mentionsMe) return;
      const channel = channels.find((known) => known.id === channelId);
      const where = channel ? `#${channel.name}` : name;
      tell({
        muteKey: channelId,
        notice: `${author} in ${where}`,
        tag: channelTag(id, channelId),
        // Most communities have a #general, so the community is named as well.
        title: channel ? `${where} · ${name}` : name,
        body: previewLine(message.body, previewKindOfMessage(message), author),
        messageId: message.id,
        sentAt: newsSince(message, belated),
        belated,
      });
    },

    onEventFire(kind, { id, communityId, title, ringing, endsAt }) {
      // A page that the system had stopped may hear of it only after the event.
      if (!ringing || host.isMuted(communityId) || host.now() > endsAt) return;
      const starts = kind === 'start';
      if (host.isForeground()) showNotice(`${title} ${starts ? 'is starting now' : 'starts soon'}`);
      else if (starts) host.notifyOfEvent(eventTag(communityId, id), title, 'Starting now');
    },

    onTimeNotice(notice, context) {
      const today = dayKey(host.now());
      const lines = timeNoticeLines(withoutPastSpan(notice, today), context, today);
      if (!lines) return;
      const { title, body } = lines;
      if (host.isForeground()) showNotice(body ? `${title} — ${body}` : title);
      else host.notifyOfTime(timeNoticeTag(notice), title, body, noticeAsksToDecide(notice.kind));
    },

    onMediaKeyNotice: (notice) => showNotice(mediaKeyNoticeText(notice), { priority: true }),
    onFriendRequest: ({ displayName }) => showNotice(`${friendRequestText(displayName)} — see Friends`),
    onFriendAccepted: ({ displayName }) => showNotice(friendAcceptedText(displayName)),
  };
}
