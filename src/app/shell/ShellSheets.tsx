// What is opened over the shell's one view: the profile and the sheets.
import type { ReactNode } from 'react';
import {
  closeProfile,
  openCommunity,
  openEvents,
  openThread,
  partFrom,
  setJoining,
} from '../../phone/navigation/navigationState';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import { EventsSheet } from '../../ui/community/events/EventsSheet';
import { useEventJoin } from '../../ui/community/events/useEventJoin';
import { JoinCommunitySheet } from '../../ui/community/JoinCommunitySheet';
import { ScreenBoundary } from '../../ui/controls/ScreenBoundary';
import { KeyboardSheetOverlay } from '../../ui/keyboard/KeyboardSheetOverlay';
import { useBackLayer } from '../../ui/overlays/backLayers';
import { useCoversScreen } from '../../ui/overlays/openOverlays';
import { FriendLinkSheet } from '../../ui/people/FriendLinkSheet';
import { ProfileScreen } from '../../ui/people/profile/ProfileScreen';
import { ForwardSheet } from '../../ui/thread/forward/ForwardSheet';
import { buildForwardDestinations } from '../../ui/thread/forward/forwarding';
import type { ProfileTarget } from '../../vocabulary/people/people';
import { useOverShell } from './overShell';
import { SecretOfFriend } from './SecretOfFriend';
import { useCalling } from './useCalling';
import { useForwarding } from './useForwarding';
import { useJoinSheetOpen } from './useJoinSheetOpen';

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

export function Profile({ target }: { readonly target: ProfileTarget }) {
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
      onParted={() => go(partFrom(target.userId))}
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
  const eventCall = useStore(calls.call, (call) => call.eventCall);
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
        eventCall={eventCall}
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
        <KeyboardSheetOverlay readFirst={code !== null} onClose={close}>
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
        <KeyboardSheetOverlay readFirst onClose={links.clearPendingFriend}>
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

export const Sheets = () => (
  <>
    <Forward />
    <Events />
    <JoinSheet />
    <FriendLink />
  </>
);
