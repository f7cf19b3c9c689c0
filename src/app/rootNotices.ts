// Files and profile pictures as the screens see them: what goes wrong becomes a short notice.

import type { NoticeBoard } from '../state/stores/transientNotice';
import type { DmFiles } from '../ui/messages/talks/DmScreen';
import { formatBytes } from '../vocabulary/bytes';
import {
  type AvatarControls,
  type AvatarRefusal,
  type FileSendRefusal,
  MOBILE_RELAY_MAX_BYTES,
  type MobileFiles,
} from './neighbours/media';

export interface AvatarActions {
  readonly busy: boolean;
  onChange(): void;
  onRemove(): void;
}

type ShowNotice = NoticeBoard['showNotice'];

const FILE_NOTICES: Readonly<Record<FileSendRefusal, string>> = {
  'too-large': `Files must be under ${formatBytes(MOBILE_RELAY_MAX_BYTES)} to send from a phone.`,
  unreadable: "Couldn't read that file.",
  unavailable: "This server can't relay files.",
  offline: "Couldn't reach the server — try sending it again.",
};

const AVATAR_NOTICES: Readonly<Record<AvatarRefusal, string>> = {
  'too-large': "Couldn't shrink that image enough — try a different one.",
  unreadable: "Couldn't read that image.",
  unavailable: "This server can't store profile pictures.",
  expired: 'That took too long — try again.',
  offline: "Couldn't reach the server — try again.",
  failed: "Couldn't upload that picture — try again.",
};

export function dmFilesWith(userId: string, files: MobileFiles, showNotice: ShowNotice): DmFiles {
  return {
    transfers: files.transfersWith(userId),
    running: files.running,
    onSend: async () => {
      const refusal = await files.sendFile(userId);
      if (refusal) showNotice(FILE_NOTICES[refusal]);
    },
    onSave: files.saveIncoming,
    onDecline: files.declineIncoming,
    onCancel: files.cancel,
    onOpen: async (transferId) => {
      if (!(await files.open(transferId))) showNotice('No app on this phone can open that file.');
    },
    onSaveToDevice: async (transferId) => {
      const outcome = await files.saveToDevice(transferId);
      if (outcome) showNotice(outcome);
    },
  };
}

export const avatarActions = (avatar: AvatarControls, showNotice: ShowNotice): AvatarActions => ({
  busy: avatar.busy,
  onChange: async () => {
    const refusal = await avatar.setAvatar();
    if (refusal) showNotice(AVATAR_NOTICES[refusal]);
  },
  onRemove: avatar.clearAvatar,
});
