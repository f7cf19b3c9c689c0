// The text channels on the conversation engine: their messages, counts and sends.

import type { Community } from '../../vocabulary/community/communities';
import { DAY_MS } from '../../vocabulary/dates/calendar';
import { typingKeyFor } from '../../vocabulary/people/presence';
import type { messageFrames } from '../chats/frames';
import { Threads, type ThreadsOptions } from '../chats/threads';
import type { Handlers } from '../synchroniser';

interface ChannelsOptions extends Omit<ThreadsOptions, 'family' | 'onAllRead'> {
  readonly communityOf: (channelId: string) => string;
  readonly onReadElsewhere: (communityId: string, channelId: string, upToTs: number) => void;
}

/** Messages are dropped a little late, so that a clock that is ahead hides none that still counts. */
const RETENTION_GRACE_MS = 3_600_000;

export function createChannels(options: ChannelsOptions) {
  const names = (communityId: string, channelId: string) => ({ communityId, channelId });
  const threads = new Threads({
    ...options,
    onAllRead: ({ communityId = '', channelId = '' }) =>
      options.onReadElsewhere(communityId, channelId, options.clock.now()),
    family: {
      prefix: 'channel',
      alertsInView: false,
      alertsOfMentions: true,
      removal: 'channel-delete-msg',
      addressOf: (channelId, communityId = options.communityOf(channelId)) => ({
        names: names(communityId, channelId),
      }),
    },
  });

  const handlers: Handlers<typeof messageFrames> = {
    'channel-message'({ message }) {
      const { communityId, channelId } = message;
      threads.onMessage(channelId, names(communityId, channelId), message);
    },
    'channel-history': (frame) => threads.onHistory(frame.channelId, frame),
    'channel-typing': (frame) =>
      threads.onTyping(frame.channelId, typingKeyFor(frame.fromUserId, frame.fromKind), frame.isTyping),
    'channel-edited': (frame) => threads.onEdited(frame.channelId, frame),
    'channel-rejected': (frame) => threads.pending.onRejected(frame.clientNonce, frame.reason),
    'channel-deleted': (frame) => threads.onDeleted(frame.channelId, frame.messageId),
    'channel-pruned'({ channelId, before, unread, mentionUnread }) {
      threads.expire(channelId, before);
      threads.counts.lower(
        channelId,
        unread,
        unread === undefined ? mentionUnread : Math.min(unread, mentionUnread ?? unread),
      );
    },
    'channel-reaction': (frame) => threads.onReaction(frame.channelId, frame),
    'channel-pinned': (frame) => threads.onPinned(frame.channelId, frame),
    'channel-pins': (frame) => threads.pins.set(frame.channelId, frame.messages),
    'channel-receipt': (frame) => threads.onReceipt(frame.channelId, frame.userId, frame.upToTs),
    'read-elsewhere'(frame) {
      if (frame.kind !== 'channel') return;
      const left = threads.counts.onReadElsewhere(frame.id, frame);
      // Only mentions have notifications.
      if (!left.mention) options.onReadElsewhere(frame.communityId ?? '', frame.id, frame.upToTs);
    },
  };

  return {
    threads,
    handlers,

    /** Drops the messages that are older than the community keeps them. */
    expire({ channels, channelRetentionDays }: Community) {
      if (channelRetentionDays === undefined) return;
      const before = options.clock.now() - channelRetentionDays * DAY_MS - RETENTION_GRACE_MS;
      for (const { id } of channels) threads.expire(id, before);
    },

    /** Replaces the unread counts with those of the server's full list. */
    recount: (communities: readonly Community[]) =>
      threads.recount(
        communities.flatMap((c) => c.channels.map((channel) => ({ ...channel, communityId: c.id }))),
      ),
  };
}
