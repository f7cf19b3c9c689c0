import { StyleSheet, View } from 'react-native';
import { avatarInitial, communityInitials } from '../../vocabulary/people/names';
import { AvatarImage, accentColor } from '../controls/Avatar';
import { Text } from '../Text';
import { colors } from '../theme';

interface CommunityIconProps {
  readonly name: string;
  readonly accent?: string;
  readonly iconUrl?: string;
  /** What the colour is made from where there is no accent. */
  readonly id: string;
  readonly size?: number;
}

/** A community's picture, or its initials. */
export function CommunityIcon({ name, accent, iconUrl, id, size = 44 }: CommunityIconProps) {
  const initials = communityInitials(name);
  const isPair = initials !== avatarInitial(name);
  const borderRadius = 0.3 * size;
  return (
    <View
      aria-hidden
      style={[
        styles.tile,
        { width: size, height: size, borderRadius, backgroundColor: accentColor(accent, id) },
      ]}
    >
      <Text
        numberOfLines={1}
        allowFontScaling={false}
        style={[styles.initials, { fontSize: size * (isPair ? 0.34 : 0.42) }]}
      >
        {initials}
      </Text>
      {iconUrl ? <AvatarImage url={iconUrl} size={size} borderRadius={borderRadius} /> : null}
    </View>
  );
}

const styles = StyleSheet.create({
  tile: { alignItems: 'center', justifyContent: 'center', flexShrink: 0, overflow: 'hidden' },
  initials: { color: colors.text, fontWeight: '700' },
});
