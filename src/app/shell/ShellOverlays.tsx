// What lies over the shell's one view: the profile, the sheets and the notices.
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { systemClock } from '../../platform/clock';
import { openSecretThread } from '../../state/stores/openSecretThread';
import { createNoticeBoard } from '../../state/stores/transientNotice';
import { EventsSheet } from '../../ui/community/events/EventsSheet';
import { useEventJoin } from '../../ui/community/events/useEventJoin';
import { JoinCommunitySheet } from '../../ui/community/JoinCommunitySheet';
import { KeyboardSheetOverlay } from '../../ui/keyboard/KeyboardSheetOverlay';
import { useBackLayer } from '../../ui/overlays/backLayers';
import { FriendLinkSheet } from '../../ui/people/FriendLinkSheet';
import { ProfileScreen } from '../../ui/people/profile/ProfileScreen';
import { useSafeInsets } from '../../ui/safeArea';
import { colors } from '../../ui/theme';
import { ForwardSheet } from '../../ui/thread/forward/ForwardSheet';
import { buildForwardDestinations } from '../../ui/thread/forward/forwarding';
import type { RootServices } from '../useRootServices';
import { NoticeLine } from './NoticeLine';
import type { Shell, ShellViewProps } from './shellContext';
import { openEvents, showCommunity } from './shellView';
import { hasTopStrip, TopStrip } from './TopStrip';
import { type Forwarding, useForwarding } from './useForwarding';

export function useShellOverlays({ gateway, links }: RootServices) {
  const [notices] = useState(() => createNoticeBoard(systemClock));
  useEffect(() => notices.dispose, [notices]);
  const canForward = gateway.features.forwarding === true;
  const forwarding = useForwarding(gateway, canForward, notices.showNotice);
  const [joinAsked, setJoinAsked] = useState(false);

  const { pendingInviteCode, pendingFriendHandle, clearPendingInvite } = links;
  const joinOpen = joinAsked || pendingInviteCode !== null;
  const sheetOpen = joinOpen || pendingFriendHandle !== null || forwarding.subject !== null;
  return {
    notices,
    forwarding,
    joinOpen,
    sheetOpen,
    openJoinSheet: useCallback(() => setJoinAsked(true), []),
    closeJoinSheet() {
      setJoinAsked(false);
      clearPendingInvite();
    },
    onForward: canForward ? forwarding.setSubject : undefined,
  };
}

interface ShellOverlaysProps extends ShellViewProps {
  readonly overlays: ReturnType<typeof useShellOverlays>;
  /** The shell's one view. */
  readonly children: ReactNode;
}

export function ShellOverlays({ shell, overlays, children }: ShellOverlaysProps) {
  const { places, links, notices, self, gateway } = shell;
  const { pendingFriendHandle, clearPendingFriend } = links;
  const { joinOpen, sheetOpen, closeJoinSheet, forwarding } = overlays;
  const [reportOpen, setReportOpen] = useState(false);
  const stripShown = hasTopStrip(shell);
  const { top } = useSafeInsets();
  useBackLayer(forwarding.subject !== null, 'forward', forwarding.close);
  useBackLayer(joinOpen, 'join', closeJoinSheet);
  useBackLayer(pendingFriendHandle !== null, 'friendLink', clearPendingFriend);
  return (
    <View style={styles.shell}>
      {stripShown && <TopStrip shell={shell} covered={sheetOpen} dimmed={reportOpen} />}
      <View style={[styles.body, stripShown && { marginTop: -top }]}>
        {/* What is covered is hidden from screen readers, too. */}
        <View aria-hidden={sheetOpen || places.profile !== null} style={styles.body}>
          {children}
        </View>
        {places.profile && (
          <View aria-hidden={sheetOpen} style={styles.over}>
            <Profile shell={shell} target={places.profile} onReportOpenChange={setReportOpen} />
          </View>
        )}
        <NoticeLine shell={overlays.notices} root={notices} top={top} />
      </View>
      <Forward shell={shell} forwarding={forwarding} />
      <Events shell={shell} showNotice={overlays.notices.showNotice} />
      {joinOpen && <JoinSheet shell={shell} onClose={closeJoinSheet} />}
      {pendingFriendHandle !== null && (
        <KeyboardSheetOverlay onClose={clearPendingFriend}>
          <FriendLinkSheet
            key={pendingFriendHandle}
            handle={pendingFriendHandle}
            selfHandle={self?.username ?? null}
            gateway={gateway}
            onClose={clearPendingFriend}
          />
        </KeyboardSheetOverlay>
      )}
    </View>
  );
}

interface ProfileProps extends ShellViewProps {
  readonly target: NonNullable<Shell['places']['profile']>;
  readonly onReportOpenChange: (open: boolean) => void;
}

function Profile({ shell, target, onReportOpenChange }: ProfileProps) {
  const { self, gateway, go, call, callBusy } = shell;
  return (
    <ProfileScreen
      key={target.userId}
      target={target}
      selfUserId={self?.id ?? null}
      gateway={gateway}
      onBack={go.closeProfile}
      onMessage={({ userId }) => {
        openSecretThread(null);
        go.openDm(userId);
      }}
      onCall={call?.startCall}
      callBusy={callBusy}
      onReportOpenChange={onReportOpenChange}
    />
  );
}

interface ForwardProps extends ShellViewProps {
  readonly forwarding: Forwarding;
}

function Forward({ shell, forwarding }: ForwardProps) {
  const { subject, sending, send, retry, sendWithout, close } = forwarding;
  return (
    subject && (
      <ForwardSheet
        subject={subject}
        destinations={destinationsOf(shell)}
        carriesMedia={false}
        sending={sending}
        onConfirm={send}
        onRetry={retry}
        onSendWithout={sendWithout}
        onClose={close}
      />
    )
  );
}

const destinationsOf = ({ self, gateway }: Shell) =>
  self
    ? buildForwardDestinations({
        friends: gateway.friends,
        groups: gateway.groups.values(),
        communities: gateway.communities.values(),
        selfId: self.id,
      })
    : [];

interface EventsProps extends ShellViewProps {
  readonly showNotice: (text: string) => void;
}

function Events({ shell, showNotice }: EventsProps) {
  const { self, gateway, call, callBusy, state, change } = shell;
  const { communityId = '', focusEventId = null } = state.events ?? {};
  const community = useGatewayValue(gateway, (g) => g.communities.get(communityId));
  const events = useGatewayValue(gateway, (g) => g.events.communityEvents.get(communityId));
  const perms = useGatewayValue(gateway, (g) => g.communityPerms.get(communityId)) ?? null;
  const eventApi = useGatewayValue(gateway, (g) => g.events);
  const { join, joiningEvents } = useEventJoin(eventApi, call?.notify ?? showNotice);
  if (!community) return null;
  return (
    <EventsSheet
      key={`${communityId} ${focusEventId}`}
      community={community}
      events={events}
      selfId={self?.id ?? null}
      focusEventId={focusEventId}
      requestEvents={eventApi.requestCommunityEvents}
      onRsvp={eventApi.rsvpCommunityEvent}
      perms={perms}
      activeEventCall={call?.activeEventCall ?? null}
      callBusy={callBusy}
      joiningEvents={joiningEvents}
      onJoin={call ? join : undefined}
      onClose={() => change(openEvents(null))}
    />
  );
}

interface JoinSheetProps extends ShellViewProps {
  readonly onClose: () => void;
}

function JoinSheet({ shell, onClose }: JoinSheetProps) {
  const { gateway, links, change } = shell;
  const { pendingInviteCode } = links;
  const inviteInfoByCode = useGatewayValue(gateway, (g) => g.inviteInfoByCode);
  return (
    <KeyboardSheetOverlay onClose={onClose}>
      <JoinCommunitySheet
        key={pendingInviteCode}
        initialCode={pendingInviteCode ?? undefined}
        inviteInfoByCode={inviteInfoByCode}
        onPeek={gateway.peekInvite}
        onJoin={gateway.acceptCommunityInvite}
        onOpenCommunity={(communityId) => change(showCommunity(communityId))}
        onClose={onClose}
      />
    </KeyboardSheetOverlay>
  );
}

const styles = StyleSheet.create({
  shell: { flex: 1, backgroundColor: colors.bg },
  body: { flex: 1, minHeight: 0 },
  over: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 },
});
