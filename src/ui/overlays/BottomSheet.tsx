import type { ReactNode } from 'react';
import {
  ScrollView,
  StatusBar,
  type StyleProp,
  StyleSheet,
  useWindowDimensions,
  View,
  type ViewStyle,
} from 'react-native';
import { column } from '../column';
import { createStyles } from '../createStyles';
import { useSafeInsets } from '../safeArea';
import { colors, space, touch } from '../theme';
import { entrance } from './entrance';
import { ModalWindow } from './ModalWindow';
import { AppNotice } from './NoticeLine';

const GAP_ABOVE = 16;
/** For a panel whose body and footer don't fit, such as over the keyboard of a phone on its side. */
const SCROLLS: object = { overflowY: 'auto' };

interface SheetRoom {
  windowHeight: number;
  insets: { top: number; bottom: number };
  statusBar: number | undefined;
  extraBottomPad: number;
}

export function sheetRoom({ windowHeight, insets, statusBar = 0, extraBottomPad }: SheetRoom) {
  return {
    paddingBottom: insets.bottom + space.sm + extraBottomPad,
    maxHeight: windowHeight - Math.max(insets.top, statusBar) - GAP_ABOVE,
  };
}

interface BottomSheetProps {
  onClose: () => void;
  /** Called on back instead of `onClose`, for a sheet with an inner step to close first. */
  onBack?: () => void;
  /** Further space below the content, such as the keyboard's height. */
  extraBottomPad?: number;
  scrollable?: boolean;
  sheetStyle?: StyleProp<ViewStyle>;
  /** Stays visible below a scrolling body. */
  footer?: ReactNode;
  accessibilityLabel?: string;
  children?: ReactNode;
}

/** A panel that slides up from the bottom over the dimmed app. To close it, stop rendering it. */
export function BottomSheet({
  onClose,
  onBack = onClose,
  extraBottomPad = 0,
  scrollable = false,
  sheetStyle,
  footer,
  accessibilityLabel,
  children,
}: BottomSheetProps) {
  const insets = useSafeInsets();
  const { height: windowHeight } = useWindowDimensions();
  const room = sheetRoom({ windowHeight, insets, statusBar: StatusBar.currentHeight, extraBottomPad });
  return (
    <ModalWindow onBack={onBack} onClose={onClose} label={accessibilityLabel}>
      <View style={styles.window}>
        {/* Beside the panel instead of around it, so that touches on the panel don't close the sheet. Not a Pressable, which would take the focus. */}
        <View aria-hidden testID="sheet-backdrop" style={styles.backdrop} {...{ onClick: onClose }} />
        <View style={[column.content, styles.panel, SCROLLS, room, sheetStyle, entrance.slidesUp]}>
          <View style={styles.grabber} />
          {scrollable ? (
            <ScrollView keyboardShouldPersistTaps="handled" style={styles.body}>
              {children}
            </ScrollView>
          ) : (
            children
          )}
          {footer}
        </View>
        <AppNotice />
      </View>
    </ModalWindow>
  );
}

const styles = createStyles({
  window: { flex: 1, justifyContent: 'flex-end' },
  backdrop: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0, backgroundColor: colors.scrim },
  panel: {
    backgroundColor: colors.bg,
    borderTopLeftRadius: 18,
    borderTopRightRadius: 18,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderLeftWidth: StyleSheet.hairlineWidth,
    borderRightWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    paddingTop: space.sm,
    paddingHorizontal: space.sm,
  },
  // Room for one field. Without any, Chromium would put each word that is written at its start.
  body: { minHeight: touch.min },
  grabber: {
    width: 36,
    height: 4,
    borderRadius: 2,
    marginBottom: 10,
    alignSelf: 'center',
    backgroundColor: colors.border,
  },
});
