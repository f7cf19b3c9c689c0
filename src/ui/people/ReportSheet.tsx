import { useState } from 'react';
import { Keyboard, StyleSheet, TextInput, View } from 'react-native';
import { MAX_REPORT_LEN } from '../../vocabulary/limits';
import { reportEvidenceNote } from '../../vocabulary/mediaTexts';
import { ActionButton } from '../ActionButton';
import { growsWithText } from '../conversation/composerField';
import { Text } from '../Text';
import { colors, radius, space, typeScale } from '../theme';

export { MAX_REPORT_LEN } from '../../vocabulary/limits';

interface ReportSheetProps {
  /** The reported person's name. */
  readonly displayName: string;
  /** The reason may be empty. */
  readonly onSubmit: (reason: string) => void;
  readonly onClose: () => void;
}

/** Reports somebody to the server's admin. Mount it anew for each report. */
export function ReportSheet({ displayName: name, onSubmit, onClose }: ReportSheetProps) {
  const [reason, setReason] = useState('');
  const [sent, setSent] = useState(false);
  const submit = () => {
    onSubmit(reason.trim());
    Keyboard.dismiss();
    setSent(true);
  };
  return (
    <View style={styles.card}>
      <Text role="heading" style={styles.title}>
        Report {name}
      </Text>
      {sent ? (
        <>
          <Text role="status" style={styles.note}>
            Thanks — your report has been sent to the server admin.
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
            <TextInput
              multiline
              value={reason}
              onChangeText={setReason}
              maxLength={MAX_REPORT_LEN}
              placeholder="What happened?"
              placeholderTextColor={colors.placeholder}
              aria-label="Report reason"
              disableFullscreenUI
              style={[styles.input, growsWithText]}
            />
            <Text style={styles.counter}>
              {reason.length}/{MAX_REPORT_LEN}
            </Text>
          </View>
          <View style={styles.buttons}>
            <ActionButton tone="quiet" label="Cancel" onPress={onClose} />
            <ActionButton
              tone="danger"
              label="Submit report"
              spoken={`Submit report about ${name}`}
              onPress={submit}
            />
          </View>
        </>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: space.md, padding: space.lg, borderRadius: radius.md, backgroundColor: colors.bgElevated },
  title: { color: colors.text, fontSize: 17, fontWeight: '700' },
  note: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20 },
  input: {
    minHeight: 88,
    maxHeight: 140,
    padding: space.md,
    borderRadius: radius.sm,
    backgroundColor: colors.bgInput,
    outlineColor: colors.accentText,
    color: colors.text,
    fontSize: typeScale.title,
    lineHeight: 20,
    textAlignVertical: 'top',
  },
  counter: { marginTop: space.xs, color: colors.textFaint, fontSize: typeScale.micro, textAlign: 'right' },
  buttons: { flexDirection: 'row', justifyContent: 'flex-end', gap: space.sm },
});
