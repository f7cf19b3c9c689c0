// What can be done with a message, in the order in which it is offered.
import { aiStopLabel } from '../../../vocabulary/aiTexts';
import { authorLabel } from '../../../vocabulary/people/names';
import { mediaSendSlots } from '../media/mediaSend';
import { isCall } from '../row/messageRowRules';
import { authorOf, type ForwardSubject, type ThreadMessage, type ThreadScreenProps } from '../threadTypes';
import type { MessageAction } from './MessageActionsSheet';

/** What the thread itself does with the message. */
export interface ActionEffects {
  readonly reply: () => void;
  readonly forward: () => void;
  readonly edit: () => void;
  readonly copy: () => void;
  readonly select: () => void;
  /** Asks first. */
  readonly remove: () => void;
}

export function messageActions(
  message: ThreadMessage,
  screen: ThreadScreenProps,
  effects: ActionEffects,
): readonly MessageAction[] {
  const { id, fromUserId, sealed, dice, pinnedAt, ai, attachments = [] } = message;
  const { canPost = true, canPin = true, canModerate = false, conversationRef, secret } = screen;
  const { onForward, onPin, onEditMessage, onStopAi, onDeleteMessage } = screen;
  const isOwn = fromUserId === screen.selfUserId;
  const isOpen = !sealed?.unopened && !sealed?.system;
  const hasText = message.body.trim() !== '';
  const isMessage = !isCall(message);
  const forwardOut = isOpen && hasText ? secret?.onForwardOut : undefined;
  const carries = attachments.length > 0 && mediaSendSlots.forwardCarries();
  const canForward = conversationRef !== undefined && !dice && (hasText || carries);
  const isPinned = pinnedAt !== undefined;
  const canEdit = isOwn && canPost && isMessage && isOpen && hasText && !dice && !message.forwardedFrom;

  const rows: readonly (MessageAction | false | undefined)[] = [
    canPost && isOpen && { key: 'reply', label: 'Reply', icon: 'reply', onPress: effects.reply },
    forwardOut && {
      key: 'forward',
      label: 'Forward',
      icon: 'forward',
      onPress: () => forwardOut(message),
    },
    !forwardOut &&
      onForward &&
      canForward && { key: 'forward', label: 'Forward', icon: 'forward', onPress: effects.forward },
    onPin &&
      canPin &&
      isMessage && {
        key: isPinned ? 'unpin' : 'pin',
        label: isPinned ? 'Unpin message' : 'Pin message',
        icon: isPinned ? 'pinOff' : 'pin',
        onPress: () => onPin(id, !isPinned),
      },
    onEditMessage && canEdit && { key: 'edit', label: 'Edit', icon: 'pencil', onPress: effects.edit },
    isMessage &&
      isOpen &&
      hasText && { key: 'copy', label: 'Copy text', icon: 'copy', onPress: effects.copy },
    ...(isOpen ? mediaSendSlots.videoActions(message) : []),
    isMessage && { key: 'select', label: 'Select messages', icon: 'check', onPress: effects.select },
    onStopAi &&
      ai &&
      !isOwn && {
        key: 'stop-ai',
        label: aiStopLabel(authorLabel(authorOf(screen, message))),
        icon: 'ban',
        onPress: () => onStopAi(fromUserId),
      },
    onDeleteMessage &&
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

/** The message as it is sent on, with its whole text: a long one is loaded with its beginning alone. */
export function forwardSubject(
  message: ThreadMessage,
  body: string,
  screen: ThreadScreenProps,
): ForwardSubject | null {
  const { id, fromUserId, forwardedFrom, attachments = [] } = message;
  const { conversationRef: ref } = screen;
  if (!ref) return null;
  return {
    ref,
    messageId: id,
    body,
    authorName: forwardedFrom?.authorName ?? authorOf(screen, message).name,
    attachments,
    senderId: fromUserId,
    priorDropped: forwardedFrom?.droppedAttachments ?? 0,
  };
}
