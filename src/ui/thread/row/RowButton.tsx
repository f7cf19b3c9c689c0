import { Pressable } from 'react-native';
import { HitArea } from '../../controls/HitArea';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

interface RowButtonProps {
  readonly label: string;
  readonly spoken: string;
  readonly testID?: string;
  /** The button is on the coloured bubble of an own message. */
  readonly onBubble?: boolean;
  readonly slop?: { readonly x?: number; readonly y?: number };
  readonly onPress: () => void;
}

/** A text below a message that works as a button. */
export function RowButton({ label, spoken, testID, onBubble, slop = { y: 8 }, onPress }: RowButtonProps) {
  return (
    <Pressable
      role="button"
      aria-label={spoken}
      testID={testID}
      onPress={onPress}
      style={({ pressed }) => pressed && styles.pressed}
    >
      <HitArea {...slop} />
      <Text style={[styles.label, onBubble && styles.onBubble]}>{label}</Text>
    </Pressable>
  );
}

const styles = createStyles({
  pressed: { opacity: 0.6 },
  label: { color: colors.link, fontSize: typeScale.meta, fontWeight: '600' },
  onBubble: { color: colors.onAccent },
});
