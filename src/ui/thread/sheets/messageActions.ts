// The actions on a message, in the order in which they are offered.
import { aiStopLabel } from '../../../vocabulary/aiTexts';
import { authorLabel } from '../../../vocabulary/people/names';
import type { Conversation, MessageOperations, ThreadMessage } from '../conversation';
import type { ForwardSubject } from '../forward/forwarding';
import { isCall } from '../row/messageRowRules';
import { authorOf } from '../threadAuthors';
import type { MessageAction } from './MessageActionsSheet';

/** The actions that the thread carries out itself. */
export interface ActionEffects {
  readonly reply: () => void;
  readonly forward: () => void;
  readonly edit: () => void;
  readonly copy: () => void;
  readonly select: () => void;
  /** Absent if no video of the message is on this device. */
  readonly saveVideo?: () => void;
  readonly openVideo?: () => void;
  /** Asks for confirmation first. */
  readonly remove: () => void;
}

interface Allowed extends MessageOperations {
  readonly canPost: boolean;
  /** The server lets forwarded messages take their attachments along. */
  readonly carriesMedia: boolean;
}

export function messageActions(
  message: ThreadMessage,
  allowed: Allowed,
  { selfUserId, ref, people }: Pick<Conversation, 'selfUserId' | 'ref' | 'people'>,
  effects: ActionEffects,
): readonly MessageAction[] {
  const { id, fromUserId, sealed, dice, pinnedAt, ai, attachments = [] } = message;
  const { canPost, canModerate = false, forward, pin, edit, stopAi, remove } = allowed;
  const isOwn = fromUserId === selfUserId;
  const isOpen = !sealed?.unopened && !sealed?.system;
  const hasText = message.body.trim() !== '';
  const isMessage = !isCall(message);
  const forwardOut = isOpen && hasText ? allowed.forwardOut : undefined;
  const hasContent = hasText || (allowed.carriesMedia && attachments.length > 0);
  const canForward = ref !== undefined && !dice && hasContent;
  const isPinned = pinnedAt !== undefined;
  const canEdit = isOwn && canPost && isMessage && isOpen && hasText && !dice && !message.forwardedFrom;

  const rows: readonly (MessageAction | false | undefined)[] = [
    // The quote of a call without a text would name a picture.
    canPost &&
      isOpen &&
      (isMessage || hasText) && { key: 'reply', label: 'Reply', icon: 'reply', onPress: effects.reply },
    forwardOut && {
      key: 'forward',
      label: 'Forward',
      icon: 'forward',
      onPress: () => forwardOut(message),
    },
    !forwardOut &&
      forward &&
      canForward && { key: 'forward', label: 'Forward', icon: 'forward', onPress: effects.forward },
    pin &&
      isMessage && {
        key: isPinned ? 'unpin' : 'pin',
        label: isPinned ? 'Unpin message' : 'Pin message',
        icon: isPinned ? 'pinOff' : 'pin',
        onPress: () => pin(id, !isPinned),
      },
    edit && canEdit && { key: 'edit', label: 'Edit', icon: 'pencil', onPress: effects.edit },
    isMessage &&
      isOpen &&
      hasText && { key: 'copy', label: 'Copy text', icon: 'copy', onPress: effects.copy },
    effects.saveVideo && {
      key: 'save-video',
      label: 'Save video to…',
      icon: 'download',
      onPress: effects.saveVideo,
    },
    effects.openVideo && {
      key: 'open-video',
      label: 'Open video with…',
      icon: 'share',
      onPress: effects.openVideo,
    },
    isMessage && { key: 'select', label: 'Select messages', icon: 'check', onPress: effects.select },
    stopAi &&
      ai &&
      !isOwn && {
        key: 'stop-ai',
        label: aiStopLabel(authorLabel(authorOf(people, message))),
        icon: 'ban',
        onPress: () => stopAi(fromUserId),
      },
    remove &&
      isMessage &&
      (isOwn || canModerate) && {
        key: 'delete',
        label: isOwn ? 'Delete' : 'Delete (moderator)',
        icon: 'trash',
        danger: true,
        onPress: effects.remove,
      },
  ];
  return rows.filter((row) => row !== undefined && row !== false);
}

/**
 * The message to be forwarded. `body` is its whole text, since only the start of a long one is loaded with the message.
 */
export function forwardSubject(
  message: ThreadMessage,
  body: string,
  { ref, people }: Pick<Conversation, 'ref' | 'people'>,
): ForwardSubject | null {
  const { id, fromUserId, forwardedFrom, attachments = [] } = message;
  if (!ref) return null;
  return {
    ref,
    messageId: id,
    body,
    authorName: forwardedFrom?.authorName ?? authorOf(people, message).name,
    attachments,
    senderId: fromUserId,
    priorDropped: forwardedFrom?.droppedAttachments ?? 0,
  };
}
