import { useEffect, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { setPref } from '../../../account/prefs';
import { avatarActions } from '../../../media/refusals';
import { openProfile } from '../../../phone/navigation/whereabouts';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { systemClock } from '../../../platform/clock';
import { useOnForeground } from '../../../state/hooks/useIsForeground';
import { useStore } from '../../../state/hooks/useStore';
import { prefsStore } from '../../../state/stores/prefsCache';
import { Avatar } from '../../../ui/controls/Avatar';
import {
  SettingsAction,
  SettingsSection,
  SettingsToggle,
  SettingsValue,
  settingsButtonStyles,
} from '../../../ui/controls/settingsRows';
import { notificationsBlocked, requestNotifications } from '../../../ui/device/permissions';
import { Icon } from '../../../ui/Icon';
import { profileTargetOf } from '../../../ui/people/profile/profileCard';
import { useSafeInsets } from '../../../ui/safeArea';
import { Text } from '../../../ui/Text';
import { colors, iconSize, radius, space, typeScale } from '../../../ui/theme';
import type { SelfUser } from '../../../vocabulary/people/people';
import {
  activeCustomStatus,
  CUSTOM_STATUS_PLACEMENT,
  customStatusLabel,
} from '../../../vocabulary/people/presence';
import { askSignOut } from '../../askSignOut';

/** Kept current while the person is away in the system's settings. */
function useNotificationsBlocked(onRefused: () => void) {
  const [blocked, setBlocked] = useState(false);
  const check = () => void notificationsBlocked().then(setBlocked);
  useEffect(check, []);
  useOnForeground(check);
  const ask = async () => {
    if ((await requestNotifications()) === 'denied') onRefused();
    check();
  };
  return { blocked, ask };
}

export function YouView() {
  const phone = usePhone();
  const { session, gateway, navigation, notices } = phone;
  const self = useStore(session, (now) => now.self);
  const messageNotifications = useStore(prefsStore, (prefs) => prefs.messageNotifications);
  const { top } = useSafeInsets();
  const { blocked, ask } = useNotificationsBlocked(() =>
    notices.showNotice('Allow notifications for Rozerivu in your browser’s settings.'),
  );
  const status = activeCustomStatus(self?.customStatus, systemClock.now());

  return (
    <ScrollView contentContainerStyle={[styles.page, { paddingTop: top + space.lg }]}>
      <Text role="heading" style={styles.title}>
        You
      </Text>
      <OwnCard
        self={self}
        onOpen={(me) => navigation.go(openProfile(profileTargetOf({ ...me, userId: me.id })))}
      />
      <ProfilePicture hasPicture={self?.avatarUrl !== undefined} />
      {status && (
        <SettingsSection title="Status">
          <SettingsValue label={customStatusLabel(status)} hint={CUSTOM_STATUS_PLACEMENT} value="" />
        </SettingsSection>
      )}
      <SettingsSection title="Notifications">
        {blocked && (
          <SettingsAction
            tone="danger"
            label="Notifications are off"
            hint="Messages show no banner while you’re not in the app. Tap to turn notifications on."
            onPress={ask}
          />
        )}
        <SettingsToggle
          label="Message notifications"
          hint="A banner when a message arrives while you’re not in the app."
          value={messageNotifications}
          onChange={(on) => setPref('messageNotifications', on)}
        />
      </SettingsSection>
      <SettingsSection title="Privacy">
        <SettingsToggle
          label="Send read receipts"
          hint="Friends see when you’ve read their messages, and you see when they’ve read yours. Off, neither of you sees “Seen” (you’ll still see “Delivered”)."
          value={self?.readReceipts ?? true}
          disabled={!self}
          onChange={gateway.setReadReceipts}
        />
        <SettingsToggle
          label="Share my last seen"
          hint="Friends can see when you were last online, and you can see theirs. Off, neither of you sees a last-seen time. It doesn’t hide that you’re online: friends still see your green dot while you’re using Rozerivu."
          value={self?.shareLastSeen ?? true}
          disabled={!self}
          onChange={gateway.setShareLastSeen}
        />
      </SettingsSection>
      <Pressable role="button" onPress={() => void askSignOut(phone)} style={settingsButtonStyles.signOut}>
        <Icon name="logout" size={iconSize.sm} color={colors.dangerText} />
        <Text style={settingsButtonStyles.signOutText}>Sign out</Text>
      </Pressable>
    </ScrollView>
  );
}

/** Absent where the server keeps no pictures. */
function ProfilePicture({ hasPicture }: { readonly hasPicture: boolean }) {
  const { gateway, notices } = usePhone();
  const avatar = useGatewayValue(gateway, (g) => g.avatar);
  const isOffered = useGatewayValue(gateway, (g) => g.features.avatars === true);
  if (!isOffered) return null;
  const { busy, onChange, onRemove } = avatarActions(avatar, notices.showNotice);
  return (
    <SettingsSection title="Profile picture">
      <SettingsAction
        label={busy ? 'Uploading…' : hasPicture ? 'Change picture' : 'Add a picture'}
        hint="Square-cropped and shrunk on this phone before it’s uploaded."
        busy={busy}
        onPress={onChange}
      />
      {hasPicture && (
        <SettingsAction
          tone="danger"
          label="Remove picture"
          hint="Go back to your initials and colour."
          disabled={busy}
          onPress={onRemove}
        />
      )}
    </SettingsSection>
  );
}

const OwnCard = ({ self, onOpen }: { self: SelfUser | null; onOpen: (self: SelfUser) => void }) => (
  <Pressable
    role={self ? 'button' : undefined}
    aria-label={self ? 'View your profile' : undefined}
    disabled={!self}
    onPress={() => self && onOpen(self)}
    style={({ pressed }) => [styles.card, pressed && styles.pressed]}
  >
    <Avatar
      size={56}
      name={self?.displayName ?? '?'}
      userId={self?.id ?? 'me'}
      accent={self?.avatarAccent}
      avatarUrl={self?.avatarUrl}
    />
    <View style={styles.names}>
      <Text numberOfLines={1} style={styles.name}>
        {self?.displayName ?? 'Connecting…'}
      </Text>
      {self && (
        <Text numberOfLines={1} style={styles.handle}>
          {self.username}
        </Text>
      )}
    </View>
    {self && <Icon name="chevronRight" size={iconSize.sm} color={colors.textFaint} />}
  </Pressable>
);

const styles = StyleSheet.create({
  page: { flexGrow: 1, paddingHorizontal: space.lg, paddingBottom: space.xl },
  title: { color: colors.text, fontSize: 24, fontWeight: '700', marginBottom: space.lg },
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.lg,
    padding: space.lg,
    marginBottom: space.lg,
    borderRadius: radius.md,
    backgroundColor: colors.bgElevated,
  },
  pressed: { backgroundColor: colors.bgInput },
  names: { flex: 1, minWidth: 0, gap: 2 },
  name: { color: colors.text, fontSize: 18, fontWeight: '600' },
  handle: { color: colors.textDim, fontSize: typeScale.bodyLg },
});
