import { useMemo } from 'react';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useGatewayValue } from '../../phone/useGatewayValue';
import type { GrowingList } from '../../vocabulary/chat/growingList';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { ThreadLifecycleOps } from './useThreadLifecycle';

type ByConversation<T> = (gateway: MobileGateway) => ReadonlyMap<string, T>;

/** Where the account keeps the loaded messages of one kind of conversation. */
export interface ThreadWindowSource {
  readonly messages: ByConversation<GrowingList<ChatMessage>>;
  readonly hasMore: ByConversation<boolean>;
  readonly hasMoreNewer: ByConversation<boolean>;
  readonly landing: ByConversation<string>;
}

type ThreadWindow = Required<
  Pick<ThreadLifecycleOps, 'messagesById' | 'hasMoreById' | 'hasMoreNewerById' | 'landOnById'>
>;

const only = <T>(id: string, value: T | undefined): ReadonlyMap<string, T> =>
  new Map(value === undefined ? [] : [[id, value]]);

/** One conversation's part of the maps, so that the others draw nothing here. */
export function useThreadWindow(
  gateway: MobileGateway,
  id: string,
  { messages, hasMore, hasMoreNewer, landing }: ThreadWindowSource,
): ThreadWindow {
  const loaded = useGatewayValue(gateway, (g) => messages(g).get(id));
  const older = useGatewayValue(gateway, (g) => hasMore(g).get(id));
  const newer = useGatewayValue(gateway, (g) => hasMoreNewer(g).get(id));
  const landOn = useGatewayValue(gateway, (g) => landing(g).get(id));
  const messagesById = useMemo(() => only(id, loaded?.all), [id, loaded]);
  return {
    messagesById,
    hasMoreById: only(id, older),
    hasMoreNewerById: only(id, newer),
    landOnById: only(id, landOn),
  };
}
