import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { SelfUpdateControls, SelfUpdateState } from '../../account/native/selfUpdate';
import type { UpdateManifest } from '../../account/native/selfUpdateCore';
import { ActionButton } from '../controls/ActionButton';
import { HitArea } from '../controls/HitArea';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../theme';

const FIRST_INSTALL_HINT =
  'The first time, Android asks to let Rozerivu install updates. Tap Settings, turn on “Allow from this source”, then come back and tap Install.';
const ALLOW_INSTALLS = 'Allow installs from this app';

export function updateBannerVisible({ phase }: SelfUpdateState, available: UpdateManifest | null): boolean {
  if (phase === 'idle') return false;
  return available !== null || (phase !== 'available' && phase !== 'ready');
}

type UpdateBannerProps = Omit<SelfUpdateControls, 'onCheck'>;

/** The state of the app's own update, with the buttons that it needs. */
export function UpdateBanner(props: UpdateBannerProps) {
  const { state, available, onDismiss } = props;
  if (!updateBannerVisible(state, available)) return null;
  const version = ` · v${available?.versionName}`;
  switch (state.phase) {
    case 'downloading': {
      const percent = Math.round(state.progress * 100);
      return (
        <Card title={`Downloading update… ${percent}%`}>
          <View
            role="progressbar"
            aria-valuenow={percent}
            aria-valuemin={0}
            aria-valuemax={100}
            aria-label="Downloading update"
            style={styles.track}
          >
            <View style={[styles.fill, { width: `${percent}%` }]} />
          </View>
        </Card>
      );
    }
    case 'verifying':
      return <Card title="Verifying download…" />;
    case 'launching':
      return <Card title="Opening installer…" />;
    case 'error':
      return (
        <Card title="Update failed" body={state.message} onDismiss={onDismiss}>
          <Actions
            {...props}
            label="Try again"
            onPress={props.onRetry}
            offersSettings={state.stage === 'install'}
          />
        </Card>
      );
    case 'available':
      return (
        <Card title={`Update available${version}`} onDismiss={onDismiss}>
          {props.waitingForNetwork && <Text style={styles.body}>Will download automatically on Wi-Fi.</Text>}
          <Offer {...props} label="Download" onPress={props.onDownload} />
        </Card>
      );
    case 'ready':
      return (
        <Card title={`Update ready${version}`} onDismiss={onDismiss}>
          <Offer {...props} label="Install" onPress={props.onInstall} />
        </Card>
      );
  }
}

interface CardProps {
  title: string;
  body?: string;
  onDismiss?: () => void;
  children?: ReactNode;
}

const Card = ({ title, body, onDismiss, children }: CardProps) => (
  <View testID="update-banner" style={styles.card}>
    <View style={styles.head}>
      <Text style={styles.title}>{title}</Text>
      {onDismiss && (
        <Pressable
          role="button"
          aria-label="Dismiss"
          onPress={onDismiss}
          style={({ pressed }) => pressed && styles.pressed}
        >
          <HitArea x={15} y={15} />
          <Icon name="close" size={iconSize.sm} color={colors.textDim} />
        </Pressable>
      )}
    </View>
    {body !== undefined && <Text style={styles.body}>{body}</Text>}
    {children}
  </View>
);

interface ActionProps extends Pick<UpdateBannerProps, 'onOpenInstallSettings'> {
  label: string;
  onPress: () => void;
}

const Offer = (props: ActionProps & Pick<UpdateBannerProps, 'firstSelfInstall'>) => (
  <>
    {props.firstSelfInstall && <Text style={styles.body}>{FIRST_INSTALL_HINT}</Text>}
    <Actions {...props} offersSettings={props.firstSelfInstall} />
  </>
);

const Actions = ({
  label,
  onPress,
  offersSettings,
  onOpenInstallSettings,
}: ActionProps & { offersSettings: boolean }) => (
  <View style={styles.actions}>
    <ActionButton label={label} onPress={onPress} />
    {offersSettings && <UpdateLink label={ALLOW_INSTALLS} onPress={onOpenInstallSettings} />}
  </View>
);

export const UpdateLink = ({ label, onPress }: { label: string; onPress: () => void }) => (
  <Pressable
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.link, pressed && styles.pressed]}
  >
    <Text style={styles.linkText}>{label}</Text>
  </Pressable>
);

const styles = createStyles({
  card: {
    gap: space.sm,
    padding: space.md,
    borderRadius: radius.md,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    backgroundColor: colors.bgElevated,
  },
  head: { flexDirection: 'row', alignItems: 'flex-start', gap: space.md },
  title: { flex: 1, color: colors.text, fontSize: typeScale.title, fontWeight: '600' },
  body: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
  track: { height: 4, borderRadius: 2, overflow: 'hidden', backgroundColor: colors.bgInput },
  fill: { height: '100%', backgroundColor: colors.accent },
  actions: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: space.sm },
  link: { minHeight: touch.min, justifyContent: 'center', paddingHorizontal: space.sm },
  linkText: { color: colors.link, fontSize: typeScale.bodyLg, fontWeight: '600', textAlign: 'center' },
  pressed: { opacity: 0.65 },
});
