import { StyleSheet, View } from 'react-native';
import { useSafeInsets } from '../../ui/safeArea';
import { UpdateBanner, updateBannerVisible } from '../../ui/settings/UpdateBanner';
import { colors, space } from '../../ui/theme';
import { CallBar } from '../neighbours/calls';
import type { Shell } from './shellContext';

interface TopStripProps {
  readonly shell: Shell;
  /** A sheet lies over the app. */
  readonly covered: boolean;
  /** The sheet lies over the profile alone and has to reach up here, too. */
  readonly dimmed: boolean;
}

export const hasTopStrip = ({ host, update }: Pick<Shell, 'host' | 'update'>): boolean =>
  host.bar !== null || updateBannerVisible(update.state, update.available);

/** The running call and the app's own update, above everything else. */
export function TopStrip({ shell, covered, dimmed }: TopStripProps) {
  const { host, update } = shell;
  const { top } = useSafeInsets();
  return (
    <View aria-hidden={covered || dimmed} style={[styles.strip, dimmed && styles.untouchable]}>
      {host.bar && CallBar && <CallBar {...host.bar} topInset={top} />}
      {updateBannerVisible(update.state, update.available) && (
        <View style={{ paddingTop: (host.bar ? 0 : top) + space.sm, paddingHorizontal: space.sm }}>
          <UpdateBanner {...update} />
        </View>
      )}
      {dimmed && <View style={styles.scrim} />}
    </View>
  );
}

const styles = StyleSheet.create({
  // Hides the space that the screens below leave for the system's own strip.
  strip: { zIndex: 1, backgroundColor: colors.bg },
  untouchable: { pointerEvents: 'none' },
  scrim: { ...StyleSheet.absoluteFillObject, backgroundColor: colors.scrimHeavy },
});
