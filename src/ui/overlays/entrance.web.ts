import type { ViewStyle } from 'react-native';
import { createStyles } from '../createStyles';

/**
 * How windows appear, once each. The browser itself moves them: the toolkit would draw them anew for every picture.
 */
export const entrance = createStyles({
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
