import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { systemClock } from '../../platform/clock';
import { READ_FIRST_MS, refuseEarlyPresses } from '../../platform/input/presses';
import { createStyles } from '../createStyles';

interface NewlyShownProps {
  /**
   * Set for content that asks something: it ignores all presses for a moment, until it could be read. The value
   * identifies the question; a new value starts the moment again. For rows of a list, use `MovingRows`.
   */
  readonly question?: string | number | boolean;
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

/** Ignores presses that began before its content appeared, as they were meant for what was there before. */
export function NewlyShown({ question = false, style, children }: NewlyShownProps) {
  const root = useRef<View>(null);
  const [read, setRead] = useState<NewlyShownProps['question']>(false);
  useLayoutEffect(() => refuseEarlyPresses(root.current, question === false ? 0 : READ_FIRST_MS), [question]);
  useEffect(() => systemClock.setTimer(READ_FIRST_MS, () => setRead(question)), [question]);
  return (
    <View ref={root} style={[style, question !== false && read !== question && styles.unread]}>
      {children}
    </View>
  );
}

const styles = createStyles({
  // Catches the presses itself, so that they don't reach what lies beneath either.
  unread: { pointerEvents: 'box-only' },
});
