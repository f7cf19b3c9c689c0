// The top of a profile: picture, name and handle.
import { useState } from 'react';
import { Pressable, View } from 'react-native';
import { useStore } from '../../../state/hooks/useStore';
import { allowedMediaUrl } from '../../../vocabulary/server';
import { Avatar } from '../../controls/Avatar';
import { HitArea } from '../../controls/HitArea';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { useSafeInsets } from '../../safeArea';
import { useServer } from '../../serverContext';
import { EMPTY_LINE, Text, WrittenText } from '../../Text';
import { colors, iconSize, STATUS_COLOR, space, typeScale } from '../../theme';
import { FriendQr } from '../FriendQr';
import { AvatarViewer } from './AvatarViewer';
import type { ProfileCard } from './profileCard';

/** Stays in place while the profile scrolls. */
export function BackButton({ onPress }: { readonly onPress: () => void }) {
  const { top } = useSafeInsets();
  return (
    <Pressable
      role="button"
      aria-label="Back"
      testID="profile-back"
      onPress={onPress}
      style={({ pressed }) => [styles.back, { top: top + space.sm }, pressed && styles.pressed]}
    >
      <HitArea x={10} y={10} />
      <Icon name="back" size={iconSize.md} color="#ffffff" />
    </Pressable>
  );
}

export function ProfileAvatar({ card, userId }: { readonly card: ProfileCard; readonly userId: string }) {
  const { displayName: name, avatarUrl: url } = card;
  const { serverUrl, connections } = useServer();
  const connection = useStore(connections);
  const [viewed, setViewed] = useState<string | null>(null);
  /** The picture that failed to load. The next connection tries again. */
  const [broken, setBroken] = useState<{ readonly url?: string; readonly connection: number } | null>(null);
  const isBroken = broken?.url === url && broken?.connection === connection;
  const viewable = url !== undefined && !isBroken && allowedMediaUrl(url, serverUrl) !== null;
  const picture = (
    <Avatar
      size={AVATAR}
      userId={userId}
      name={name}
      accent={card.avatarAccent}
      avatarUrl={url}
      onImgError={() => setBroken({ url, connection })}
    />
  );
  if (!viewable) return <View style={styles.avatar}>{picture}</View>;
  return (
    <>
      <Pressable
        role="button"
        aria-label={`View ${name}'s profile picture`}
        testID="profile-avatar"
        onPress={() => setViewed(url)}
        style={({ pressed }) => [styles.avatar, pressed && styles.avatarPressed]}
      >
        {picture}
      </Pressable>
      {viewed === url && (
        <AvatarViewer
          url={url}
          name={name}
          onClose={() => setViewed(null)}
          onBroken={() => {
            setBroken({ url, connection });
            setViewed(null);
          }}
        />
      )}
    </>
  );
}

interface IdentityProps {
  readonly card: ProfileCard;
  readonly initialQrOpen?: boolean;
}

export function Identity({ card, initialQrOpen = false }: IdentityProps) {
  const { displayName, username, status, subLabel, customStatus } = card;
  const [codeShown, setCodeShown] = useState(initialQrOpen);
  return (
    <>
      <View>
        <Text role="heading" numberOfLines={2} style={styles.name}>
          {displayName}
        </Text>
        <View style={styles.handleLine}>
          {username !== undefined && (
            <>
              <Text selectable numberOfLines={2} style={styles.handle}>
                {username}
              </Text>
              <IconButton
                name="qr"
                variant="plain"
                size={CODE_BUTTON}
                glyphSize={18}
                expanded={codeShown}
                accessibilityLabel="Friend code"
                testID="profile-friend-code"
                onPress={() => setCodeShown(!codeShown)}
              />
            </>
          )}
        </View>
        <View style={styles.presence}>
          {status && <View style={[styles.dot, { backgroundColor: STATUS_COLOR[status] }]} />}
          <Text style={styles.presenceText}>{subLabel ?? EMPTY_LINE}</Text>
        </View>
        {customStatus !== undefined && <WrittenText style={styles.presenceText}>{customStatus}</WrittenText>}
      </View>
      {codeShown && username !== undefined && <FriendQr handle={username} who={displayName} />}
    </>
  );
}

const AVATAR = 84;
const AVATAR_RING = 4;
const CODE_BUTTON = 32;

const styles = createStyles({
  back: {
    position: 'absolute',
    left: space.md,
    zIndex: 1,
    width: 40,
    height: 40,
    borderRadius: 20,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: 'rgba(0,0,0,0.4)',
  },
  pressed: { opacity: 0.65 },
  avatar: {
    alignSelf: 'flex-start',
    marginTop: -(AVATAR / 2 + AVATAR_RING),
    marginLeft: -AVATAR_RING,
    marginBottom: -space.sm,
    borderRadius: AVATAR,
    borderWidth: AVATAR_RING,
    borderColor: colors.bg,
    backgroundColor: colors.bg,
  },
  avatarPressed: { opacity: 0.85 },
  name: { color: colors.text, fontSize: 24, lineHeight: 30, fontWeight: '700' },
  /** Keeps its room until the server has sent the handle, as the buttons below would otherwise move. */
  handleLine: { minHeight: CODE_BUTTON, flexDirection: 'row', alignItems: 'center', gap: space.xs },
  handle: { flexShrink: 1, minWidth: 0, color: colors.textDim, fontSize: typeScale.title },
  presence: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  dot: { width: 9, height: 9, borderRadius: 5 },
  presenceText: { color: colors.textDim, fontSize: typeScale.bodyLg },
});
