// The place in the composer for attachments. Until media fills it, messages are text alone.
import type { ComponentType } from 'react';
import type { DraftKey } from '../../../state/stores/drafts';
import type { Mention, SendExtras } from '../../../vocabulary/chat/messages';
import type { ConversationRef } from '../../../vocabulary/chat/previews';
import type { AttachAction, AttachMeans, SendSituation } from '../composer/composerRules';
import type { MessageAction } from '../sheets/MessageActionsSheet';
import type { ThreadMessage, ThreadScreenProps } from '../threadTypes';

/**
 * All that a media send needs, taken as it starts: by its end another conversation may be on the screen. What
 * can't be sent goes to `handBack` of the drafts, which knows whether the composer is still open.
 */
export interface MediaSend {
  readonly conversationRef: ConversationRef;
  readonly draftKey: DraftKey;
  readonly items: readonly unknown[];
  /** The composer's text as it stood, untrimmed. */
  readonly caption: string;
  readonly picked: readonly Mention[];
  readonly replyTarget: ThreadMessage | null;
  readonly options: SendExtras | undefined;
  readonly onSend: ThreadScreenProps['onSend'];
}

export interface ComposerMedia extends Pick<AttachMeans, 'attachable' | 'filesEnabled'> {
  readonly videos: boolean;
  /** Nothing more can be attached now. */
  readonly full: boolean;
  readonly situation: Omit<SendSituation<unknown>, 'raw'>;
  readonly attach: (action: AttachAction) => void;
  readonly send: (send: MediaSend) => void;
  /** Shows what is attached, above the composer. */
  readonly Tray?: ComponentType;
}

export interface MediaSendSlots {
  /** A hook: the attachments of that composer. */
  useComposerMedia: (composerKey: string, screen: ThreadScreenProps) => ComposerMedia;
  /** What can be done with a message's videos. */
  videoActions: (message: ThreadMessage) => readonly MessageAction[];
  /** Whether a forwarded message keeps its attachments. */
  forwardCarries: () => boolean;
}

export const NO_MEDIA: ComposerMedia = {
  attachable: false,
  filesEnabled: false,
  videos: false,
  full: false,
  situation: { tray: [], picking: false, uploading: false, flight: null },
  attach: () => {},
  send: () => {},
};

export const mediaSendSlots: MediaSendSlots = {
  useComposerMedia: () => NO_MEDIA,
  videoActions: () => [],
  forwardCarries: () => false,
};
