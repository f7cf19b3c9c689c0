import { useMemo } from 'react';
import { View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { selectTab } from '../../../phone/navigation/whereabouts';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { useStore } from '../../../state/hooks/useStore';
import { ScreenBoundary } from '../../../ui/controls/ScreenBoundary';
import { createStyles } from '../../../ui/createStyles';
import {
  communityUnreadTotals,
  conversationUnreadTotals,
  type UnreadTotals,
} from '../../../vocabulary/chat/unread';
import { TabBar } from '../TabBar';
import { ConnectingView } from './ConnectingView';
import { FriendsView } from './FriendsView';
import { HomeView } from './HomeView';
import { MessagesView } from './MessagesView';
import { YouView } from './YouView';

const TABS = { home: HomeView, messages: MessagesView, friends: FriendsView, you: YouView } as const;

export function TabsView() {
  const { session, navigation } = usePhone();
  const tab = useStore(navigation, (now) => now.tab);
  const selfKnown = useStore(session, ({ self }) => self !== null);
  const Tab = selfKnown || tab === 'you' ? TABS[tab] : ConnectingView;
  return (
    <>
      <View style={styles.tab}>
        <ScreenBoundary key={tab}>
          <Tab />
        </ScreenBoundary>
      </View>
      <Badges />
    </>
  );
}

/** Draws for each message that is counted, and so apart from the tab. */
function Badges() {
  const { gateway, navigation, selfUpdate } = usePhone();
  return (
    <TabBar
      active={useStore(navigation, ({ tab }) => tab)}
      onSelect={(tab) => navigation.go(selectTab(tab))}
      homeBadge={useHomeBadge()}
      messagesBadge={useMessagesBadge()}
      friendsBadge={useGatewayValue(gateway, (g) => g.people.incoming.length)}
      youDot={useStore(selfUpdate, ({ available }) => available !== null)}
    />
  );
}

function useHomeBadge(): UnreadTotals {
  const { gateway } = usePhone();
  const unread = useGatewayValue(gateway, (g) => g.communities.unread);
  const mentions = useGatewayValue(gateway, (g) => g.communities.mentionUnread);
  return useMemo(() => communityUnreadTotals([...unread.keys()], unread, mentions), [unread, mentions]);
}

/** Of the secret chats that the list shows. */
function countSecretUnread({ secretIdentity, secretDms, people: { friends } }: MobileGateway): number {
  if (!secretIdentity.state?.enabled || !secretDms.state) return 0;
  return secretDms.state.threads
    .filter(({ unread, id }) => unread > 0 && friends.some(({ userId }) => userId === id))
    .reduce((sum, { unread }) => sum + unread, 0);
}

function useMessagesBadge(): UnreadTotals {
  const { gateway } = usePhone();
  const unread = useGatewayValue(gateway, (g) => g.dms.unread);
  const mentions = useGatewayValue(gateway, (g) => g.dms.mentionUnread);
  const groupUnread = useGatewayValue(gateway, (g) => g.groups.unread);
  const groupMentions = useGatewayValue(gateway, (g) => g.groups.mentionUnread);
  const secretUnread = useGatewayValue(gateway, countSecretUnread);
  return useMemo(() => {
    const { count, ...totals } = conversationUnreadTotals(unread, mentions, groupUnread, groupMentions);
    return { ...totals, count: count + secretUnread };
  }, [unread, mentions, groupUnread, groupMentions, secretUnread]);
}

const styles = createStyles({ tab: { flex: 1, minHeight: 0 } });
