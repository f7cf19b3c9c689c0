import { Children, type ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';

interface LiveRegionProps {
  /** Interrupts what a screen reader is saying. */
  readonly assertive?: boolean;
  readonly children: ReactNode;
}

/**
 * Speaks what comes to stand in it. It is always there, since a region that appears together with its text goes
 * unread, but leaves no gap while it is empty.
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
