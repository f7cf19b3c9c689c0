import { useCallback, useEffect, useState } from 'react';
import { ActivityIndicator, Pressable, View } from 'react-native';
import { canUseFullScreenIntent, hasRinger, openFullScreenIntentSettings } from '../../calls/callNotify';
import { pushProject } from '../../platform/notifications/pushProject';
import { useOnForeground } from '../../state/hooks/useIsForeground';
import { createStyles } from '../../ui/createStyles';
import {
  ANDROID_CAMERA,
  ANDROID_MIC,
  checkAndroidPermission,
  checkNotifications,
  type PermissionResult,
  requestCamera,
  requestMicrophone,
  requestNotifications,
} from '../../ui/device/permissions';
import { Icon, type IconName } from '../../ui/Icon';
import { Text } from '../../ui/Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../../ui/theme';
import { AuthHeading } from '../auth/widgets';
import { CentredColumn } from '../CentredColumn';

/** The texts promise only what this device can do. */
const texts = hasRinger
  ? {
      subtitle: 'A few permissions so calls reach you reliably — even when your phone is locked.',
      notifications: 'Ring and show incoming calls, even when the app is closed.',
      settings: "your phone's app settings",
    }
  : {
      subtitle: `A few permissions so that you miss nothing${pushProject ? '' : ' while Rozerivu is open'}.`,
      notifications: pushProject
        ? 'Show messages and ring for calls, even when Rozerivu is closed.'
        : 'Show what is new while you use other apps, on a phone for about a minute. Nothing arrives once Rozerivu is closed.',
      settings: "your browser's settings",
    };

/** Asks once for what calls need; "Continue" ends it whatever was allowed. */
export function PermissionOnboardingScreen({ onDone }: { onDone: () => void }) {
  const [notifications, setNotifications] = useState<PermissionResult>('unknown');
  const [microphone, setMicrophone] = useState<PermissionResult>('unknown');
  const [camera, setCamera] = useState<PermissionResult>('unknown');
  const [fullScreen, setFullScreen] = useState(true);
  const [requesting, setRequesting] = useState(false);

  const refresh = useCallback(async () => {
    setNotifications(await checkNotifications());
    setMicrophone(await checkAndroidPermission(ANDROID_MIC));
    setCamera(await checkAndroidPermission(ANDROID_CAMERA));
    setFullScreen(canUseFullScreenIntent());
  }, []);
  useEffect(() => {
    void refresh();
  }, [refresh]);
  useOnForeground(refresh);

  const request = async () => {
    setRequesting(true);
    // One after another, so that the system's questions don't cover each other.
    setNotifications(await requestNotifications());
    setMicrophone(await requestMicrophone());
    setCamera(await requestCamera());
    setFullScreen(canUseFullScreenIntent());
    setRequesting(false);
  };

  const refused = [
    notifications === 'denied' && 'notifications',
    microphone === 'denied' && 'the microphone',
    camera === 'denied' && 'the camera',
  ].filter((name) => name !== false);
  const allGranted = [notifications, microphone, camera].every((answer) => answer === 'granted');
  const allowLabel = allGranted ? 'Permissions allowed' : 'Allow permissions';
  return (
    <CentredColumn>
      <AuthHeading text="Set up Rozerivu" style={styles.title} />
      <Text style={styles.subtitle}>{texts.subtitle}</Text>
      <PermCard
        icon="bell"
        label="Notifications"
        why={texts.notifications}
        granted={notifications === 'granted'}
      />
      <PermCard
        icon="mic"
        label="Microphone"
        why="So people can hear you on a call."
        granted={microphone === 'granted'}
      />
      <PermCard
        icon="camera"
        label="Camera"
        why="For video calls and scanning a QR code to sign in."
        granted={camera === 'granted'}
      />
      <Pressable
        role="button"
        aria-label={allowLabel}
        aria-busy={requesting}
        onPress={() => {
          if (!requesting) void request();
        }}
        style={[styles.button, styles.allow, (requesting || allGranted) && styles.dimmed]}
      >
        {requesting ? (
          <ActivityIndicator size="small" color={colors.onAccent} />
        ) : (
          <Text style={[styles.buttonText, { color: colors.onAccent }]}>{allowLabel}</Text>
        )}
      </Pressable>

      <View aria-live="polite">
        {refused.length > 0 && !requesting && (
          <Text style={styles.refused}>
            {`Not allowed: ${refused.join(', ')}. You can allow it in ${texts.settings}.`}
          </Text>
        )}
      </View>

      {hasRinger && (
        <View style={styles.group}>
          <PermCard
            icon="screen"
            label="Full-screen calls"
            why="Show incoming calls full-screen over your lock screen (a system setting)."
            granted={fullScreen}
            flush
          />
          {!fullScreen && (
            <Pressable
              role="button"
              onPress={openFullScreenIntentSettings}
              style={[styles.button, styles.framed, styles.inGroup]}
            >
              <Text style={styles.buttonText}>Open settings</Text>
            </Pressable>
          )}
        </View>
      )}

      <Pressable role="button" onPress={onDone} style={[styles.button, styles.framed]}>
        <Text style={styles.buttonText}>Continue</Text>
      </Pressable>
      <Text style={styles.foot}>You can change these anytime in {texts.settings}.</Text>
    </CentredColumn>
  );
}

interface PermCardProps {
  icon: IconName;
  label: string;
  why: string;
  granted: boolean;
  /** Leaves the frame to the group around it. */
  flush?: boolean;
}

function PermCard({ icon, label, why, granted, flush = false }: PermCardProps) {
  return (
    <View style={[styles.card, !flush && styles.frame]}>
      <Icon name={icon} size={iconSize.lg} color={granted ? colors.success : colors.textDim} />
      <View style={styles.cardText}>
        <Text style={styles.label}>{label}</Text>
        <Text style={styles.why}>{why}</Text>
      </View>
      {granted && (
        <View role="img" aria-label="Allowed">
          <Icon name="check" size={20} color={colors.success} />
        </View>
      )}
    </View>
  );
}

const frame = { borderWidth: 1, borderColor: colors.border, borderRadius: radius.md } as const;

const styles = createStyles({
  title: { color: colors.text, fontSize: 24, fontWeight: '700' },
  subtitle: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20, marginBottom: space.sm },
  frame,
  group: { ...frame, marginTop: space.sm },
  card: { flexDirection: 'row', alignItems: 'center', gap: space.md, padding: space.lg },
  cardText: { flex: 1, minWidth: 0, gap: 2 },
  label: { color: colors.text, fontSize: typeScale.title, fontWeight: '600' },
  why: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
  button: {
    minHeight: touch.min,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: space.lg,
    borderRadius: radius.md,
  },
  allow: { backgroundColor: colors.accent },
  framed: { borderWidth: 1, borderColor: colors.textFaint },
  inGroup: { marginHorizontal: space.lg, marginBottom: space.lg },
  dimmed: { opacity: 0.6 },
  buttonText: { color: colors.text, fontSize: typeScale.title, fontWeight: '600' },
  refused: { color: colors.warning, fontSize: typeScale.body, lineHeight: 18 },
  foot: { color: colors.textFaint, fontSize: typeScale.meta, textAlign: 'center' },
});
