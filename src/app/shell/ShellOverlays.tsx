// What lies over the shell's one view: the profile, the sheets and the notices.
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { closeProfile } from '../../phone/navigation/navigationState';
import { usePhone } from '../../phone/usePhone';
import { useLazyCode } from '../../state/hooks/useLazyCode';
import { useStore } from '../../state/hooks/useStore';
import { unseenInPlace } from '../../ui/browserProps';
import { column } from '../../ui/column';
import { LazyScreen } from '../../ui/controls/LazyScreen';
import { ScreenBoundary } from '../../ui/controls/ScreenBoundary';
import { createStyles } from '../../ui/createStyles';
import { MovingRows } from '../../ui/overlays/MovingRows';
import { AppNotice } from '../../ui/overlays/NoticeLine';
import { useSafeInsets } from '../../ui/safeArea';
import { colors } from '../../ui/theme';
import { laterViews } from './laterViews';
import { useOverShell } from './overShell';
import { TopStrip, useHasTopStrip } from './TopStrip';
import { useJoinSheetOpen } from './useJoinSheetOpen';

function useSheetOpen(): boolean {
  const joinOpen = useJoinSheetOpen();
  const linkOpen = useStore(usePhone().links, ({ pendingFriendHandle }) => pendingFriendHandle !== null);
  const forwarding = useStore(useOverShell().forwarded, (subject) => subject !== null);
  return joinOpen || linkOpen || forwarding;
}

/** `children` is the shell's one view. */
export function ShellOverlays({ children }: { readonly children: ReactNode }) {
  const { navigation } = usePhone();
  const over = useOverShell();
  const profile = useStore(navigation, (now) => now.profile);
  const reporting = useStore(over.reporting);
  const sheetOpen = useSheetOpen();
  const later = useLazyCode(laterViews, sheetOpen);
  const stripShown = useHasTopStrip();
  const { top } = useSafeInsets();
  return (
    // The bar of a call and the banner of an update move the whole page as they appear and disappear.
    <MovingRows style={[styles.shell, column.screens]}>
      {stripShown && <TopStrip covered={sheetOpen} dimmed={reporting} />}
      <View style={[styles.body, stripShown && { marginTop: -top }]}>
        {/* What is covered is hidden from screen readers, too, and under a profile from the keyboard. */}
        <View aria-hidden={sheetOpen || profile !== null} style={[styles.body, profile && unseenInPlace]}>
          {children}
        </View>
        {profile && (
          <View aria-hidden={sheetOpen} style={styles.over}>
            <ScreenBoundary
              key={profile.userId}
              leave={{ label: 'Back', onPress: () => navigation.go(closeProfile) }}
            >
              <LazyScreen from={laterViews}>{({ Profile }) => <Profile target={profile} />}</LazyScreen>
            </ScreenBoundary>
          </View>
        )}
        <AppNotice />
      </View>
      {later && <later.Sheets />}
    </MovingRows>
  );
}

const styles = createStyles({
  shell: { flex: 1, backgroundColor: colors.bg },
  body: { flex: 1, minHeight: 0 },
  over: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 },
});
