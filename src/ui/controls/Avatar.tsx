import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { avatarInitial } from '../../vocabulary/people/names';
import type { PresenceStatus } from '../../vocabulary/people/people';
import { allowedMediaUrl } from '../../vocabulary/server';
import { createStyles } from '../createStyles';
import { useServer } from '../serverContext';
import { Text } from '../Text';
import { colors, STATUS_COLOR } from '../theme';
import { avatarLetterColor, resolveAvatarColor } from './avatarColors';

import { CheckedPicture } from './CheckedPicture';

export { resolveAvatarColor as accentColor } from './avatarColors';

interface AvatarImageProps {
  url: string;
  size: number;
  borderRadius: number;
  onError?: () => void;
}

/** A remote picture that renders nothing if its address isn't allowed or it can't be loaded. */
export function AvatarImage(props: AvatarImageProps) {
  const url = allowedMediaUrl(props.url, useServer().serverUrl);
  // With a new address the picture is tried again, even if the last one failed.
  return url && <Picture key={url} {...props} url={url} />;
}

function Picture({ url, size, borderRadius, onError }: AvatarImageProps) {
  const { connections } = useServer();
  const [failed, setFailed] = useState(false);
  /** Value of `connections` when the picture was last requested. */
  const [askedAt, setAskedAt] = useState(connections.get);
  useEffect(() => {
    if (!failed) return;
    const askAgain = () => {
      const now = connections.get();
      if (now === askedAt) return;
      setAskedAt(now);
      setFailed(false);
    };
    // The connection may have returned before the failure was reported.
    askAgain();
    return connections.subscribe(askAgain);
  }, [failed, askedAt, connections]);
  if (failed) return null;
  return (
    <CheckedPicture
      url={url}
      size={size}
      borderRadius={borderRadius}
      onError={() => {
        setFailed(true);
        onError?.();
      }}
    />
  );
}

interface AvatarProps {
  size?: number;
  accent?: string;
  /** What the colour is hashed from: the user id, or a `PeerAvatar`'s seed. */
  userId?: string;
  name?: string;
  avatarUrl?: string;
  status?: PresenceStatus;
  onImgError?: () => void;
}

export function Avatar({ size = 40, accent, userId, name, avatarUrl, status, onImgError }: AvatarProps) {
  const borderRadius = size / 2;
  const backgroundColor = resolveAvatarColor(accent, userId);
  const circle = (
    <View aria-hidden style={[styles.circle, { width: size, height: size, borderRadius, backgroundColor }]}>
      <Text
        maxFontSizeMultiplier={1}
        style={[styles.initial, { fontSize: size * 0.42, color: avatarLetterColor(backgroundColor) }]}
      >
        {avatarInitial(name ?? '')}
      </Text>
      {avatarUrl ? (
        <AvatarImage url={avatarUrl} size={size} borderRadius={borderRadius} onError={onImgError} />
      ) : null}
    </View>
  );
  if (!status) return circle;
  const dot = Math.round(size * 0.3);
  return (
    <View style={{ width: size, height: size }}>
      {circle}
      <View
        style={[
          styles.dot,
          {
            width: dot,
            height: dot,
            borderRadius: dot / 2,
            borderWidth: size >= 40 ? 2.5 : 2,
            backgroundColor: STATUS_COLOR[status],
          },
        ]}
      />
    </View>
  );
}

const styles = createStyles({
  circle: { alignItems: 'center', justifyContent: 'center', flexShrink: 0, overflow: 'hidden' },
  initial: { fontWeight: '700' },
  dot: { position: 'absolute', right: -1, bottom: -1, borderColor: colors.bg },
});
