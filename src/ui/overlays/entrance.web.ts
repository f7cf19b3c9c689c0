import type { ViewStyle } from 'react-native';
import { reduceMotion } from '../../platform/screen/motion';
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

/** Animations for windows that open. CSS runs them, as react-native-web would render anew for each frame. */
export const entrance = {
  fadesIn: styles.fadesIn,
  /** Null with reduced motion: the panel then only fades in with its window. */
  get slidesUp(): ViewStyle | null {
    return reduceMotion() ? null : styles.slidesUp;
  },
};
