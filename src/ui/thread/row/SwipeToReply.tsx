import { type ReactNode, useState } from 'react';
import { Animated, type GestureResponderEvent, PanResponder, View, type ViewStyle } from 'react-native';
import { canPullBack } from '../../../platform/input/horizontalScroll';
import { pulse } from '../../../platform/vibration';
import { useLatest } from '../../../state/hooks/useLatest';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { screenIsCovered } from '../../overlays/openOverlays';
import { colors } from '../../theme';
import { NATIVE_DRIVER } from '../nativeDriver';

const SWIPE_REPLY_CLAIM = 14;
const SWIPE_REPLY_TRIGGER = 56;
const SWIPE_REPLY_MAX = 88;
const PULSE_MS = 18;

/** Whether the finger moves to the right clearly enough not to be scrolling. */
export const claimsSwipe = (dx: number, dy: number): boolean =>
  dx > SWIPE_REPLY_CLAIM && dx > 2 * Math.abs(dy);

/** How far the row follows the finger: all the way to the trigger, and only a part of the way beyond it. */
export function swipeOffset(dx: number): number {
  if (dx <= SWIPE_REPLY_TRIGGER) return Math.max(0, dx);
  return Math.min(SWIPE_REPLY_MAX, SWIPE_REPLY_TRIGGER + (dx - SWIPE_REPLY_TRIGGER) / 3);
}

const pastTrigger = (dx: number): boolean => dx >= SWIPE_REPLY_TRIGGER;

/** Dragging a mouse over a message selects its text, and must not pull the row. */
const byMouse = ({ nativeEvent }: GestureResponderEvent): boolean =>
  (nativeEvent as { type?: string }).type?.startsWith('mouse') === true;

interface SwipeToReplyProps {
  /** Without it, the row can't be pulled. */
  readonly onReply?: () => void;
  readonly children: ReactNode;
}

/** A row that starts a reply to its message when it is pulled to the right and let go. */
export function SwipeToReply({ onReply, children }: SwipeToReplyProps) {
  const latestOnReply = useLatest(onReply);
  const [shift] = useState(() => new Animated.Value(0));
  // Most rows are never pulled, so the arrow is only drawn from the first time on.
  const [pulled, setPulled] = useState(false);
  const [gesture] = useState(() => {
    let past = false;
    // The distance moved before the gesture was claimed. From there on, `dx` starts again at 0.
    let before = 0;
    /** The finger scrolls back a long line of code, or enlarges the page with another one: the gesture pulls nothing. */
    let scrolls = false;
    const settle = () => {
      past = false;
      Animated.spring(shift, {
        toValue: 0,
        bounciness: 0,
        speed: 20,
        useNativeDriver: NATIVE_DRIVER,
      }).start();
    };
    return PanResponder.create({
      onStartShouldSetPanResponderCapture: ({ target }) => {
        scrolls = canPullBack(target);
        return false;
      },
      onMoveShouldSetPanResponder: (event, { dx, dy, numberActiveTouches }) => {
        before = dx;
        scrolls ||= numberActiveTouches > 1;
        // A finger that was held has opened the actions of the message, which cover the screen.
        const mayReply = latestOnReply.current !== undefined && !scrolls && !screenIsCovered.get();
        return mayReply && !byMouse(event) && claimsSwipe(dx, dy);
      },
      onPanResponderTerminationRequest: () => false,
      onPanResponderGrant: () => {
        past = false;
        setPulled(true);
      },
      onPanResponderMove: (_, { dx }) => {
        const travel = before + dx;
        shift.setValue(swipeOffset(travel));
        if (pastTrigger(travel) === past) return;
        past = !past;
        if (past) pulse(PULSE_MS);
      },
      onPanResponderRelease: () => {
        const replies = past;
        settle();
        if (replies) latestOnReply.current?.();
      },
      onPanResponderTerminate: settle,
    });
  });
  return (
    <View style={leavesScrolling} {...gesture.panHandlers}>
      {pulled && <ReplyArrow shift={shift} />}
      <Animated.View style={pulled && { transform: [{ translateX: shift }] }}>{children}</Animated.View>
    </View>
  );
}

function ReplyArrow({ shift }: { readonly shift: Animated.Value }) {
  const grow = (from: number) =>
    shift.interpolate({
      inputRange: [0, SWIPE_REPLY_TRIGGER],
      outputRange: [from, 1],
      extrapolate: 'clamp',
    });
  return (
    <View aria-hidden style={styles.place}>
      <Animated.View style={[styles.disc, { opacity: grow(0), transform: [{ scale: grow(0.5) }] }]}>
        <Icon name="reply" size={16} color={colors.text} />
      </Animated.View>
    </View>
  );
}

/** The browser keeps vertical moves for scrolling, and leaves horizontal ones to this component. */
const leavesScrolling = { touchAction: 'pan-y pinch-zoom' } as ViewStyle;

const styles = createStyles({
  place: {
    position: 'absolute',
    left: 8,
    top: 0,
    bottom: 0,
    justifyContent: 'center',
    pointerEvents: 'none',
  },
  disc: {
    width: 30,
    height: 30,
    borderRadius: 15,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: colors.bgElevated,
  },
});
