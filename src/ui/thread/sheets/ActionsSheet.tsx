import { useEffect } from 'react';
import { toast } from '../../../platform/toast';
import { patch } from '../../../state/store';
import { aiSentByLabel } from '../../../vocabulary/aiTexts';
import { authorLabel } from '../../../vocabulary/people/names';
import { showAlert } from '../../overlays/alert';
import { type Thread, type ThreadPieceProps, useThread, useThreadState } from '../threadContext';
import { authorOf, type ThreadMessage, type ThreadScreenProps } from '../threadTypes';
import { MessageActionsSheet } from './MessageActionsSheet';
import { type ActionEffects, forwardSubject, messageActions } from './messageActions';
import { copyMessage, wholeText } from './messageCopy';

/** What can be done with the message that was pressed. */
export function ActionsSheet({ screen }: ThreadPieceProps) {
  const target = useThreadState(({ actionTarget }) => actionTarget);
  // The message may have changed since, by an edit or a pin.
  const message = target && (screen.messages.find(({ id }) => id === target.id) ?? target);
  return message && <OpenActions message={message} screen={screen} />;
}

function OpenActions({ message, screen }: ThreadPieceProps & { readonly message: ThreadMessage }) {
  const thread = useThread();
  const { onReact, canReact = true, selfUserId } = screen;
  const { id, ai, reactions = [], fromUserId } = message;
  const react = canReact ? onReact : undefined;
  const actions = messageActions(message, screen, effectsOn(message, thread));
  const close = () => patch(thread.state, { actionTarget: null });

  const isEmpty = actions.length === 0 && !react;
  useEffect(() => {
    if (isEmpty) patch(thread.state, { actionTarget: null });
  }, [thread, isEmpty]);
  if (isEmpty) return null;

  const toggle = (emoji: string) =>
    react?.(id, emoji, !reactions.some((one) => one.userId === selfUserId && one.emoji === emoji));
  return (
    <MessageActionsSheet
      onReact={react && toggle}
      actions={actions}
      note={
        ai && aiSentByLabel(authorLabel(authorOf(screen, message)), ai.tokenName, fromUserId === selfUserId)
      }
      onClose={close}
    />
  );
}

function effectsOn(message: ThreadMessage, thread: Thread): ActionEffects {
  const { state, composer, props } = thread;
  return {
    reply: () => composer.current?.startReply(message),
    forward: () => void forward(message, props.current, () => composer.current !== null),
    edit: () => composer.current?.startEdit(message),
    copy: () => void copyMessage(message, props.current),
    select: () => patch(state, { selection: new Set([message.id]) }),
    remove: () => askToDelete(message, thread),
  };
}

async function forward(
  message: ThreadMessage,
  screen: ThreadScreenProps,
  isStillOpen: () => boolean,
): Promise<void> {
  const body = await wholeText(message, screen);
  if (body === null) {
    toast('Couldn’t load the whole message, so it can’t be forwarded now');
    return;
  }
  const subject = forwardSubject(message, body, screen);
  if (subject && isStillOpen()) screen.onForward?.(subject);
}

function askToDelete({ id, fromUserId }: ThreadMessage, { state, composer, props }: Thread): void {
  const isOwn = fromUserId === props.current.selfUserId;
  const remove = () => {
    props.current.onDeleteMessage?.(id);
    const { replyTarget, edit } = state.get();
    if (replyTarget?.id === id) patch(state, { replyTarget: null });
    if (edit?.id === id) composer.current?.cancelEdit();
  };
  showAlert(
    isOwn ? 'Delete message?' : "Delete someone else's message?",
    'This removes it for everyone in the conversation.',
    [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Delete', style: 'destructive', onPress: remove },
    ],
  );
}
