import { useMemo } from 'react';
import { StyleSheet, View } from 'react-native';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import {
  communityUnreadTotals,
  conversationUnreadTotals,
  type UnreadTotals,
} from '../../../vocabulary/chat/unread';
import type { Shell, ShellViewProps } from '../shellContext';
import { selectTab } from '../shellView';
import { TabBar } from '../TabBar';
import { ConnectingView } from './ConnectingView';
import { FriendsView } from './FriendsView';
import { HomeView } from './HomeView';
import { MessagesView } from './MessagesView';
import { YouView } from './YouView';

const TABS = { home: HomeView, messages: MessagesView, friends: FriendsView, you: YouView } as const;

export function TabsView({ shell }: ShellViewProps) {
  const { self, state } = shell;
  const Tab = self || state.tab === 'you' ? TABS[state.tab] : ConnectingView;
  const friendsBadge = useGatewayValue(shell.gateway, (g) => g.incoming.length);
  return (
    <>
      <View style={styles.tab}>
        <Tab shell={shell} />
      </View>
      <TabBar
        active={state.tab}
        onSelect={(tab) => shell.change(selectTab(tab))}
        homeBadge={useHomeBadge(shell)}
        messagesBadge={useMessagesBadge(shell)}
        friendsBadge={friendsBadge}
        youDot={shell.update.available !== null}
      />
    </>
  );
}

function useHomeBadge({ gateway }: Shell): UnreadTotals {
  const unread = useGatewayValue(gateway, (g) => g.channelUnread);
  const mentions = useGatewayValue(gateway, (g) => g.channelMentionUnread);
  return useMemo(() => communityUnreadTotals([...unread.keys()], unread, mentions), [unread, mentions]);
}

function useMessagesBadge({ gateway, secret }: Shell): UnreadTotals {
  const unread = useGatewayValue(gateway, (g) => g.unread);
  const mentions = useGatewayValue(gateway, (g) => g.mentionUnread);
  const groupUnread = useGatewayValue(gateway, (g) => g.groupUnread);
  const groupMentions = useGatewayValue(gateway, (g) => g.groupMentionUnread);
  const friends = useGatewayValue(gateway, (g) => g.friends);
  return useMemo(() => {
    const totals = conversationUnreadTotals(unread, mentions, groupUnread, groupMentions);
    if (!secret) return totals;
    const friendIds = new Set(friends.map(({ userId }) => userId));
    const shown = secret.threads.filter(({ id }) => friendIds.has(id));
    return { ...totals, count: shown.reduce((count, thread) => count + thread.unread, totals.count) };
  }, [unread, mentions, groupUnread, groupMentions, friends, secret]);
}

const styles = StyleSheet.create({ tab: { flex: 1, minHeight: 0 } });
