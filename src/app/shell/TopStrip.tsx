import { StyleSheet, View } from 'react-native';
import { useSelfUpdate } from '../../account/native/useSelfUpdate';
import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import { CallBar } from '../../ui/calls/CallBar';
import { callBarLabel, silenceLine } from '../../ui/calls/callTexts';
import { column } from '../../ui/column';
import { createStyles } from '../../ui/createStyles';
import { NewlyShown } from '../../ui/overlays/NewlyShown';
import { useSafeInsets } from '../../ui/safeArea';
import { UpdateBanner, updateBannerVisible } from '../../ui/settings/UpdateBanner';
import { colors, space } from '../../ui/theme';

interface TopStripProps {
  /** A sheet lies over the app. */
  readonly covered: boolean;
  /** A sheet that lies over the profile alone doesn't reach this strip, which then dims itself. */
  readonly dimmed: boolean;
}

const useHasUpdate = (): boolean =>
  useStore(usePhone().selfUpdate, ({ state, available }) => updateBannerVisible(state, available));

const useHasCall = (): boolean => useStore(usePhone().callPlace, (place) => place === 'bar');

export function useHasTopStrip(): boolean {
  const hasUpdate = useHasUpdate();
  return useHasCall() || hasUpdate;
}

/** The running call and the app's own update, above everything else. */
export function TopStrip({ covered, dimmed }: TopStripProps) {
  const { top } = useSafeInsets();
  const hasCall = useHasCall();
  return (
    <View aria-hidden={covered || dimmed} style={[styles.strip, dimmed && styles.untouchable]}>
      {hasCall && <Call topInset={top} />}
      {useHasUpdate() && <Update topInset={hasCall ? 0 : top} />}
      {dimmed && <View style={[styles.scrim, column.outgrown]} />}
    </View>
  );
}

function Call({ topInset }: { readonly topInset: number }) {
  const { calls, callPlace } = usePhone();
  const call = useStore(calls.call);
  const title = useStore(calls.title);
  return (
    <NewlyShown question>
      <CallBar
        label={callBarLabel(call, call.participants.size + 1)}
        title={silenceLine(call) ?? title}
        topInset={topInset}
        onReturn={callPlace.restore}
        onLeave={call.leave}
      />
    </NewlyShown>
  );
}

const Update = ({ topInset }: { readonly topInset: number }) => (
  <View style={{ paddingTop: topInset + space.sm, paddingHorizontal: space.sm }}>
    <UpdateBanner {...useSelfUpdate(usePhone().selfUpdate)} />
  </View>
);

const styles = createStyles({
  // Covers the space that the screens below leave for the system's status bar.
  strip: { zIndex: 1, backgroundColor: colors.bg },
  untouchable: { pointerEvents: 'none' },
  scrim: { ...StyleSheet.absoluteFillObject, backgroundColor: colors.scrimHeavy },
});
