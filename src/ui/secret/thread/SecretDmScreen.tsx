import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { vouchedLineKey } from '../../../e2e/roster/vouchedLine';
import { systemClock } from '../../../platform/clock';
import type { LimitsLines } from '../../../secretchat/limitsLines';
import { certifiedView, keysInQuestion } from '../../../secretchat/sync/syncState';
import { secretThreadText } from '../../../secretchat/texts/thread';
import { useGiven } from '../../../state/hooks/useGiven';
import { useLatest } from '../../../state/hooks/useLatest';
import { useStore } from '../../../state/hooks/useStore';
import type { Friend, ProfileTarget } from '../../../vocabulary/people/people';
import { Avatar } from '../../controls/Avatar';
import { ConnectionWaitLine, useConnectionWait } from '../../controls/connectionWait';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { type MuteControlInput, useMuteControl } from '../../messages/conversations/muteControls';
import { PresenceSubtitle } from '../../messages/conversations/PresenceSubtitle';
import { showAlert } from '../../overlays/alert';
import { profileTargetOf } from '../../people/profile/profileCard';
import { colors, iconSize, space } from '../../theme';
import { ThreadScreen } from '../../thread/ThreadScreen';
import { SecretVerifySheet } from '../contact/SecretVerifySheet';
import { acceptOwnKeys } from '../ownKeys';
import { SecretLimitsSheet } from '../SecretLimitsSheet';
import { SecretSetupCard } from '../SecretSetupCard';
import { secretErrorText } from '../useSecretAct';
import { KeysQuestionLine } from './KeysQuestionLine';
import { SecretBlockLine } from './SecretBlockLine';
import { SecretInfoSheet } from './SecretInfoSheet';
import { SecretLimitsLine } from './SecretLimitsLine';
import { blocksComposer, type SecretSurroundings, secretConversation } from './secretConversation';

const TEXT = secretThreadText;
const IDENTITY_AGAIN_MS = 30_000;

interface SecretDmScreenProps extends SecretSurroundings, Pick<MuteControlInput, 'gateway'> {
  readonly onBack: () => void;
  readonly onOpenProfile: (profile: ProfileTarget) => void;
  /** Absent where the app can make no calls. */
  readonly onCall?: (friend: Friend) => void;
  /** Another call is ringing or running. */
  readonly callBusy?: boolean;
  readonly presenceLive: boolean;
}

export const SecretDmScreen = (props: SecretDmScreenProps) => (
  <OpenSecretDm key={props.friend.userId} {...props} />
);

function OpenSecretDm(props: SecretDmScreenProps) {
  const {
    friend,
    gateway,
    identity,
    messages,
    onBack,
    onCall,
    onOpenProfile,
    callBusy = false,
    presenceLive,
  } = props;
  const { userId, displayName: name, avatarAccent, avatarUrl, status } = friend;
  const given = useGiven<SecretSurroundings>(props);
  const [conversation] = useState(() => secretConversation(given));
  const { subscribe } = conversation;
  const block = useStore({ get: () => messages.controller.sendBlock(userId), subscribe });
  const mute = useMuteControl({ gateway, convoId: userId, title: name });
  const waiting = useConnectionWait();
  const [sheet, setSheet] = useState<'about' | 'info' | 'compare' | null>(null);
  const isBlocked = blocksComposer(block);
  const isUnknown = block === 'no-peer-identity' || block === 'peer-loading';
  useAwaitedIdentity(isUnknown, () => void identity.controller.contacts.fetch(userId));
  const ownKeys = certifiedView(identity.state.vault)?.aikPub;
  const acceptKeys = () =>
    ownKeys &&
    void acceptOwnKeys(identity.controller, ownKeys).catch((error) => showAlert(secretErrorText(error)));
  const openFriend = () => onOpenProfile(profileTargetOf(friend));
  return (
    <>
      <ThreadScreen
        conversation={conversation}
        onBack={onBack}
        shortTitle={name}
        leading={
          <View style={styles.leading}>
            <Icon name="lock" size={iconSize.sm} color={colors.accentText} />
            <Avatar
              size={32}
              name={name}
              userId={userId}
              accent={avatarAccent}
              avatarUrl={avatarUrl}
              status={presenceLive ? status : undefined}
            />
          </View>
        }
        subtitle={
          waiting ? (
            <ConnectionWaitLine />
          ) : (
            <PresenceSubtitle friend={friend} live={presenceLive} kind={TEXT.marker} />
          )
        }
        onPressTitle={openFriend}
        isMuted={mute.muted}
        menuRows={[
          mute.menuRow,
          { key: 'secret-info', icon: 'lock', label: TEXT.title(name), onPress: () => setSheet('info') },
        ]}
        headerAction={
          onCall && (
            <IconButton
              name="phone"
              variant="plain"
              disabled={callBusy}
              accessibilityLabel={`Call ${name}`}
              onPress={() => onCall(friend)}
            />
          )
        }
        banner={
          <View style={BANNER}>
            <SecretBanner
              lines={messages.controller.limitsLines}
              {...props}
              notSetUp={block === 'not-certified'}
              onAbout={() => setSheet('about')}
              onCompare={openFriend}
            />
          </View>
        }
        composerBlock={
          isBlocked &&
          (block === 'not-certified' ? (
            <SecretSetupCard identity={identity} />
          ) : (
            <SecretBlockLine
              block={block!}
              name={name}
              onCompare={() => setSheet('compare')}
              onAcceptOwnKeys={acceptKeys}
            />
          ))
        }
      />
      {mute.sheet}
      {sheet === 'info' && (
        <SecretInfoSheet
          friend={friend}
          controller={messages.controller}
          canPost={!isBlocked}
          onAbout={() => setSheet('about')}
          onClose={() => setSheet(null)}
        />
      )}
      {sheet === 'compare' && (
        <SecretVerifySheet
          isNew
          userId={userId}
          name={name}
          contacts={identity.controller.contacts}
          onClose={() => setSheet(null)}
        />
      )}
      {sheet === 'about' && <SecretLimitsSheet onClose={() => setSheet(null)} />}
    </>
  );
}

/**
 * The server doesn't tell when the friend has set up secret chats, and may have answered too late, so the screen asks at
 * intervals.
 */
function useAwaitedIdentity(isMissing: boolean, ask: () => void): void {
  const latest = useLatest(ask);
  const [wasMissing] = useState(isMissing);
  useEffect(() => {
    if (wasMissing) latest.current();
  }, [wasMissing, latest]);
  useEffect(() => {
    if (isMissing) return systemClock.setTicker(IDENTITY_AGAIN_MS, () => latest.current());
  }, [isMissing, latest]);
}

interface SecretBannerProps extends Pick<SecretSurroundings, 'friend' | 'selfUserId' | 'identity'> {
  readonly lines: LimitsLines;
  readonly notSetUp: boolean;
  readonly onAbout: () => void;
  readonly onCompare: () => void;
}

/** Shows the most urgent notice about this chat that the person hasn't closed. */
function SecretBanner({
  lines,
  friend,
  selfUserId,
  identity,
  notSetUp,
  onAbout,
  onCompare,
}: SecretBannerProps) {
  const { userId, displayName: name } = friend;
  useStore(lines);
  useEffect(() => void lines.load(), [lines]);
  const asked = keysInQuestion(identity.state.vault);
  if (asked !== null) return <KeysQuestionLine controller={identity.controller} aikPub={asked} />;
  const change = vouchedLineKey(identity.state.contacts.get(userId)?.pin);
  const changeLine = `${userId}#${change}`;
  if (change !== null && lines.isShown(selfUserId, changeLine)) {
    return (
      <SecretLimitsLine
        text={TEXT.vouchedChangeLine(name)}
        actions={[{ label: TEXT.vouchedCompare, onPress: onCompare }]}
        onDismiss={() => lines.dismiss(selfUserId, changeLine)}
      />
    );
  }
  if (!lines.isShown(selfUserId, userId)) return null;
  return (
    <SecretLimitsLine
      text={notSetUp ? TEXT.limits.lineNotSetUp(name) : TEXT.limits.line(name)}
      actions={[{ label: TEXT.limits.more, onPress: onAbout }]}
      onDismiss={() => lines.dismiss(selfUserId, userId)}
    />
  );
}

/** A long notice scrolls and gives way to the composer: over an open keyboard, large letters leave little room. */
const BANNER: object = { flexShrink: 1000, maxHeight: '40%', overflowY: 'auto' };

const styles = createStyles({
  leading: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
});
