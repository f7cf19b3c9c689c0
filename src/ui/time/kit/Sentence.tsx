import type { StyleProp, TextStyle } from 'react-native';
import type { SentencePart } from '../../../time/leave/leaveTexts';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

interface SentenceProps {
  readonly parts: readonly SentencePart[];
  readonly style?: StyleProp<TextStyle>;
}

/** A sentence of the time rules, with the names in it emphasised. */
export const Sentence = ({ parts, style }: SentenceProps) => (
  <Text style={[styles.sentence, style]}>
    {parts.map(({ text, name }, i) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a part is known by its place alone
      <Text key={i} style={name && styles.name}>
        {text}
      </Text>
    ))}
  </Text>
);

const styles = createStyles({
  sentence: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 19 },
  name: { color: colors.text, fontWeight: '700' },
});
