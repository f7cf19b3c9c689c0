import { View } from 'react-native';
import { avatarInitial, communityInitials } from '../../vocabulary/people/names';
import { AvatarImage, accentColor } from '../controls/Avatar';
import { avatarLetterColor } from '../controls/avatarColors';
import { createStyles } from '../createStyles';
import { Text } from '../Text';

interface CommunityIconProps {
  readonly name: string;
  readonly accent?: string;
  readonly iconUrl?: string;
  /** The colour is made from it if there is no accent. */
  readonly id: string;
  readonly size?: number;
}

/** A community's picture, or its initials. */
export function CommunityIcon({ name, accent, iconUrl, id, size = 44 }: CommunityIconProps) {
  const initials = communityInitials(name);
  const isPair = initials !== avatarInitial(name);
  const borderRadius = 0.3 * size;
  const backgroundColor = accentColor(accent, id);
  return (
    <View aria-hidden style={[styles.tile, { width: size, height: size, borderRadius, backgroundColor }]}>
      <Text
        numberOfLines={1}
        maxFontSizeMultiplier={1}
        style={[
          styles.initials,
          { fontSize: size * (isPair ? 0.34 : 0.42), color: avatarLetterColor(backgroundColor) },
        ]}
      >
        {initials}
      </Text>
      {iconUrl ? <AvatarImage url={iconUrl} size={size} borderRadius={borderRadius} /> : null}
    </View>
  );
}

const styles = createStyles({
  tile: { alignItems: 'center', justifyContent: 'center', flexShrink: 0, overflow: 'hidden' },
  initials: { fontWeight: '700' },
});
