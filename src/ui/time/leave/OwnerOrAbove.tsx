import { ownerOrAboveParts } from '../../../time/approvals/requestCards';
import { Text } from '../../Text';
import { colors } from '../../theme';

interface OwnerOrAboveProps {
  readonly ownerName: string | null;
  readonly what: 'leave' | 'working hours';
  /** The rest of the sentence. */
  readonly does: string;
}

/** Says who can set up what is missing. */
export const OwnerOrAbove = ({ ownerName, what, does }: OwnerOrAboveProps) => (
  <>
    {ownerOrAboveParts(ownerName, what).map(({ text, name }) => (
      <Text key={text} style={name && { color: colors.text, fontWeight: '700' }}>
        {text}
      </Text>
    ))}
    <Text>{does}</Text>
  </>
);
