// The places in a thread where media and their uploads are drawn. A place that holds nothing yet is told
// in words by the rows.
import type { ComponentType } from 'react';
import type { ConversationRef } from '../../../vocabulary/chat/previews';
import type { Attachment } from '../../../vocabulary/files/media';
import type { TransferView } from '../../../vocabulary/files/transfers';
import type { MediaSendInFlight, UploadItem } from '../list/unsentRows';
import type { FileActions } from '../threadTypes';

export interface MediaAlbumProps {
  readonly attachments: readonly Attachment[];
  readonly senderId: string;
  readonly conversationRef?: ConversationRef;
  /** Absent while the message is on its way. */
  readonly messageId?: string;
  readonly senderName: string;
  readonly selfId: string;
  readonly nameOf: (userId: string) => string;
  readonly onLongPress?: () => void;
}

export interface MediaGalleryProps {
  readonly conversationRef: ConversationRef;
  readonly onJump: (messageId: string) => void;
  readonly onClose: () => void;
  readonly blockedIds?: ReadonlySet<string>;
}

export interface FileBubbleProps extends Omit<FileActions, 'running'> {
  readonly transfer: TransferView;
  readonly isRunning: boolean;
}

export interface MediaSlots {
  MediaAlbum?: ComponentType<MediaAlbumProps>;
  MediaGallery?: ComponentType<MediaGalleryProps>;
  UploadingAlbum?: ComponentType<{ readonly items: readonly UploadItem[]; readonly sendKey: string }>;
  UploadPercent?: ComponentType<{ readonly sendKey: string; readonly stopping: boolean }>;
  /** A hook: the media send under way from that composer. */
  useMediaSend: (sendKey: string) => MediaSendInFlight | null;
  stopSend: (sendKey: string) => void;
}

export const mediaSlots: MediaSlots = { useMediaSend: () => null, stopSend: () => {} };
