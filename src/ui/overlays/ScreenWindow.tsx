import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../createStyles';
import { useSafeInsets } from '../safeArea';
import { colors } from '../theme';
import { entrance } from './entrance';
import { ModalWindow } from './ModalWindow';

interface ScreenWindowProps {
  /** What a screen reader calls it. */
  readonly label: string;
  readonly onClose: () => void;
  readonly testID?: string;
  /** The space at the bottom edge is theirs to keep. */
  readonly children: ReactNode;
}

/** A window as large as the app, which slides in over it. */
export function ScreenWindow({ label, onClose, testID, children }: ScreenWindowProps) {
  const { top, left, right } = useSafeInsets();
  return (
    <ModalWindow onRequestClose={onClose} label={label}>
      <View
        // The window gives its focus to the screen, rather than to a button or a field.
        tabIndex={-1}
        testID={testID}
        style={[
          styles.screen,
          { paddingTop: top, paddingLeft: left, paddingRight: right },
          entrance.slidesUp,
        ]}
      >
        {children}
      </View>
    </ModalWindow>
  );
}

const styles = createStyles({
  screen: { flex: 1, backgroundColor: colors.bg, outlineStyle: 'solid', outlineWidth: 0 },
});
