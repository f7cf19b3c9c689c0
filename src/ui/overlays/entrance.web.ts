import type { ViewStyle } from 'react-native';
import { reduceMotion } from '../../platform/motion';
import { createStyles } from '../createStyles';

const styles = createStyles({
  fadesIn: {
    animationKeyframes: { from: { opacity: 0 } },
    animationDuration: '250ms',
    animationTimingFunction: 'ease-in-out',
  } as ViewStyle,
  slidesUp: {
    animationKeyframes: { from: { transform: 'translateY(600px)' } },
    animationDuration: '240ms',
    animationTimingFunction: 'cubic-bezier(0.215, 0.61, 0.355, 1)',
  } as ViewStyle,
});

/**
 * How windows appear, once each. The browser itself moves them: the toolkit would draw them anew for every picture.
 */
export const entrance = {
  fadesIn: styles.fadesIn,
  /** Who asked for less movement sees it fade in with its window. */
  get slidesUp(): ViewStyle | null {
    return reduceMotion() ? null : styles.slidesUp;
  },
};
