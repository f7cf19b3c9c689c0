import { View } from 'react-native';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetRow } from '../../overlays/SheetRow';
import type { AttachAction } from './attachRules';

function labelOf({ key, fileMode }: AttachAction, videos: boolean): string {
  if (key === 'gallery') return videos ? 'Photos & videos' : 'Photos';
  if (key === 'camera') return 'Camera';
  return fileMode === 'transfer' ? 'Send a file' : 'File';
}

const ICONS = { gallery: 'image', camera: 'camera', file: 'file' } as const;

interface AttachSheetProps {
  readonly actions: readonly AttachAction[];
  /** The message takes no more attachments now. A file transfer is not part of a message, so it stays possible. */
  readonly disabled: boolean;
  /** Videos can be sent too. */
  readonly videos: boolean;
  readonly onPick: (action: AttachAction) => void;
  readonly onClose: () => void;
}

export function AttachSheet({ actions, disabled, videos, onPick, onClose }: AttachSheetProps) {
  return (
    <BottomSheet accessibilityLabel="Attach" onClose={onClose}>
      <View role="menu" aria-label="Attach">
        {actions.map((action) => (
          <SheetRow
            key={action.key}
            icon={ICONS[action.key]}
            label={labelOf(action, videos)}
            menuItem
            disabled={disabled && action.fileMode !== 'transfer'}
            testID={`composer-attach-${action.key}`}
            onClose={onClose}
            onPress={() => onPick(action)}
          />
        ))}
      </View>
    </BottomSheet>
  );
}
