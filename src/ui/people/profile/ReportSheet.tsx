import { useState } from 'react';
import { Keyboard, View } from 'react-native';
import { reportEvidenceNote } from '../../../vocabulary/files/mediaTexts';
import { MAX_REPORT_LEN } from '../../../vocabulary/limits';
import { growsWithText } from '../../browserProps';
import { ActionButton } from '../../controls/ActionButton';
import { useKeptEntry } from '../../controls/keptText';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { SheetCard } from '../../overlays/SheetCard';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';

export { MAX_REPORT_LEN } from '../../../vocabulary/limits';

interface ReportSheetProps {
  readonly userId: string;
  /** The reported person's name. */
  readonly displayName: string;
  readonly isOnline: boolean;
  /** `reason` may be empty. Offline, the report waits for the connection. */
  readonly onSubmit: (reason: string) => void;
  readonly onClose: () => void;
}

/** Reports somebody to the server's admin. Has to be mounted anew for each report. */
export function ReportSheet({ userId, displayName: name, isOnline, onSubmit, onClose }: ReportSheetProps) {
  const { text: reason, write, done } = useKeptEntry(`report about ${userId}`);
  const [sent, setSent] = useState<'at once' | 'later' | null>(null);
  const submit = () => {
    done();
    onSubmit(reason.trim());
    Keyboard.dismiss();
    setSent(isOnline ? 'at once' : 'later');
  };
  const cancel = () => {
    done();
    onClose();
  };
  return (
    <SheetCard title={`Report ${name}`}>
      {sent ? (
        <>
          <Text role="status" style={styles.note}>
            {sent === 'later' && !isOnline
              ? 'Thanks — your report will be sent to the server admin as soon as you’re connected.'
              : 'Thanks — your report has been sent to the server admin.'}
          </Text>
          <View style={styles.buttons}>
            <ActionButton label="Done" onPress={onClose} />
          </View>
        </>
      ) : (
        <>
          <Text style={styles.note}>
            Tell the admin what's wrong (optional). Reports are reviewed manually.
          </Text>
          <Text style={styles.note}>{reportEvidenceNote(name)}</Text>
          <View>
            <TextEntry
              multiline
              value={reason}
              onChangeText={write}
              maxLength={MAX_REPORT_LEN}
              placeholder="What happened?"
              aria-label="Report reason"
              style={[styles.input, growsWithText]}
            />
            <Text style={styles.counter}>
              {reason.length}/{MAX_REPORT_LEN}
            </Text>
          </View>
          <View style={styles.buttons}>
            <ActionButton tone="quiet" label="Cancel" onPress={cancel} />
            <ActionButton
              tone="danger"
              label="Submit report"
              spoken={`Submit report about ${name}`}
              onPress={submit}
            />
          </View>
        </>
      )}
    </SheetCard>
  );
}

const styles = createStyles({
  note: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20 },
  input: {
    minHeight: 88,
    maxHeight: 140,
    paddingVertical: space.md,
    lineHeight: 20,
    textAlignVertical: 'top',
  },
  counter: { marginTop: space.xs, color: colors.textFaint, fontSize: typeScale.micro, textAlign: 'right' },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'flex-end', gap: space.sm },
});
