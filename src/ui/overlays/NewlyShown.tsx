import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { systemClock } from '../../platform/clock';
import { refuseEarlyPresses } from '../../platform/presses';
import { createStyles } from '../createStyles';

/** Longer than the pause within a double tap, and shorter than it takes to read anything. */
const READ_FIRST_MS = 500;

interface NewlyShownProps {
  /**
   * Given for what asks something, and for buttons that take the place of others: they take no press at all in
   * their first moment, in which nobody can have meant them. It names what is asked, or where the buttons stand;
   * with another name the moment begins anew.
   */
  readonly question?: string | number | boolean;
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

/** Keeps what has just come up from presses that were meant for what was there before. */
export function NewlyShown({ question = false, style, children }: NewlyShownProps) {
  const root = useRef<View>(null);
  const [read, setRead] = useState<NewlyShownProps['question']>(false);
  useLayoutEffect(() => refuseEarlyPresses(root.current, question === false ? 0 : READ_FIRST_MS), [question]);
  useEffect(() => systemClock.setTimer(READ_FIRST_MS, () => setRead(question)), [question]);
  return (
    <View ref={root} style={[style, read !== question && styles.unread]}>
      {children}
    </View>
  );
}

const styles = createStyles({
  // Catches the presses itself, so that they don't reach what lies beneath either.
  unread: { pointerEvents: 'box-only' },
});
