import type { GrowingList } from '../../vocabulary/chat/growingList';
import type { ChatMessage, Mention } from '../../vocabulary/chat/messages';
import type { PendingSend } from '../../vocabulary/chat/pendingRows';
import type { GatewaySyncs } from '../gatewaySyncs';
import type { ApisOf } from '../subsystem';

/** What one device can see and do in a conversation, whatever kind it is. */
export interface Talk {
  readonly messages: GrowingList<ChatMessage> | undefined;
  readonly pending: readonly PendingSend[] | undefined;
  readonly unread: number | undefined;
  readonly mentionUnread: number | undefined;
  readonly pins: readonly ChatMessage[] | undefined;
  isTyping(userId: string): boolean | undefined;
  /** How far somebody has read. */
  readBy(userId: string): number | undefined;
  send(body: string, mentions?: readonly Mention[]): void;
  type(isTyping: boolean): void;
  edit(messageId: string, body: string): void;
  react(messageId: string, emoji: string): void;
  pin(messageId: string): void;
  askPins(): void;
  askHistory(): void;
  read(upToTs: number): void;
  remove(messageId: string): void;
}

export const directTalk = (syncs: ApisOf<GatewaySyncs>, friendId: string): Talk => ({
  get messages() {
    return syncs.dms.dms.get(friendId);
  },
  get pending() {
    return syncs.dms.pendingDms.get(friendId);
  },
  get unread() {
    return syncs.dms.unread.get(friendId);
  },
  get mentionUnread() {
    return syncs.dms.mentionUnread.get(friendId);
  },
  get pins() {
    return syncs.dms.pins.get(friendId);
  },
  isTyping: (userId) => syncs.dms.typing.get(userId),
  readBy: (userId) => syncs.dms.receipts.get(userId),
  send: (body, mentions = []) => syncs.dms.sendDm(friendId, body, { mentions }),
  type: (isTyping) => syncs.dms.sendDmTyping(friendId, isTyping),
  edit: (messageId, body) => syncs.dms.editDm(messageId, body, []),
  react: (messageId, emoji) => syncs.dms.reactDm(messageId, emoji, true),
  pin: (messageId) => syncs.dms.pinDm(messageId, true),
  askPins: () => syncs.dms.requestDmPins(friendId),
  askHistory: () => syncs.dms.requestHistory(friendId),
  read(upToTs) {
    syncs.dms.markRead(friendId);
    syncs.dms.sendRead(friendId, upToTs);
  },
  remove: (messageId) => syncs.dms.deleteDm(messageId),
});

export const groupTalk = (syncs: ApisOf<GatewaySyncs>, id: string): Talk => ({
  get messages() {
    return syncs.groups.groupMessages.get(id);
  },
  get pending() {
    return syncs.groups.pendingGroupSends.get(id);
  },
  get unread() {
    return syncs.groups.groupUnread.get(id);
  },
  get mentionUnread() {
    return syncs.groups.groupMentionUnread.get(id);
  },
  get pins() {
    return syncs.groups.groupPins.get(id);
  },
  isTyping: (userId) => syncs.groups.groupTyping.get(id)?.get(userId),
  readBy: (userId) => syncs.groups.groupReads.get(id)?.get(userId),
  send: (body, mentions = []) => syncs.groups.sendGroupMessage(id, body, { mentions }),
  type: (isTyping) => syncs.groups.sendGroupTyping(id, isTyping),
  edit: (messageId, body) => syncs.groups.editGroupMessage(id, messageId, body, []),
  react: (messageId, emoji) => syncs.groups.reactGroupMessage(id, messageId, emoji, true),
  pin: (messageId) => syncs.groups.pinGroupMessage(id, messageId, true),
  askPins: () => syncs.groups.requestGroupPins(id),
  askHistory: () => syncs.groups.requestGroupHistory(id),
  read(upToTs) {
    syncs.groups.markGroupRead(id);
    syncs.groups.sendGroupRead(id, upToTs);
  },
  remove: (messageId) => syncs.groups.deleteGroupMessage(id, messageId),
});

export const channelTalk = (syncs: ApisOf<GatewaySyncs>, communityId: string, id: string): Talk => ({
  get messages() {
    return syncs.communities.channelMessages.get(id);
  },
  get pending() {
    return syncs.communities.pendingChannelSends.get(id);
  },
  get unread() {
    return syncs.communities.channelUnread.get(id);
  },
  get mentionUnread() {
    return syncs.communities.channelMentionUnread.get(id);
  },
  get pins() {
    return syncs.communities.channelPins.get(id);
  },
  isTyping: (userId) => syncs.communities.channelTyping.get(id)?.get(userId),
  readBy: (userId) => syncs.communities.channelReads.get(id)?.get(userId),
  send: (body, mentions = []) => syncs.communities.sendChannelMessage(communityId, id, body, { mentions }),
  type: (isTyping) => void syncs.communities.sendChannelTyping(communityId, id, isTyping),
  edit: (messageId, body) => void syncs.communities.editChannelMessage(communityId, id, messageId, body, []),
  react: (messageId, emoji) =>
    void syncs.communities.reactChannelMessage(communityId, id, messageId, emoji, true),
  pin: (messageId) => void syncs.communities.pinChannelMessage(communityId, id, messageId, true),
  askPins: () => void syncs.communities.requestChannelPins(communityId, id),
  askHistory: () => void syncs.communities.requestChannelHistory(communityId, id),
  read(upToTs) {
    syncs.communities.markChannelRead(id);
    syncs.communities.sendChannelRead(communityId, id, upToTs);
  },
  remove: (messageId) => void syncs.communities.deleteChannelMessage(communityId, id, messageId),
});
