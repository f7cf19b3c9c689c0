import { createContext, type ReactNode, use } from 'react';
import { StyleSheet, View } from 'react-native';
import { IconButton } from '../controls/IconButton';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, space } from '../theme';

interface SheetCardProps {
  readonly title: string;
  /** The close button at the top; absent if the sheet has one at its end. */
  readonly close?: { readonly spoken: string; readonly testID?: string; readonly onPress: () => void };
  readonly children: ReactNode;
}

/** Id for the title of a sheet, from which the surrounding dialog takes its name. */
export const SheetTitleId = createContext<string | undefined>(undefined);

/** The content of a `KeyboardSheetOverlay`. */
export const SheetCard = ({ title, close, children }: SheetCardProps) => (
  <View style={styles.card}>
    <View style={styles.head}>
      <Text nativeID={use(SheetTitleId)} role="heading" style={styles.title}>
        {title}
      </Text>
      {close && (
        <IconButton
          name="close"
          variant="plain"
          accessibilityLabel={close.spoken}
          testID={close.testID}
          onPress={close.onPress}
        />
      )}
    </View>
    {children}
  </View>
);

const styles = createStyles({
  card: {
    width: '100%',
    maxWidth: 560,
    alignSelf: 'center',
    gap: space.md,
    padding: space.lg,
    borderRadius: 18,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    backgroundColor: colors.bg,
  },
  head: { flexDirection: 'row', alignItems: 'center', gap: space.md, marginRight: -space.sm },
  title: { flex: 1, color: colors.text, fontSize: 17, fontWeight: '700' },
});
