import { useState } from 'react';
import { View } from 'react-native';
import { isNoApprovalCode, parseApprovalCode } from '../../../e2e/devices/approvalCode';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { closeWithKeyboard } from '../../keyboard/closeWithKeyboard';
import { useKeyboardHeight } from '../../keyboard/height';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetActions } from '../../overlays/SheetActions';
import { SheetHead } from '../../overlays/SheetHead';
import { CodeEntry } from './CodeEntry';

const TEXT = secretPaneText.approve;

interface TypeCodeSheetProps {
  readonly onClose: () => void;
  /** Gets the code as it was typed, blanks included. */
  readonly onApprove: (code: string) => void;
}

export function TypeCodeSheet({ onClose, onApprove }: TypeCodeSheetProps) {
  const [code, setCode] = useState('');
  const keyboard = useKeyboardHeight();
  const close = closeWithKeyboard(onClose);
  const approve = () => {
    close();
    onApprove(code);
  };
  const isCode = parseApprovalCode(code) !== null;
  return (
    <BottomSheet
      scrollable
      accessibilityLabel={TEXT.title}
      extraBottomPad={keyboard}
      onClose={close}
      footer={
        <SheetActions cancel={close} primary={{ label: TEXT.approve, disabled: !isCode, onPress: approve }} />
      }
    >
      <SheetHead title={TEXT.title} hint={TEXT.hint} />
      <CodeEntry
        value={code}
        onChangeText={setCode}
        onSubmitEditing={() => isCode && approve()}
        placeholder={TEXT.placeholder}
        aria-label={TEXT.label}
      />
      <View aria-live="polite">
        {isNoApprovalCode(code) && <SettingsNote tone="error">{TEXT.noCode}</SettingsNote>}
      </View>
    </BottomSheet>
  );
}
