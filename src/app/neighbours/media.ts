// What the app takes from media and files. There are none yet: nothing offers to send a file or a picture.
import type { MobileGateway } from '../../phone/mobileGateway';
import type { TransferView } from '../../vocabulary/files/transfers';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../../vocabulary/limits';

/** The largest file that goes through the server. */
export const MOBILE_RELAY_MAX_BYTES = MOBILE_FILE_SEND_MAX_BYTES;

/** Whether a new start of the app would cut off a send, a transfer or a direct connection. */
export const isMediaAtWork = (): boolean => false;

export type FileSendRefusal = 'too-large' | 'unreadable' | 'unavailable' | 'offline';

export interface MobileFiles {
  readonly running: ReadonlySet<string>;
  transfersWith(userId: string): readonly TransferView[];
  /** Lets the person pick the file; null when it went out or none was picked. */
  sendFile(toUserId: string): Promise<FileSendRefusal | null>;
  saveIncoming(transferId: string): void;
  declineIncoming(transferId: string): void;
  cancel(transferId: string): void;
  /** False when no app can open it. */
  open(transferId: string): Promise<boolean>;
  /** What to tell the person; null for nothing. */
  saveToDevice(transferId: string): Promise<string | null>;
}

export type AvatarRefusal = 'too-large' | 'unreadable' | 'unavailable' | 'expired' | 'offline' | 'failed';

export interface AvatarControls {
  readonly busy: boolean;
  /** Lets the person pick the picture. */
  setAvatar(): Promise<AvatarRefusal | null>;
  clearAvatar(): void;
}

/** Null where files can't be sent. */
export const useMobileFiles = (_gateway: MobileGateway): MobileFiles | null => null;

/** Null where no profile picture can be set. */
export const useMobileAvatar = (_gateway: MobileGateway): AvatarControls | null => null;
