import { StyleSheet, View } from 'react-native';
import { ActionButton } from '../../ui/lists/ActionButton';
import { useSafeInsets } from '../../ui/safeArea';
import { Text } from '../../ui/Text';
import { colors, space, typeScale } from '../../ui/theme';
import type { ShellViewProps } from '../shell';

export const HomeView = ({ shell }: ShellViewProps) => <NoCommunities onJoin={shell.openJoinSheet} />;

function NoCommunities({ onJoin }: { readonly onJoin: () => void }) {
  const { top } = useSafeInsets();
  return (
    <View style={[styles.empty, { paddingTop: top + space.md }]}>
      <Text role="heading" style={styles.title}>
        Communities
      </Text>
      <Text style={styles.text}>
        You're not in any communities yet. Join one with an invite code or link — creating a community is
        still done from Rozerivu on your computer.
      </Text>
      <ActionButton label="Join a community" onPress={onJoin} />
    </View>
  );
}

const styles = StyleSheet.create({
  empty: { flex: 1, alignItems: 'flex-start', gap: space.lg, paddingHorizontal: space.lg },
  title: { color: colors.text, fontSize: 24, fontWeight: '700' },
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 21 },
});
