import { useEffect } from 'react';
import { View } from 'react-native';
import { announce } from '../../platform/screen/announce';
import { column } from '../column';
import { IconButton } from '../controls/IconButton';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, space, touch, typeScale } from '../theme';

interface ScreenHeadProps {
  readonly title: string;
  readonly company: string;
  readonly onBack: () => void;
}

/** The top of a screen about a company's time. */
export function ScreenHead({ title, company, onBack }: ScreenHeadProps) {
  useEffect(() => announce(title), [title]);
  return (
    <View style={styles.head}>
      <IconButton
        name="back"
        variant="plain"
        size={touch.min}
        accessibilityLabel={`Close ${title}`}
        onPress={onBack}
      />
      <View style={styles.titles}>
        <Text role="heading" aria-level={1} style={styles.title}>
          {title}
        </Text>
        <Text numberOfLines={1} style={styles.company}>
          {company}
        </Text>
      </View>
    </View>
  );
}

/** The rest of such a screen: a single column of cards at any width. */
export const timeScreen = createStyles({
  screen: { flex: 1, backgroundColor: colors.bg },
  cards: {
    ...column.content,
    gap: space.md,
    paddingTop: space.md,
    paddingHorizontal: space.md,
  },
});

const styles = createStyles({
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.xs,
    paddingLeft: space.xs,
    paddingRight: space.lg,
  },
  titles: { flex: 1, minWidth: 0, paddingVertical: space.sm },
  title: { color: colors.text, fontSize: 18, fontWeight: '700' },
  company: { color: colors.textFaint, fontSize: typeScale.meta },
});
