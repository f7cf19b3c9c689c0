import { Activity, type ReactNode, useEffect, useState } from 'react';
import { sdmTag } from '../../account/notifications/notificationTags';
import { onThreadOpened } from '../../phone/navigation/navigation';
import {
  closeProfile,
  closeThread,
  closeTime,
  selectTab,
  setSearch,
} from '../../phone/navigation/navigationState';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { usePhone } from '../../phone/usePhone';
import { systemClock } from '../../platform/clock';
import { whenIdle } from '../../platform/idle';
import { madeAhead } from '../../platform/locale';
import { useLazyCode } from '../../state/hooks/useLazyCode';
import { useStore } from '../../state/hooks/useStore';
import { useWaitingForConnection } from '../../state/hooks/useWaitingForConnection';
import { lazyCode } from '../../state/lazyCode';
import type { TimePlace } from '../../time/timeTaps';
import { ConnectionWaitContext } from '../../ui/controls/connectionWait';
import { type KeptPlace, KeptPlaces } from '../../ui/controls/keptPlace';
import { KeptTexts } from '../../ui/controls/keptText';
import { LazyScreen } from '../../ui/controls/LazyScreen';
import { ScreenBoundary } from '../../ui/controls/ScreenBoundary';
import { loadEmojiPickerState } from '../../ui/emoji/picker/emojiStore';
import { NewsAskedContext } from '../../ui/newsAsked';
import { useBackLayer } from '../../ui/overlays/backLayers';
import { ShownNoticeContext } from '../../ui/overlays/NoticeLine';
import { closeOverlays } from '../../ui/overlays/openOverlays';
import { InviteLinks } from './InviteLinks';
import { laterViews } from './laterViews';
import { createOverShell, joinNotices, OverShellContext } from './overShell';
import { ShellOverlays } from './ShellOverlays';
import { type OpenThread, useOpenThread } from './useOpenThread';
import { SecretView } from './views/SecretView';
import { TabsView } from './views/TabsView';
import { TimeView } from './views/TimeView';

const secretShell = lazyCode(() => import('../../ui/secret/SecretShell'));

/** The signed-in app: one view at a time, and what lies over it. */
export function MainShell() {
  const { navigation, notices } = usePhone();
  const { onLead } = navigation;
  const [over] = useState(() => createOverShell(systemClock));
  const [shown] = useState(() => joinNotices(over.notices, notices));
  const [places] = useState(() => new Map<string, KeptPlace>());
  const [texts] = useState(() => new Map<string, string>());
  useEffect(() => over.notices.dispose, [over]);
  // Otherwise the notice would cover the name of the very conversation that it led to.
  useEffect(() => onThreadOpened(navigation, over.notices.dismiss), [navigation, over]);
  useEffect(() => {
    void whenIdle().then(laterViews.load);
    for (const make of madeAhead) void whenIdle().then(make);
    void loadEmojiPickerState();
  }, []);
  useEffect(() => onLead(closeOverlays), [onLead]);
  return (
    <ConnectionWait>
      <OverShellContext value={over}>
        <ShownNoticeContext value={shown}>
          <InviteLinks>
            <KeptTexts value={texts}>
              <ShellOverlays>
                <KeptPlaces value={places}>
                  <Views />
                </KeptPlaces>
              </ShellOverlays>
            </KeptTexts>
            <SecretChats />
          </InviteLinks>
        </ShownNoticeContext>
      </OverShellContext>
      <BackLayers />
    </ConnectionWait>
  );
}

/** What the secret chats put over the app, once a server offers them. */
function SecretChats() {
  const { gateway } = usePhone();
  const secret = useGatewayValue(gateway, (g) => g.secretIdentity);
  const code = useLazyCode(secretShell, secret.controller !== null);
  const nameOf = (id: string) => gateway.people.friends.find(({ userId }) => userId === id)?.displayName;
  return code && secret.controller ? <code.SecretShell secret={secret} nameOf={nameOf} /> : null;
}

function ConnectionWait({ children }: { readonly children: ReactNode }) {
  const connected = useGatewayValue(usePhone().gateway, (g) => g.authed);
  return <ConnectionWaitContext value={useWaitingForConnection(connected)}>{children}</ConnectionWaitContext>;
}

/** The tabs, which are paused while something else is open. */
function Views() {
  const { session, navigation } = usePhone();
  const selfUserId = useStore(session, ({ self }) => self?.id);
  const searchOpen = useStore(navigation, (now) => now.searchOpen);
  const place = useOpenThread();
  const time = useStore(navigation, (now) => now.time);
  // Until it is known who is signed in, only the tabs can be shown.
  const isOpen = Boolean(selfUserId && (Object.values(place).some(Boolean) || time || searchOpen));
  return (
    <>
      {selfUserId && isOpen && <OpenedView selfUserId={selfUserId} time={time} place={place} />}
      <Activity mode={isOpen ? 'hidden' : 'visible'}>
        <TabsView />
      </Activity>
    </>
  );
}

interface OpenedViewProps {
  readonly selfUserId: string;
  readonly time: TimePlace | null;
  readonly place: OpenThread;
}

/** The view on top: a conversation, else a time screen, else the search. */
function OpenedView({ selfUserId, time, place }: OpenedViewProps) {
  const { navigation } = usePhone();
  const newsAsked = useStore(navigation, (now) => now.newsAsked);
  const { dm, secret, group, channel } = place;
  const threadId = dm?.userId ?? (secret && sdmTag(secret.userId)) ?? group?.id ?? channel?.channel.id;
  if (threadId === undefined && time) {
    const leave = { label: 'Back', onPress: () => navigation.go(closeTime) };
    return (
      <ScreenBoundary key={`${time.communityId} ${time.view}`} leave={leave}>
        <TimeView selfUserId={selfUserId} place={time} />
      </ScreenBoundary>
    );
  }
  const onPress = () => navigation.go(threadId === undefined ? setSearch(false) : closeThread);
  return (
    <ScreenBoundary key={threadId} leave={{ label: 'Back', onPress }}>
      <LazyScreen from={laterViews}>
        {({ DmView, GroupView, ChannelView, SearchView }) => (
          <NewsAskedContext value={newsAsked}>
            {dm && <DmView selfUserId={selfUserId} friend={dm} />}
            {secret && <SecretView selfUserId={selfUserId} friend={secret} />}
            {group && <GroupView selfUserId={selfUserId} group={group} />}
            {channel && <ChannelView selfUserId={selfUserId} {...channel} />}
            {threadId === undefined && <SearchView selfUserId={selfUserId} />}
          </NewsAskedContext>
        )}
      </LazyScreen>
    </ScreenBoundary>
  );
}

/** Registers what "back" closes, apart from the sheets. */
function BackLayers() {
  const { navigation } = usePhone();
  const { go } = navigation;
  const { dm, secret, group, channel } = useOpenThread();
  const profileOpen = useStore(navigation, ({ profile }) => profile !== null);
  const searchOpen = useStore(navigation, (now) => now.searchOpen);
  const timeOpen = useStore(navigation, ({ time }) => time !== null);
  const awayFromMessages = useStore(navigation, ({ tab }) => tab !== 'messages');
  useBackLayer(profileOpen, 'profile', () => go(closeProfile));
  useBackLayer(Boolean(dm ?? secret ?? group ?? channel), 'thread', () => go(closeThread));
  useBackLayer(timeOpen, 'myTime', () => go(closeTime));
  useBackLayer(searchOpen, 'search', () => go(setSearch(false)));
  useBackLayer(awayFromMessages, 'tab', () => go(selectTab('messages')));
  return null;
}
