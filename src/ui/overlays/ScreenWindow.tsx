import type { ReactNode } from 'react';
import { View } from 'react-native';
import { column } from '../column';
import { createStyles } from '../createStyles';
import { useSafeInsets } from '../safeArea';
import { colors } from '../theme';
import { entrance } from './entrance';
import { ModalWindow } from './ModalWindow';

interface ScreenWindowProps {
  /** The window's name for screen readers. */
  readonly label: string;
  readonly onClose: () => void;
  readonly testID?: string;
  /** The content has to leave the safe inset at the bottom free. */
  readonly children: ReactNode;
}

/** A full-size window that slides up over the app. */
export function ScreenWindow({ label, onClose, testID, children }: ScreenWindowProps) {
  const { top, left, right } = useSafeInsets();
  return (
    <ModalWindow onBack={onClose} label={label}>
      <View
        testID={testID}
        style={[
          styles.screen,
          { paddingTop: top, paddingLeft: left, paddingRight: right },
          entrance.slidesUp,
        ]}
      >
        <View style={[styles.content, column.screens]}>{children}</View>
      </View>
    </ModalWindow>
  );
}

const styles = createStyles({
  screen: { flex: 1, backgroundColor: colors.bg },
  content: { flex: 1, minHeight: 0 },
});
