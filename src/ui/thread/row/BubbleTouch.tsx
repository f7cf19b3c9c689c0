import { type ReactNode, type Ref, useId, useLayoutEffect, useRef, useState } from 'react';
import { Pressable, type StyleProp, View, type ViewStyle } from 'react-native';
import { watchStops } from '../../../platform/input/focus';
import { heldByFinger, pressOnEnter, pressOnMenuKey, pressOnSpace } from '../../browserProps';
import { createStyles } from '../../createStyles';
import { ROW_LONG_PRESS_MS } from './messageRowRules';

interface BubbleTouchProps {
  readonly ref: Ref<View>;
  /** Who wrote the message, for screen readers. */
  readonly author: string;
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
  const { ref, author, onToggle, onAct, isSelected, outline, isDeaf, style, children } = props;
  const id = useId();
  const authorId = useId();
  const content = useRef<View>(null);
  const [hasStops, setHasStops] = useState(false);
  const isPressable = Boolean(onToggle ?? onAct);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the content is mounted again when presses begin or end
  useLayoutEffect(() => watchStops(content.current, setHasStops), [isPressable]);
  const isInPieces = hasStops && isPressable && !onToggle;
  // This view is always there, so that the content isn't mounted again when selecting begins.
  const inner = (
    <View ref={content} style={isDeaf && styles.deaf}>
      {/* Others see it from the side of the bubble, or from the name above the first one. */}
      <View
        nativeID={authorId}
        role="img"
        aria-label={author}
        aria-hidden={isInPieces}
        style={styles.spoken}
      />
      {children}
    </View>
  );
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
      nativeID={id}
      // Named after all it says, a bubble is one stop for screen readers on phones. With a link, a quote or a picture in
      // it, they stop at each piece as well, and would read everything twice.
      aria-labelledby={isInPieces ? authorId : id}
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
  spoken: { position: 'absolute', width: 1, height: 1 },
  still: { cursor: 'auto' },
  deaf: { pointerEvents: 'none' },
});
