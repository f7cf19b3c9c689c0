import { type ReactNode, useEffect, useState } from 'react';
import { ScrollView, View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { useFrameFirst } from '../../../state/hooks/useFrameFirst';
import { useLatest } from '../../../state/hooks/useLatest';
import { useMinute } from '../../../state/hooks/useMinute';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import type { Friend, ProfileTarget } from '../../../vocabulary/people/people';
import { column } from '../../column';
import { accentColor } from '../../controls/Avatar';
import { createStyles } from '../../createStyles';
import { KeyboardSheetOverlay } from '../../keyboard/KeyboardSheetOverlay';
import { useBackLayer } from '../../overlays/backLayers';
import { useHeldFocus } from '../../overlays/useHeldFocus';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { friendErrorText } from '../friendTexts';
import { useFriendAnswer } from '../useFriendAnswer';
import { Bio, FormerHandles, MemberSince, MutualFriends } from './ProfileAbout';
import { ProfileActions } from './ProfileActions';
import { ProfileEndings } from './ProfileEndings';
import { BackButton, Identity, ProfileAvatar } from './ProfileHead';
import { profileRelationship, resolveProfileCard } from './profileCard';
import { ReportSheet } from './ReportSheet';

export interface ProfileScreenProps {
  readonly target: ProfileTarget;
  readonly selfUserId: string | null;
  readonly gateway: MobileGateway;
  readonly onBack: () => void;
  /** Called instead of `onBack` once the person has been removed or blocked. */
  readonly onParted: () => void;
  /** Called after `onBack`; so is `onCall`. */
  readonly onMessage: (friend: Friend) => void;
  /** Absent if the app can't make calls. */
  readonly onCall?: (friend: Friend) => void;
  /** A call is running, so no other can start. */
  readonly callBusy?: boolean;
  /** Further content of a friend's profile. */
  readonly aboutFriend?: (friend: Friend) => ReactNode;
  /** Called when the report sheet opens or closes. */
  readonly onReportOpenChange?: (open: boolean) => void;
  readonly initialReportOpen?: boolean;
  readonly initialQrOpen?: boolean;
}

/** After this long, the profile is shown without the server's record, and stays so if the record is dropped later. */
const RECORD_PATIENCE_MS = 1000;

/** Somebody's profile, over the whole app. Has to be mounted anew for each person. */
export function ProfileScreen(props: ProfileScreenProps) {
  const { target, selfUserId, gateway, onBack, onMessage, onCall, callBusy = false } = props;
  const { userId } = target;
  const isFramed = useFrameFirst();
  const friends = useGatewayValue(gateway, (g) => g.people.friends);
  const incoming = useGatewayValue(gateway, (g) => g.people.incoming);
  const outgoing = useGatewayValue(gateway, (g) => g.people.outgoing);
  const blocked = useGatewayValue(gateway, (g) => g.people.blocked);
  const profile = useGatewayValue(gateway, (g) => g.people.profiles.get(userId));
  const presenceLive = useGatewayValue(gateway, (g) => g.presenceLive);
  const now = useMinute();
  useFreshProfile(gateway, userId);
  const isLate = useOverdue(true, RECORD_PATIENCE_MS);
  const [reporting, setReporting] = useReportSheet(props);
  const isOnline = useGatewayValue(gateway, (g) => g.authed);
  const { add, refusal } = useAdding(gateway);
  const accepted = useFriendAnswer(gateway, userId);
  const { bottom } = useSafeInsets();
  const root = useHeldFocus({ closed: false });

  const relationship = profileRelationship(userId, selfUserId, { friends, incoming, outgoing, blocked });
  const card = resolveProfileCard({
    profile,
    fallback: target,
    relationship,
    presenceKnown: presenceLive,
    now,
  });
  const friend = friends.find((person) => person.userId === userId);
  const { displayName: name, username } = card;
  const leaveFor = (next: (friend: Friend) => void) => () => {
    onBack();
    if (friend) next(friend);
  };

  return (
    <View ref={root} role="group" aria-label={`${name}'s profile`} style={styles.screen}>
      <View aria-hidden={reporting} style={styles.page}>
        <BackButton onPress={onBack} />
        <ScrollView
          style={column.scroller}
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={{ paddingBottom: bottom + 32 }}
        >
          <View style={[styles.hero, { backgroundColor: accentColor(card.avatarAccent, userId) }]} />
          <View style={styles.body}>
            <ProfileAvatar card={card} userId={userId} />
            <Identity card={card} initialQrOpen={props.initialQrOpen} />
            {isFramed && (
              <>
                <ProfileActions
                  relationship={relationship}
                  name={name}
                  canAdd={username !== undefined}
                  callBusy={callBusy}
                  accepted={accepted}
                  onMessage={leaveFor(onMessage)}
                  onCall={onCall && leaveFor(onCall)}
                  onAdd={() => username !== undefined && add(username)}
                  onRespond={(accept) => gateway.people.respondFriend(userId, accept)}
                />
                {refusal !== null && (
                  <Text role="alert" style={styles.refusal}>
                    {refusal}
                  </Text>
                )}
                {/* Comes in one go: otherwise "Remove friend" and "Block" would move under a finger. */}
                <View style={[styles.rest, profile === undefined && !isLate && styles.awaited]}>
                  {card.bio !== undefined && <Bio text={card.bio} />}
                  {card.memberSince !== undefined && <MemberSince at={card.memberSince} />}
                  {friend && props.aboutFriend?.(friend)}
                  <MutualFriends mutualCount={card.mutualCount} mutuals={card.mutuals} />
                  {card.formerHandles.length > 0 && <FormerHandles handles={card.formerHandles} />}
                  <ProfileEndings
                    userId={userId}
                    name={name}
                    relationship={relationship}
                    people={gateway.people}
                    isOnline={isOnline}
                    onBack={onBack}
                    onParted={props.onParted}
                    onReport={() => setReporting(true)}
                  />
                </View>
              </>
            )}
          </View>
        </ScrollView>
      </View>
      {reporting && (
        <KeyboardSheetOverlay onClose={() => setReporting(false)}>
          <ReportSheet
            userId={userId}
            displayName={name}
            isOnline={isOnline}
            onSubmit={(reason) => gateway.people.reportUser(userId, reason)}
            onClose={() => setReporting(false)}
          />
        </KeyboardSheetOverlay>
      )}
    </View>
  );
}

/** Requests the profile now and on each reconnect. */
function useFreshProfile(gateway: MobileGateway, userId: string): void {
  const connected = useGatewayValue(gateway, (g) => g.authed);
  const latest = useLatest(gateway);
  useEffect(() => {
    if (connected) latest.current.people.requestProfile(userId);
  }, [connected, userId, latest]);
}

/** Sends a friend request; `refusal` says why it couldn't be sent or was refused. */
function useAdding(gateway: MobileGateway) {
  const error = useGatewayValue(gateway, (g) => g.people.friendError);
  const online = useGatewayValue(gateway, (g) => g.authed);
  const [tried, setTried] = useState<'sent' | 'offline' | null>(null);
  const offlineText = tried === 'offline' && !online ? SEND_ONCE_ONLINE : null;
  return {
    add(handle: string) {
      setTried(online ? 'sent' : 'offline');
      if (online) gateway.people.addFriend(handle);
    },
    refusal: tried === 'sent' ? friendErrorText(error) : offlineText,
  };
}

function useReportSheet({ initialReportOpen = false, onReportOpenChange }: ProfileScreenProps) {
  const [open, setOpen] = useState(initialReportOpen);
  useBackLayer(open, 'reportSheet', () => setOpen(false));
  const tell = useLatest(onReportOpenChange);
  useEffect(() => {
    tell.current?.(open);
    return () => tell.current?.(false);
  }, [open, tell]);
  return [open, setOpen] as const;
}

const styles = createStyles({
  screen: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0, backgroundColor: colors.bg },
  page: { flex: 1 },
  hero: { height: 132 },
  body: { gap: space.lg, paddingHorizontal: space.lg },
  rest: { gap: space.lg },
  awaited: { display: 'none' },
  refusal: { color: colors.dangerText, fontSize: typeScale.body, lineHeight: 18 },
});
