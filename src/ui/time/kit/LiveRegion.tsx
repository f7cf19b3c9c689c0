import { Children, type ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';

interface LiveRegionProps {
  /** Interrupts what a screen reader is saying. */
  readonly assertive?: boolean;
  readonly children: ReactNode;
}

/**
 * Screen readers announce what appears in it. Always present, since a region that appears together with its text isn't
 * announced, but without a gap while it is empty.
 */
export const LiveRegion = ({ assertive = false, children }: LiveRegionProps) => (
  <View
    aria-live={assertive ? 'assertive' : 'polite'}
    style={Children.toArray(children).length === 0 && styles.empty}
  >
    {children}
  </View>
);

const styles = createStyles({ empty: { position: 'absolute' } });
