import { useState } from 'react';
import type { RestoreInput } from '../../../secretchat/sync/recovery';
import { secretHistoryText } from '../../../secretchat/texts/history';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { closeWithKeyboard } from '../../keyboard/closeWithKeyboard';
import { useKeyboardHeight } from '../../keyboard/height';
import { systemKeyboard } from '../../keyboard/systemKeyboard';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetActions } from '../../overlays/SheetActions';
import { SheetHead } from '../../overlays/SheetHead';
import { ScannerWindow } from '../../people/ScannerWindow';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { CodeEntry } from './CodeEntry';

const { sheet: TEXT, walk } = secretHistoryText.restore;
const SCANNER_COPY = {
  title: TEXT.scan,
  hint: TEXT.scanHint,
  why: TEXT.scanWhy,
  back: TEXT.back,
};

interface RestoreSheetProps {
  readonly busy: boolean;
  readonly onClose: () => void;
  /** Resolves to what is wrong with the key while the person can still correct it, else to null. */
  readonly onRestore: (input: RestoreInput) => Promise<string | null>;
}

export function RestoreSheet({ busy, onClose, onRestore }: RestoreSheetProps) {
  const [code, setCode] = useState('');
  const [mistake, setMistake] = useState<string | null>(null);
  const [restoring, setRestoring] = useState(false);
  const [scanning, setScanning] = useState(false);
  const keyboard = useKeyboardHeight();
  const locked = busy || restoring;
  const canRestore = !locked && code.trim() !== '';
  const close = () => {
    if (!restoring) closeWithKeyboard(onClose)();
  };
  const run = async (input: RestoreInput) => {
    systemKeyboard.dismiss();
    setRestoring(true);
    setMistake(null);
    setMistake(await onRestore(input).catch(() => walk.get('unanswered') ?? null));
    setRestoring(false);
  };

  if (scanning) {
    return (
      <ScannerWindow
        copy={SCANNER_COPY}
        onClose={() => setScanning(false)}
        onScanned={(qr) => {
          setScanning(false);
          void run({ qr });
        }}
      />
    );
  }
  return (
    <BottomSheet
      scrollable
      accessibilityLabel={TEXT.title}
      extraBottomPad={keyboard}
      onClose={close}
      footer={
        <SheetActions
          cancel={{ label: 'Cancel', disabled: restoring, onPress: close }}
          primary={{
            label: TEXT.ok,
            disabled: !canRestore,
            onPress: () => void run({ code }),
          }}
        />
      }
    >
      <SheetHead title={TEXT.title} hint={TEXT.body} />
      <CodeEntry
        value={code}
        onChangeText={setCode}
        onSubmitEditing={() => canRestore && void run({ code })}
        editable={!locked}
        placeholder={TEXT.label}
        aria-label={TEXT.label}
      />
      {mistake && (
        <Text role="alert" style={styles.mistake}>
          {mistake}
        </Text>
      )}
      <ActionButton
        tone="quiet"
        label={TEXT.scan}
        disabled={locked}
        onPress={() => {
          systemKeyboard.dismiss();
          setScanning(true);
        }}
      />
    </BottomSheet>
  );
}

const styles = createStyles({
  mistake: {
    paddingHorizontal: space.md,
    paddingVertical: space.sm,
    color: colors.dangerText,
    fontSize: typeScale.body,
    lineHeight: 18,
  },
});
