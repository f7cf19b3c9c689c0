import { useState } from 'react';
import { secretHistoryText } from '../../../secretchat/texts/history';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetActions } from '../../overlays/SheetActions';
import { SheetHead } from '../../overlays/SheetHead';
import type { VerifiedDevice } from '../linking/runText';

const TEXT = secretHistoryText.lost;
const { online: ONLINE, offline: OFFLINE } = secretPaneText.devices;

interface LostSheetProps {
  readonly devices: readonly VerifiedDevice[];
  readonly onClose: () => void;
  readonly onGo: (sdIds: readonly string[]) => void;
}

export function LostSheet({ devices, onClose, onGo }: LostSheetProps) {
  const [picked, setPicked] = useState<readonly string[]>([]);
  // Another device may have removed one meanwhile.
  const lost = picked.filter((id) => devices.some(({ sdId }) => sdId === id));
  return (
    <BottomSheet
      scrollable
      accessibilityLabel={TEXT.pick}
      onClose={onClose}
      footer={
        <SheetActions
          cancel={onClose}
          primary={{ label: TEXT.go, disabled: lost.length === 0, onPress: () => onGo(lost) }}
        />
      }
    >
      <SheetHead title={TEXT.pick} hint={TEXT.hint} />
      {devices.map(({ sdId, label, online }) => (
        <SettingsToggle
          key={sdId}
          label={label}
          // Tells devices of the same name apart.
          hint={online ? ONLINE : OFFLINE}
          value={picked.includes(sdId)}
          onChange={(isLost) => setPicked(isLost ? [...picked, sdId] : picked.filter((id) => id !== sdId))}
        />
      ))}
    </BottomSheet>
  );
}
