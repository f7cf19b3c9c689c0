// The notices for a file or a profile picture that can't be sent or opened.
import type { OpenOutcome } from '../platform/storage/saveAndShare';
import type { NoticeBoard } from '../state/stores/transientNotice';
import { formatBytes } from '../vocabulary/bytes';
import { SAVE_NOTICES } from '../vocabulary/files/handingOn';
import type { TransferView } from '../vocabulary/files/transfers';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../vocabulary/limits';
import type { ChooseSquare } from './avatar/crop';

/** The largest file that goes through the server. */
export const MOBILE_RELAY_MAX_BYTES = MOBILE_FILE_SEND_MAX_BYTES;

export type FileSendRefusal = 'too-large' | 'unreadable' | 'unavailable' | 'offline';
export type AvatarRefusal =
  'too-large' | 'unreadable' | 'unsupported' | 'unavailable' | 'expired' | 'offline' | 'failed';

export interface MobileFiles {
  /** Ids of the transfers that this phone is working on. */
  readonly running: ReadonlySet<string>;
  /** The largest file that can be sent, in bytes; 0 if the server relays none. */
  maxBytes(): number;
  /** Whether a received file is on this phone. */
  holdsFile(transferId: string): boolean;
  transfersWith(userId: string): readonly TransferView[];
  /**
   * Lets the person pick a file and offers it to the friend; null when the server has the offer, or nothing was picked.
   */
  sendFile(toUserId: string): Promise<FileSendRefusal | null>;
  saveIncoming(transferId: string): void;
  declineIncoming(transferId: string): void;
  cancel(transferId: string): void;
  /** Null when the file isn't on this phone, or no app can open it. */
  open(transferId: string): Promise<OpenOutcome | null>;
  /** Gives the notice to show; null for none. */
  saveToDevice(transferId: string): Promise<string | null>;
  removeLocal(transferId: string): Promise<void>;
}

export interface AvatarControls {
  readonly busy: boolean;
  /** Lets the person pick the picture, and the part of it that shows. */
  setAvatar(chooseSquare: ChooseSquare): Promise<AvatarRefusal | null>;
  clearAvatar(): void;
}

type ShowNotice = NoticeBoard['showNotice'];

const fileNotices = (maxBytes: number): Readonly<Record<FileSendRefusal, string>> => ({
  'too-large': `Files must be under ${formatBytes(maxBytes)} to send from a phone.`,
  unreadable: "Couldn't read that file.",
  unavailable: "This server can't relay files.",
  offline: "Couldn't reach the server — try sending it again.",
});

const AVATAR_NOTICES: Readonly<Record<AvatarRefusal, string>> = {
  'too-large': "Couldn't shrink that image enough — try a different one.",
  unreadable: "Couldn't read that image.",
  unsupported: "This browser can't prepare profile pictures. Set yours in another browser.",
  unavailable: "This server can't store profile pictures.",
  expired: 'That took too long — try again.',
  offline: "Couldn't reach the server — try again.",
  failed: "Couldn't upload that picture — try again.",
};

/** One friend's files, as a conversation shows them. */
export const dmFilesWith = (userId: string, files: MobileFiles, showNotice: ShowNotice) => ({
  transfers: files.transfersWith(userId),
  running: files.running,
  async onSend() {
    const refusal = await files.sendFile(userId);
    if (refusal) showNotice(fileNotices(files.maxBytes())[refusal]);
  },
  onSave: files.saveIncoming,
  onDecline: files.declineIncoming,
  onCancel: files.cancel,
  async onOpen(transferId: string) {
    const outcome = await files.open(transferId);
    if (outcome === 'saved') showNotice(SAVE_NOTICES.saved);
    if (outcome) return;
    // The file may have been saved on another device of the account only.
    const isHere = files.holdsFile(transferId);
    showNotice(isHere ? 'No app on this phone can open that file.' : SAVE_NOTICES.unavailable);
  },
  async onSaveToDevice(transferId: string) {
    const outcome = await files.saveToDevice(transferId);
    if (outcome) showNotice(outcome);
  },
});

export const avatarActions = (avatar: AvatarControls, showNotice: ShowNotice) => ({
  busy: avatar.busy,
  async onChange(chooseSquare: ChooseSquare) {
    const refusal = await avatar.setAvatar(chooseSquare);
    if (refusal) showNotice(AVATAR_NOTICES[refusal]);
  },
  onRemove: avatar.clearAvatar,
});
