import { StyleSheet, View } from 'react-native';
import { useSelfUpdate } from '../../account/updates/useSelfUpdate';
import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import { useSafeInsets } from '../../ui/safeArea';
import { UpdateBanner, updateBannerVisible } from '../../ui/settings/UpdateBanner';
import { colors, space } from '../../ui/theme';

interface TopStripProps {
  /** A sheet lies over the app. */
  readonly covered: boolean;
  /** The sheet lies over the profile alone and has to reach up here, too. */
  readonly dimmed: boolean;
}

export const useHasTopStrip = (): boolean =>
  useStore(usePhone().selfUpdate, ({ state, available }) => updateBannerVisible(state, available));

/** The app's own update, above everything else. */
export function TopStrip({ covered, dimmed }: TopStripProps) {
  const update = useSelfUpdate(usePhone().selfUpdate);
  const { top } = useSafeInsets();
  return (
    <View aria-hidden={covered || dimmed} style={[styles.strip, dimmed && styles.untouchable]}>
      <View style={{ paddingTop: top + space.sm, paddingHorizontal: space.sm }}>
        <UpdateBanner {...update} />
      </View>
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
