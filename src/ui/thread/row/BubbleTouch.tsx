import { type ReactNode, type Ref, useId } from 'react';
import { Pressable, type StyleProp, View, type ViewStyle } from 'react-native';
import { heldByFinger, pressOnEnter, pressOnMenuKey, pressOnSpace } from '../../browserProps';
import { createStyles } from '../../createStyles';
import { ROW_LONG_PRESS_MS } from './messageRowRules';

interface BubbleTouchProps {
  readonly ref: Ref<View>;
  /** Selects or deselects the message; only given while messages are being selected. */
  readonly onToggle?: () => void;
  readonly onAct?: () => void;
  readonly isSelected: boolean;
  /** Style of the outline over a selected bubble. */
  readonly outline: StyleProp<ViewStyle>;
  /** Nothing inside the bubble takes touches. */
  readonly isDeaf: boolean;
  readonly style: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

/** Handles the touches on a message as a whole. */
export function BubbleTouch(props: BubbleTouchProps) {
  const { ref, onToggle, onAct, isSelected, outline, isDeaf, style, children } = props;
  const id = useId();
  // This view is always there, so that the content isn't mounted again when selecting begins.
  const inner = <View style={isDeaf && styles.deaf}>{children}</View>;
  if (onToggle) {
    return (
      <Pressable
        ref={ref}
        role="checkbox"
        aria-checked={isSelected}
        onPress={onToggle}
        onLongPress={onToggle}
        delayLongPress={ROW_LONG_PRESS_MS}
        {...pressOnSpace(onToggle)}
        style={style}
      >
        {inner}
        {isSelected && <View style={outline} />}
      </Pressable>
    );
  }
  if (!onAct)
    return (
      <View ref={ref} style={style}>
        {inner}
      </View>
    );
  return (
    <Pressable
      ref={ref}
      // Without a name, screen readers on phones would stop at the bubble, its text and its time.
      nativeID={id}
      aria-labelledby={id}
      onLongPress={onAct}
      delayLongPress={ROW_LONG_PRESS_MS}
      {...pressOnMenuKey(onAct)}
      {...pressOnEnter(onAct)}
      style={[style, styles.still, heldByFinger]}
    >
      {inner}
    </Pressable>
  );
}

const styles = createStyles({
  still: { cursor: 'auto' },
  deaf: { pointerEvents: 'none' },
});
