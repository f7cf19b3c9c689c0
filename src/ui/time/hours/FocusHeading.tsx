import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';
import { useHeadingRef } from './headingFocus';

interface FocusHeadingProps {
  readonly name: string;
  readonly children: string;
}

export const FocusHeading = ({ name, children }: FocusHeadingProps) => (
  <Text ref={useHeadingRef(name)} role="heading" aria-level={3} style={styles.heading}>
    {children}
  </Text>
);

const styles = createStyles({
  heading: {
    flexShrink: 1,
    color: colors.text,
    fontSize: typeScale.title,
    fontWeight: '700',
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
});
