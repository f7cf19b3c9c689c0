import { type ReactNode, useEffect, useRef } from 'react';
import { type Text as TextView, View } from 'react-native';
import { inheritFocus } from '../../../platform/input/focus';
import { createStyles } from '../../createStyles';
import { MovingRows } from '../../overlays/MovingRows';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';

interface CardProps {
  readonly title: string;
  /** Stands at the far end of the title's line. */
  readonly right?: ReactNode;
  readonly children: ReactNode;
}

export function Card({ title, right, children }: CardProps) {
  const card = useRef<View>(null);
  const heading = useRef<TextView>(null);
  useEffect(() => inheritFocus(card.current, heading.current), []);
  return (
    <View ref={card} style={styles.card}>
      <View style={styles.head}>
        <Text ref={heading} role="heading" style={styles.title}>
          {title}
        </Text>
        {right}
      </View>
      {/* Some cards load records of their own, which may put a button that acts at once under the finger. */}
      <MovingRows style={styles.body}>{children}</MovingRows>
    </View>
  );
}

const styles = createStyles({
  card: {
    gap: space.sm,
    padding: space.lg,
    borderRadius: radius.md,
    backgroundColor: colors.bgElevated,
  },
  body: { gap: space.sm },
  head: { minHeight: 32, flexDirection: 'row', alignItems: 'center', gap: space.sm },
  title: { flex: 1, color: colors.text, fontSize: typeScale.title, fontWeight: '700' },
});
