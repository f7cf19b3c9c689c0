import { MAX_BIO_LEN } from '../../../vocabulary/limits';
import { plural } from '../../../vocabulary/plural';
import { growsWithText } from '../../browserProps';
import { useKeptEntry } from '../../controls/keptText';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { closeWithKeyboard } from '../../keyboard/closeWithKeyboard';
import { useKeyboardHeight } from '../../keyboard/height';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetActions } from '../../overlays/SheetActions';
import { SheetHead } from '../../overlays/SheetHead';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';

const TITLE = 'Your bio';
/** From this length on, the sheet shows how many characters are left. */
const COUNTED_FROM = 0.8 * MAX_BIO_LEN;

interface BioSheetProps {
  readonly initial: string;
  readonly onSave: (bio: string) => void;
  readonly onClose: () => void;
}

export function BioSheet({ initial, onSave, onClose }: BioSheetProps) {
  const { text, write, done } = useKeptEntry('own bio', initial);
  const keyboard = useKeyboardHeight();
  const close = closeWithKeyboard(onClose);
  const finish = () => {
    done();
    close();
  };
  const save = (bio: string) => {
    finish();
    onSave(bio);
  };
  return (
    <BottomSheet
      scrollable
      accessibilityLabel={TITLE}
      extraBottomPad={keyboard}
      onClose={close}
      footer={
        <SheetActions
          destructive={initial.trim() ? { label: 'Clear', onPress: () => save('') } : undefined}
          cancel={finish}
          primary={{
            label: 'Save',
            disabled: text.trim() === initial.trim(),
            onPress: () => save(text.trim()),
          }}
        />
      }
    >
      <SheetHead
        title={TITLE}
        hint="A short line on your profile card. Friends and anyone you share a group or community with can see it."
      />
      <TextEntry
        multiline
        value={text}
        onChangeText={write}
        maxLength={MAX_BIO_LEN}
        placeholder="Tell people a little about yourself"
        aria-label="Profile bio"
        style={[styles.field, growsWithText]}
      />
      {text.length > COUNTED_FROM && (
        <Text style={styles.left}>{plural(MAX_BIO_LEN - text.length, 'character')} left</Text>
      )}
    </BottomSheet>
  );
}

const styles = createStyles({
  field: {
    minHeight: 96,
    marginHorizontal: space.md,
    paddingVertical: space.md,
    lineHeight: 22,
    textAlignVertical: 'top',
  },
  left: {
    marginTop: space.xs,
    marginHorizontal: space.md,
    color: colors.textFaint,
    fontSize: typeScale.meta,
    textAlign: 'right',
  },
});
