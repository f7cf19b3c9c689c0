import type { ReactNode } from 'react';
import type { TextProps } from 'react-native';
import { EMPTY_LINE, Text } from '../Text';

/** A line that keeps its height while there is nothing to say, so that nothing moves. */
export const StillLine = ({ children, ...text }: TextProps & { readonly children: string }): ReactNode => (
  <Text aria-hidden={children === ''} numberOfLines={1} {...text}>
    {children || EMPTY_LINE}
  </Text>
);
