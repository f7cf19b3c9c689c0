import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { createStyles } from '../../createStyles';
import { closeWithKeyboard } from '../../keyboard/closeWithKeyboard';
import { useKeyboardHeight } from '../../keyboard/height';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetHead } from '../../overlays/SheetHead';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { LiveRegion } from './LiveRegion';
import { Why } from './Why';

interface FormSheetProps {
  readonly title: string;
  readonly hint?: string;
  /** What went wrong with the last write. */
  readonly error?: string | null;
  /** The result of the form, such as a price; always in view above its buttons. */
  readonly outcome?: ReactNode;
  readonly status?: string;
  /** The buttons, which stay in view. */
  readonly buttons: ReactNode;
  /** Only as high as its text, for a form that can't be filled in yet. */
  readonly isBrief?: boolean;
  readonly children: ReactNode;
  readonly onClose: () => void;
}

/**
 * A form in a sheet, with its messages and buttons always in view at the foot. It takes the whole height: if it grew and
 * shrank with what is chosen, its buttons would move under the finger.
 */
export function FormSheet({
  title,
  hint,
  error = null,
  outcome,
  status = '',
  buttons,
  isBrief = false,
  children,
  onClose,
}: FormSheetProps) {
  const keyboard = useKeyboardHeight();
  return (
    <BottomSheet
      scrollable
      accessibilityLabel={title}
      extraBottomPad={keyboard}
      sheetStyle={!isBrief && styles.sheet}
      onClose={closeWithKeyboard(onClose)}
      footer={
        <View style={styles.foot}>
          <LiveRegion assertive>{error !== null && <Why>{error}</Why>}</LiveRegion>
          <LiveRegion>{outcome}</LiveRegion>
          <LiveRegion>{status !== '' && <Text style={styles.status}>{status}</Text>}</LiveRegion>
          <View style={styles.buttons}>{buttons}</View>
        </View>
      }
    >
      <SheetHead title={title} {...(hint === undefined ? {} : { hint })} />
      <View style={styles.fields}>{children}</View>
    </BottomSheet>
  );
}

const styles = createStyles({
  sheet: { flexGrow: 1 },
  fields: { gap: space.lg, paddingHorizontal: space.md, paddingBottom: space.md },
  foot: {
    gap: space.sm,
    paddingTop: space.sm,
    paddingHorizontal: space.md,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
  },
  status: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 17 },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'flex-end', gap: space.sm },
});
