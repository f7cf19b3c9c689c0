import {
  Activity,
  type ComponentType,
  memo,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { View } from 'react-native';
import { type ShellTab, selectTab } from '../../../phone/navigation/navigationState';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { systemClock } from '../../../platform/clock';
import { whenIdle } from '../../../platform/idle';
import { onUserActivity } from '../../../platform/input/userActivity';
import { useStore } from '../../../state/hooks/useStore';
import { LazyScreen } from '../../../ui/controls/LazyScreen';
import { ScreenBoundary } from '../../../ui/controls/ScreenBoundary';
import { createStyles } from '../../../ui/createStyles';
import { closeOverlays } from '../../../ui/overlays/openOverlays';
import { communityUnreadTotals, type UnreadTotals } from '../../../vocabulary/chat/unread';
import { laterViews } from '../laterViews';
import { createMessagesBadge } from '../messagesBadge';
import { TabBar } from '../TabBar';
import { ConnectingView } from './ConnectingView';
import { MessagesView } from './MessagesView';
import { YouView, youScreen } from './YouView';

const HomeView = () => <LazyScreen from={laterViews}>{(later) => <later.HomeView />}</LazyScreen>;
const FriendsView = () => <LazyScreen from={laterViews}>{(later) => <later.FriendsView />}</LazyScreen>;

const TABS = { home: HomeView, messages: MessagesView, friends: FriendsView, you: YouView } as const;

const ALL_TABS = Object.keys(TABS) as readonly ShellTab[];

/** How long after the first tab the others are made ready. */
const PREPARE_MS = 2000;

/** How often somebody has pressed or written something in each tab since it was made. */
type Uses = Map<ShellTab, number>;

/**
 * Counts how often each tab was left after being used. The count is the tab's key, so a tab that was left is reset out
 * of sight, and no search or card stays open in it. That happens when the browser is idle, or as the tab is shown
 * again.
 */
function useLeavings(tab: ShellTab) {
  const { navigation } = usePhone();
  const [leavings, setLeavings] = useState({ home: 0, messages: 0, friends: 0, you: 0 });
  const [leavingsWhenIdle, setLeavingsWhenIdle] = useState(leavings);
  useEffect(() => {
    let isNewest = true;
    void whenIdle().then(() => isNewest && setLeavingsWhenIdle(leavings));
    return () => {
      isNewest = false;
    };
  }, [leavings]);
  const [uses] = useState((): Uses => new Map());
  // The clean-up also runs when a conversation covers the tabs.
  useLayoutEffect(
    () => () => {
      // If the tab is still chosen, something opened from it covers it: the press that opened it doesn't count.
      const leading = navigation.get().tab === tab ? 1 : 0;
      if ((uses.get(tab) ?? 0) > leading) setLeavings((before) => ({ ...before, [tab]: before[tab] + 1 }));
      uses.delete(tab);
    },
    [navigation, uses, tab],
  );
  const keyOf = (key: ShellTab) => (key === tab ? leavings : leavingsWhenIdle)[key];
  return { keyOf, uses };
}

/** Hidden tabs are paused: nothing in them counts as seen, but they are ready at the first press. */
export function TabsView() {
  const { session, navigation } = usePhone();
  const tab = useStore(navigation, (now) => now.tab);
  const selfKnown = useStore(session, ({ self }) => self !== null);
  const { keyOf, uses } = useLeavings(tab);
  const [seen, setSeen] = useState<ReadonlySet<ShellTab>>(() => new Set([tab]));
  if (!seen.has(tab)) setSeen(new Set([...seen, tab]));
  useEffect(() => {
    if (!selfKnown) return;
    return systemClock.setTimer(PREPARE_MS, async () => {
      // Loaded first, since a paused tab wouldn't notice that its code has arrived.
      await Promise.all([laterViews.load(), youScreen.load()]);
      setSeen(new Set(ALL_TABS));
    });
  }, [selfKnown]);
  // Closes a sheet from which the person went elsewhere. As a session ends by itself, an open invite has to wait.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it closes as the tab changes.
  useLayoutEffect(
    () => () => {
      if (session.get().phase === 'signed-in') closeOverlays();
    },
    [tab],
  );
  return (
    <>
      {ALL_TABS.filter((key) => seen.has(key)).map((key) => (
        <Activity key={key} mode={key === tab ? 'visible' : 'hidden'}>
          <OneTab
            key={keyOf(key)}
            name={key}
            uses={uses}
            Tab={selfKnown || key === 'you' ? TABS[key] : ConnectingView}
          />
        </Activity>
      ))}
      <Badges />
    </>
  );
}

interface OneTabProps {
  readonly name: ShellTab;
  readonly uses: Uses;
  readonly Tab: ComponentType;
}

const OneTab = memo(({ name, uses, Tab }: OneTabProps) => {
  const view = useRef<View>(null);
  useEffect(
    () => onUserActivity(view.current, () => uses.set(name, (uses.get(name) ?? 0) + 1)),
    [name, uses],
  );
  return (
    <View ref={view} style={styles.tab}>
      <ScreenBoundary>
        <Tab />
      </ScreenBoundary>
    </View>
  );
});

/** A component of its own, since it is drawn again for each unread message. */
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

function useMessagesBadge(): UnreadTotals {
  const { gateway } = usePhone();
  const [badge] = useState(createMessagesBadge);
  const count = useGatewayValue(gateway, badge.countUnread);
  const mentions = useGatewayValue(gateway, badge.countMentions);
  return useMemo(() => ({ count, mentions }), [count, mentions]);
}

const styles = createStyles({ tab: { flex: 1, minHeight: 0 } });
