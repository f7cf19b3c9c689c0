import { useState } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { type ConversationRow, conversationListBuilder, type SecretConversations } from './conversationList';

/** The rows of the Messages list. The same array until something in them changes. */
export function useConversationRows(
  gateway: MobileGateway,
  selfUserId: string | null,
  secret: SecretConversations | undefined,
): readonly ConversationRow[] {
  const friends = useGatewayValue(gateway, (g) => g.people.friends);
  const dms = {
    newest: useGatewayValue(gateway, (g) => g.dms.newest),
    unsent: useGatewayValue(gateway, (g) => g.dms.unsent),
    unread: useGatewayValue(gateway, (g) => g.dms.unread),
    mentionUnread: useGatewayValue(gateway, (g) => g.dms.mentionUnread),
  };
  const dmCalls = useGatewayValue(gateway, (g) => g.calls.dmCalls);
  const callEvents = useGatewayValue(gateway, (g) => g.calls.callEvents);
  const groups = {
    all: useGatewayValue(gateway, (g) => g.groups.all),
    newest: useGatewayValue(gateway, (g) => g.groups.newest),
    unsent: useGatewayValue(gateway, (g) => g.groups.unsent),
    unread: useGatewayValue(gateway, (g) => g.groups.unread),
    mentionUnread: useGatewayValue(gateway, (g) => g.groups.mentionUnread),
    calls: useGatewayValue(gateway, (g) => g.groups.calls),
  };
  const summaries = useGatewayValue(gateway, (g) => g.conversations.list);
  const blockedIds = useGatewayValue(gateway, (g) => g.people.blockedIds);

  const [build] = useState(conversationListBuilder);
  return build({
    selfId: selfUserId ?? '',
    friends,
    dms,
    dmCalls,
    callEvents,
    groups,
    summaries,
    blockedIds,
    secret,
  });
}
