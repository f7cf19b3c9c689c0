import type { ComponentProps } from 'react';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { MONOSPACE, space } from '../../theme';

type CodeEntryProps = Omit<ComponentProps<typeof TextEntry>, 'style'>;

/** A text field for codes that are copied by hand from another screen or from paper. */
export const CodeEntry = (props: CodeEntryProps) => (
  <TextEntry
    {...props}
    autoCapitalize="characters"
    autoCorrect={false}
    autoComplete="off"
    style={styles.code}
  />
);

const styles = createStyles({ code: { marginHorizontal: space.md, fontFamily: MONOSPACE } });
