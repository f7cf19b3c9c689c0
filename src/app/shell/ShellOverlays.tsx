// What lies over the shell's one view: the profile, the sheets and the notices.
import type { ReactNode } from 'react';
import { View } from 'react-native';
import {
  closeProfile,
  openCommunity,
  openEvents,
  openThread,
  setJoining,
} from '../../phone/navigation/whereabouts';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import { unseenInPlace } from '../../ui/browserProps';
import { EventsSheet } from '../../ui/community/events/EventsSheet';
import { useEventJoin } from '../../ui/community/events/useEventJoin';
import { JoinCommunitySheet } from '../../ui/community/JoinCommunitySheet';
import { ScreenBoundary } from '../../ui/controls/ScreenBoundary';
import { createStyles } from '../../ui/createStyles';
import { KeyboardSheetOverlay } from '../../ui/keyboard/KeyboardSheetOverlay';
import { useBackLayer } from '../../ui/overlays/backLayers';
import { useCoversScreen } from '../../ui/overlays/openOverlays';
import { FriendLinkSheet } from '../../ui/people/FriendLinkSheet';
import { ProfileScreen } from '../../ui/people/profile/ProfileScreen';
import { useSafeInsets } from '../../ui/safeArea';
import { colors } from '../../ui/theme';
import { ForwardSheet } from '../../ui/thread/forward/ForwardSheet';
import { buildForwardDestinations } from '../../ui/thread/forward/forwarding';
import type { ProfileTarget } from '../../vocabulary/people/people';

import { useOverShell } from './overShell';
import { SecretOfFriend } from './SecretOfFriend';
import { ShellNotice } from './ShellNotice';
import { TopStrip, useHasTopStrip } from './TopStrip';
import { useCalling } from './useCalling';
import { useForwarding } from './useForwarding';

function useJoinSheetOpen(): boolean {
  const { links, navigation } = usePhone();
  const asked = useStore(navigation, ({ joining }) => joining);
  const invited = useStore(links, ({ pendingInviteCode }) => pendingInviteCode !== null);
  return asked || invited;
}

function useSheetOpen(): boolean {
  const joinOpen = useJoinSheetOpen();
  const linkOpen = useStore(usePhone().links, ({ pendingFriendHandle }) => pendingFriendHandle !== null);
  const forwarding = useStore(useOverShell().forwarded, (subject) => subject !== null);
  return joinOpen || linkOpen || forwarding;
}

/** `children` is the shell's one view. */
export function ShellOverlays({ children }: { readonly children: ReactNode }) {
  const { navigation } = usePhone();
  const over = useOverShell();
  const profile = useStore(navigation, (now) => now.profile);
  const reporting = useStore(over.reporting);
  const sheetOpen = useSheetOpen();
  const stripShown = useHasTopStrip();
  const { top } = useSafeInsets();
  return (
    <View style={styles.shell}>
      {stripShown && <TopStrip covered={sheetOpen} dimmed={reporting} />}
      <View style={[styles.body, stripShown && { marginTop: -top }]}>
        {/* What is covered is hidden from screen readers, too, and under a profile from the keyboard. */}
        <View aria-hidden={sheetOpen || profile !== null} style={[styles.body, profile && unseenInPlace]}>
          {children}
        </View>
        {profile && (
          <View aria-hidden={sheetOpen} style={styles.over}>
            <ScreenBoundary
              key={profile.userId}
              leave={{ label: 'Back', onPress: () => navigation.go(closeProfile) }}
            >
              <Profile target={profile} />
            </ScreenBoundary>
          </View>
        )}
        <ShellNotice top={top} />
      </View>
      <Forward />
      <Events />
      <JoinSheet />
      <FriendLink />
    </View>
  );
}

const SheetBoundary = ({
  children,
  onClose,
}: {
  readonly children: ReactNode;
  readonly onClose: () => void;
}) => (
  <ScreenBoundary over leave={{ label: 'Close', onPress: onClose }}>
    {children}
  </ScreenBoundary>
);

function Profile({ target }: { readonly target: ProfileTarget }) {
  useCoversScreen();
  const { session, gateway, navigation } = usePhone();
  const { go } = navigation;
  const { callBusy, startCall } = useCalling();
  return (
    <ProfileScreen
      target={target}
      selfUserId={useStore(session, ({ self }) => self?.id ?? null)}
      gateway={gateway}
      onBack={() => go(closeProfile)}
      onMessage={({ userId }) => go(openThread({ kind: 'dm', userId }))}
      onCall={startCall}
      callBusy={callBusy}
      aboutFriend={(friend) => <SecretOfFriend friend={friend} />}
      onReportOpenChange={useOverShell().reporting.set}
    />
  );
}

function Forward() {
  const { subject, carriesMedia, state, send, retry, sendWithout, close } = useForwarding();
  useBackLayer(subject !== null, 'forward', close);
  const { session, gateway } = usePhone();
  const selfId = useStore(session, ({ self }) => self?.id);
  if (!subject) return null;
  const destinations = selfId
    ? buildForwardDestinations({
        friends: gateway.people.friends,
        groups: gateway.groups.all.values(),
        communities: gateway.communities.all.values(),
        selfId,
      })
    : [];
  return (
    <SheetBoundary onClose={close}>
      <ForwardSheet
        subject={subject}
        destinations={destinations}
        carriesMedia={carriesMedia}
        sending={state}
        onConfirm={send}
        onRetry={retry}
        onSendWithout={sendWithout}
        onClose={close}
      />
    </SheetBoundary>
  );
}

function Events() {
  const { session, gateway, navigation, calls } = usePhone();
  const { callBusy, notify } = useCalling();
  const { join, joiningEvents } = useEventJoin(
    useGatewayValue(gateway, (g) => g.events),
    notify,
  );
  const activeEventCall = useStore(calls.call, (call) => call.activeEventCall);
  const { communityId = '', focusEventId = null } = useStore(navigation, ({ events }) => events) ?? {};
  const community = useGatewayValue(gateway, (g) => g.communities.all.get(communityId));
  const events = useGatewayValue(gateway, (g) => g.events.communityEvents.get(communityId));
  const perms = useGatewayValue(gateway, (g) => g.communities.perms.get(communityId)) ?? null;
  const selfId = useStore(session, ({ self }) => self?.id ?? null);
  if (!community) return null;
  const close = () => navigation.go(openEvents(null));
  return (
    <SheetBoundary key={`${communityId} ${focusEventId}`} onClose={close}>
      <EventsSheet
        community={community}
        events={events}
        selfId={selfId}
        focusEventId={focusEventId}
        requestEvents={gateway.events.requestCommunityEvents}
        onRsvp={gateway.events.rsvpCommunityEvent}
        perms={perms}
        activeEventCall={activeEventCall}
        callBusy={callBusy}
        joiningEvents={joiningEvents}
        onJoin={join}
        onClose={close}
      />
    </SheetBoundary>
  );
}

function JoinSheet() {
  const { gateway, links, navigation } = usePhone();
  const open = useJoinSheetOpen();
  const code = useStore(links, ({ pendingInviteCode }) => pendingInviteCode);
  const inviteInfoByCode = useGatewayValue(gateway, (g) => g.communities.inviteInfoByCode);
  const close = () => {
    navigation.go(setJoining(false));
    links.clearPendingInvite();
  };
  useBackLayer(open, 'join', close);
  return (
    open && (
      <SheetBoundary key={code} onClose={close}>
        <KeyboardSheetOverlay actsAtOnce onClose={close}>
          <JoinCommunitySheet
            initialCode={code ?? undefined}
            inviteInfoByCode={inviteInfoByCode}
            onPeek={gateway.communities.peekInvite}
            onJoin={gateway.communities.acceptCommunityInvite}
            onOpenCommunity={(communityId) => navigation.go(openCommunity(communityId))}
            onClose={close}
          />
        </KeyboardSheetOverlay>
      </SheetBoundary>
    )
  );
}

function FriendLink() {
  const { session, gateway, links } = usePhone();
  const handle = useStore(links, ({ pendingFriendHandle }) => pendingFriendHandle);
  const selfHandle = useStore(session, ({ self }) => self?.username ?? null);
  useBackLayer(handle !== null, 'friendLink', links.clearPendingFriend);
  return (
    handle !== null && (
      <SheetBoundary key={handle} onClose={links.clearPendingFriend}>
        <KeyboardSheetOverlay actsAtOnce onClose={links.clearPendingFriend}>
          <FriendLinkSheet
            handle={handle}
            selfHandle={selfHandle}
            gateway={gateway}
            onClose={links.clearPendingFriend}
          />
        </KeyboardSheetOverlay>
      </SheetBoundary>
    )
  );
}

const styles = createStyles({
  shell: { flex: 1, backgroundColor: colors.bg },
  body: { flex: 1, minHeight: 0 },
  over: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 },
});
