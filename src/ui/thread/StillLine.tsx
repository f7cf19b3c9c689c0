import type { ReactNode } from 'react';
import type { TextProps } from 'react-native';
import { Text } from '../Text';

/** A line of ordinary spaces has no height in the browser. */
const NO_BREAK_SPACE = '\u00A0';

/** A line that keeps its height while there is nothing to say, so that nothing moves. */
export const StillLine = ({ children, ...text }: TextProps & { readonly children: string }): ReactNode => (
  <Text aria-hidden={children === ''} numberOfLines={1} {...text}>
    {children || NO_BREAK_SPACE}
  </Text>
);
