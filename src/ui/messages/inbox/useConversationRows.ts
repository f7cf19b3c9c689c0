import { useMemo, useState } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { type ConversationRow, conversationListBuilder, type SecretConversations } from './conversationList';

/** The rows of the Messages list, the very same ones until something in them changes. */
export function useConversationRows(
  gateway: MobileGateway,
  selfUserId: string | null,
  secret: SecretConversations | undefined,
): readonly ConversationRow[] {
  const friends = useGatewayValue(gateway, (g) => g.friends);
  const newestDms = useGatewayValue(gateway, (g) => g.newestDms);
  const unread = useGatewayValue(gateway, (g) => g.unread);
  const mentionUnread = useGatewayValue(gateway, (g) => g.mentionUnread);
  const dmCalls = useGatewayValue(gateway, (g) => g.dmCalls);
  const callEvents = useGatewayValue(gateway, (g) => g.callEvents);
  const groups = useGatewayValue(gateway, (g) => g.groups);
  const newestGroupMessages = useGatewayValue(gateway, (g) => g.newestGroupMessages);
  const groupUnread = useGatewayValue(gateway, (g) => g.groupUnread);
  const groupMentionUnread = useGatewayValue(gateway, (g) => g.groupMentionUnread);
  const groupCalls = useGatewayValue(gateway, (g) => g.groupCalls);
  const conversationList = useGatewayValue(gateway, (g) => g.conversationList);
  const blocked = useGatewayValue(gateway, (g) => g.blocked);
  const blockedIds = useMemo(() => new Set(blocked.map((person) => person.userId)), [blocked]);

  const [build] = useState(conversationListBuilder);
  return build({
    selfId: selfUserId ?? '',
    friends,
    newestDms,
    unread,
    mentionUnread,
    dmCalls,
    callEvents,
    groups,
    newestGroupMessages,
    groupUnread,
    groupMentionUnread,
    groupCalls,
    conversationList,
    blockedIds,
    secret,
  });
}
