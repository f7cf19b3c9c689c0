import { type ReactNode, useState } from 'react';
import { Animated, type GestureResponderEvent, PanResponder, View, type ViewStyle } from 'react-native';
import { canPullBack } from '../../../platform/sidewaysScroll';
import { pulse } from '../../../platform/vibration';
import { useLatest } from '../../../state/hooks/useLatest';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { colors } from '../../theme';
import { NATIVE_DRIVER } from '../nativeDriver';

const SWIPE_REPLY_CLAIM = 14;
const SWIPE_REPLY_TRIGGER = 56;
const SWIPE_REPLY_MAX = 88;
const PULSE_MS = 18;

/** Whether the finger moves right clearly enough to be no scrolling. */
export const claimsSwipe = (dx: number, dy: number): boolean =>
  dx > SWIPE_REPLY_CLAIM && dx > 2 * Math.abs(dy);

/** How far the row follows: with the finger up to the trigger, then ever more unwillingly. */
export function swipeOffset(dx: number): number {
  if (dx <= SWIPE_REPLY_TRIGGER) return Math.max(0, dx);
  return Math.min(SWIPE_REPLY_MAX, SWIPE_REPLY_TRIGGER + (dx - SWIPE_REPLY_TRIGGER) / 3);
}

const pastTrigger = (dx: number): boolean => dx >= SWIPE_REPLY_TRIGGER;

/** A mouse that is dragged over a message selects its text. */
const byMouse = ({ nativeEvent }: GestureResponderEvent): boolean =>
  (nativeEvent as { type?: string }).type?.startsWith('mouse') === true;

interface SwipeToReplyProps {
  /** Without it the row stays where it is. */
  readonly onReply?: () => void;
  readonly children: ReactNode;
}

/** A row that answers its message when it is pulled to the right and let go. */
export function SwipeToReply({ onReply, children }: SwipeToReplyProps) {
  const latestOnReply = useLatest(onReply);
  const [shift] = useState(() => new Animated.Value(0));
  // Most rows are never pulled, so the arrow waits for the first time.
  const [pulled, setPulled] = useState(false);
  const [gesture] = useState(() => {
    let past = false;
    // The toolkit counts anew from the move that was claimed.
    let before = 0;
    /** The finger scrolls back a long line of code, to the end of its move. */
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
      onMoveShouldSetPanResponder: (event, { dx, dy }) => {
        before = dx;
        const mayReply = latestOnReply.current !== undefined && !scrolls;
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

/** The browser keeps moves up and down for its own scrolling, and hands over the sideways ones. */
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
