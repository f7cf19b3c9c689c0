import { useState } from 'react';
import { View } from 'react-native';
import { recoveryCodeGroups } from '../../../e2e/devices/recovery';
import { announce } from '../../../platform/screen/announce';
import { secretHistoryText } from '../../../secretchat/texts/history';
import { secretCopy } from '../../../state/secretCopy';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetActions } from '../../overlays/SheetActions';
import { SheetHead } from '../../overlays/SheetHead';
import { Text } from '../../Text';
import { colors, MONOSPACE, space, typeScale } from '../../theme';
import { SecretCodeQr } from '../linking/SecretCodeQr';

const TEXT = secretHistoryText.recovery;
const STAYS = 'Copied — it stays on the clipboard until you copy something else.';

interface RecoveryKeySheetProps {
  /** The key as text. */
  readonly code: string;
  readonly qr: string;
  readonly onCancel: () => void;
  /** The sheet was closed in another way, such as by opening a notification. */
  readonly onLeave: () => void;
  readonly onSaved: () => void;
}

/** Shows a new recovery key, the only time that anybody can read it. */
export function RecoveryKeySheet({ code, qr, onCancel, onLeave, onSaved }: RecoveryKeySheetProps) {
  const [note, setNote] = useState('');
  const copy = async () => {
    setNote('');
    try {
      const { willBeCleared } = await secretCopy.copy(code);
      const told = (await willBeCleared) ? TEXT.copied : STAYS;
      setNote(told);
      announce(told);
    } catch {
      // Nothing was copied.
    }
  };
  const groups = recoveryCodeGroups(code);
  return (
    <BottomSheet
      scrollable
      accessibilityLabel={TEXT.sheetTitle}
      onClose={onLeave}
      footer={<SheetActions cancel={onCancel} primary={{ label: TEXT.saved, onPress: onSaved }} />}
    >
      <SheetHead title={TEXT.sheetTitle} hint={TEXT.sheetBody} />
      <SecretCodeQr value={qr} label={TEXT.qrLabel} size={180} />
      <View role="img" aria-label={code} style={styles.code}>
        {groups.map((group, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two groups may read the same
          <Text key={i} selectable={false} style={styles.group}>
            {i < groups.length - 1 ? `${group}-` : group}
          </Text>
        ))}
      </View>
      <ActionButton tone="quiet" label={TEXT.copy} onPress={() => void copy()} />
      {note !== '' && <Text style={styles.copied}>{note}</Text>}
    </BottomSheet>
  );
}

const styles = createStyles({
  code: {
    // Breaks the seven groups into four and three, instead of leaving one alone on the last line.
    maxWidth: 280,
    alignSelf: 'center',
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'center',
    paddingVertical: space.md,
  },
  group: {
    color: colors.text,
    fontFamily: MONOSPACE,
    fontSize: 20,
    lineHeight: 28,
    fontWeight: '700',
    userSelect: 'none',
  },
  copied: { color: colors.textDim, fontSize: typeScale.body, textAlign: 'center' },
});
