import { useLayoutEffect, useState } from 'react';
import { Animated, useWindowDimensions } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { useLatest } from '../../../state/hooks/useLatest';
import { useKeyboardLift } from '../../keyboard/lift';
import { useSafeInsets } from '../../safeArea';
import { composerSitsFlush, type EmojiDrawerState } from './emojiDrawer';

const EMOJI_PANEL_HEIGHT = 300;
const RESERVE_HOLD_MS = 700;
const RESERVE_EASE_MS = 200;

/** The height of the emoji panel. On a phone on its side, the panel leaves half of the window to the composer. */
export function useEmojiPanelHeight(): number {
  const { height } = useWindowDimensions();
  const { bottom } = useSafeInsets();
  return Math.min(EMOJI_PANEL_HEIGHT, height / 2) + bottom;
}

/**
 * The room below the composer, as an animated value that moves without a new draw: the height of the keyboard, or the
 * inset at the edge of the screen. While the emoji search waits for its keyboard, it is the height of the panel that
 * has just closed, so that the composer doesn't drop and jump back.
 */
export function useComposerLift(drawer: EmojiDrawerState): Animated.Value {
  const { bottom } = useSafeInsets();
  const keyboard = useKeyboardLift();
  const [room] = useState(() => new Animated.Value(bottom));
  const [reserve] = useState(() => new Animated.Value(0));
  const flush = composerSitsFlush(drawer);
  // The height in the window before the keyboard takes its part.
  const panelHeight = useLatest(useEmojiPanelHeight());

  useLayoutEffect(() => {
    const now = { keyboard: 0, reserve: 0 };
    const place = () => room.setValue(flush ? 0 : Math.max(bottom, now.keyboard, now.reserve));
    const follow = (value: Animated.Value, name: keyof typeof now) => {
      // `stopAnimation` is the only way to read the current value.
      value.stopAnimation((at) => {
        now[name] = at;
      });
      const id = value.addListener(({ value: at }) => {
        now[name] = at;
        if (now.reserve > 0 && now.keyboard >= now.reserve) reserve.setValue(0);
        else place();
      });
      return () => value.removeListener(id);
    };
    const ends = [follow(keyboard, 'keyboard'), follow(reserve, 'reserve')];
    place();
    return () => {
      for (const end of ends) end();
    };
  }, [flush, bottom, keyboard, reserve, room]);

  // Has to come after the effect above, whose `stopAnimation` would end this animation.
  useLayoutEffect(() => {
    if (drawer !== 'search') return;
    reserve.setValue(panelHeight.current);
    const ease = Animated.timing(reserve, {
      toValue: 0,
      duration: RESERVE_EASE_MS,
      useNativeDriver: false,
    });
    const cancel = systemClock.setTimer(RESERVE_HOLD_MS, () => ease.start());
    return () => {
      cancel();
      ease.stop();
      reserve.setValue(0);
    };
  }, [drawer, reserve, panelHeight]);

  return room;
}
