import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { MobileGateway } from '../account/mobileGateway.types';
import { useGatewayValue } from '../account/useMobileGateway';
import { Icon } from '../ui/Icon';
import { useSafeInsets } from '../ui/safeArea';
import { settingsButtonStyles } from '../ui/settingsRows';
import { Text } from '../ui/Text';
import { colors, iconSize, space, typeScale } from '../ui/theme';
import type { SelfUser } from '../vocabulary/people';
import { conversationUnreadTotals } from '../vocabulary/unread';
import { type ShellTab, TabBar } from './TabBar';

export interface MainShellProps {
  /** Null until the server has described the account. */
  self: SelfUser | null;
  gateway: MobileGateway;
  onLogout: () => void;
}

const PLACES: Record<ShellTab, { title: string; empty: string }> = {
  home: { title: 'Home', empty: 'Communities you join show up here.' },
  messages: { title: 'Messages', empty: 'Your conversations show up here.' },
  friends: { title: 'Friends', empty: 'People you add show up here.' },
  you: { title: 'You', empty: '' },
};

export function MainShell({ self, gateway, onLogout }: MainShellProps) {
  const [tab, setTab] = useState<ShellTab>('messages');
  const { top } = useSafeInsets();
  const messagesBadge = conversationUnreadTotals(
    useGatewayValue(gateway, (g) => g.unread),
    useGatewayValue(gateway, (g) => g.mentionUnread),
    useGatewayValue(gateway, (g) => g.groupUnread),
    useGatewayValue(gateway, (g) => g.groupMentionUnread),
  );
  const friendsBadge = useGatewayValue(gateway, (g) => g.incoming.length);
  const { title, empty } = PLACES[tab];
  return (
    <View style={styles.shell}>
      <View style={[styles.place, { paddingTop: top + space.lg }]}>
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        {tab === 'you' ? (
          <You self={self} onLogout={onLogout} />
        ) : (
          <View style={styles.centred}>
            <Text style={styles.dim}>{empty}</Text>
          </View>
        )}
      </View>
      <TabBar
        active={tab}
        onSelect={setTab}
        homeBadge={{ count: 0, mentions: 0 }}
        messagesBadge={messagesBadge}
        friendsBadge={friendsBadge}
        youDot={false}
      />
    </View>
  );
}

const You = ({ self, onLogout }: Omit<MainShellProps, 'gateway'>) => (
  <View style={styles.you}>
    {self && (
      <View>
        <Text style={styles.name}>{self.displayName}</Text>
        <Text selectable style={styles.dim}>
          {self.username}
        </Text>
      </View>
    )}
    <Pressable role="button" onPress={onLogout} style={settingsButtonStyles.signOut}>
      <Icon name="logout" size={iconSize.sm} color={colors.dangerText} />
      <Text style={settingsButtonStyles.signOutText}>Sign out</Text>
    </Pressable>
  </View>
);

const styles = StyleSheet.create({
  shell: { flex: 1, backgroundColor: colors.bg },
  place: { flex: 1, paddingHorizontal: space.lg },
  title: { color: colors.text, fontSize: 24, fontWeight: '700' },
  centred: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  dim: { color: colors.textDim, fontSize: typeScale.bodyLg },
  you: { gap: space.xl, paddingTop: space.xl },
  name: { color: colors.text, fontSize: 18, fontWeight: '600' },
});
