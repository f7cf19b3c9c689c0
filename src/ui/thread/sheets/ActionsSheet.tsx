import { useEffect } from 'react';
import { toast } from '../../../platform/screen/toast';
import { patch } from '../../../state/store';
import { aiSentByLabel } from '../../../vocabulary/aiTexts';
import { SAVE_NOTICES } from '../../../vocabulary/files/handingOn';
import { type Attachment, videoAttachments } from '../../../vocabulary/files/media';
import { authorLabel } from '../../../vocabulary/people/names';
import { CANCEL, showAlert } from '../../overlays/alert';
import type { Conversation, ThreadMessage } from '../conversation';
import { isGoneFromWindow } from '../list/loadedWindow';
import { authorOf } from '../threadAuthors';
import {
  type ActionTarget,
  type Thread,
  useConversationFields,
  useMessageNow,
  useThread,
  useThreadState,
} from '../threadContext';
import { MessageActionsSheet } from './MessageActionsSheet';
import { type ActionEffects, forwardSubject, messageActions } from './messageActions';
import { copyMessage, wholeText } from './messageCopy';

/** The actions on the message that was pressed. */
export function ActionsSheet() {
  const target = useThreadState(({ actionTarget }) => actionTarget);
  return target && <OpenActions target={target} />;
}

function OpenActions({ target }: { readonly target: ActionTarget }) {
  const thread = useThread();
  const { selfUserId, people } = thread.conversation;
  // The message may have been edited or pinned since.
  const message = useMessageNow(target.message);
  const allowed = useConversationFields(({ actions, writing, media }) => ({
    ...actions,
    canPost: writing.canPost,
    carriesMedia: media?.offers().forwardCarries ?? false,
  }));
  const { react } = allowed;
  const { id, ai, reactions = [], fromUserId } = message;
  const actions = messageActions(
    message,
    allowed,
    thread.conversation,
    effectsOn(message, target.video, thread),
  );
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
        ai && aiSentByLabel(authorLabel(authorOf(people, message)), ai.tokenName, fromUserId === selfUserId)
      }
      onClose={close}
    />
  );
}

function effectsOn(message: ThreadMessage, held: Attachment | undefined, thread: Thread): ActionEffects {
  const { state, composer, conversation } = thread;
  return {
    reply: () => composer.current?.startReply(message),
    forward: () => void forward(message, conversation, () => composer.current !== null),
    edit: () => composer.current?.edits.start(message),
    copy: () => void copyMessage(message, conversation),
    select: () => patch(state, { selection: new Set([message.id]) }),
    remove: () => askToDelete(message, thread),
    ...videoEffects(message, held, conversation),
  };
}

/** Actions on the video that was held, else on the first one that is on this device. */
function videoEffects(
  { attachments = [], fromUserId, sealed }: ThreadMessage,
  held: Attachment | undefined,
  { media }: Conversation,
) {
  if (!media || sealed?.unopened) return {};
  const { client } = media;
  const videos = held ? [held] : videoAttachments(attachments);
  const video = videos.find((one) => client.isLocal(one, fromUserId));
  if (!video) return {};
  return {
    async saveVideo() {
      const notice = SAVE_NOTICES[await client.save(video, fromUserId)];
      if (notice) toast(notice);
    },
    async openVideo() {
      if (await client.open(video, fromUserId)) return;
      // The browser may have deleted the video.
      const isHere = client.isLocal(video, fromUserId);
      toast(isHere ? 'No app on this phone can open this video.' : SAVE_NOTICES.unavailable);
    },
  };
}

async function forward(
  message: ThreadMessage,
  conversation: Conversation,
  isStillOpen: () => boolean,
): Promise<void> {
  const body = await wholeText(message, conversation);
  if (body === null) {
    toast('Couldn’t load the whole message, so it can’t be forwarded now');
    return;
  }
  const subject = forwardSubject(message, body, conversation);
  // The message may be deleted while the person chooses a destination. The server rejects the forward then.
  const refusal = () =>
    isGoneFromWindow(message, conversation.history) ? "Couldn't forward — the message was deleted" : null;
  if (subject && isStillOpen()) conversation.actions.forward?.({ ...subject, refusal });
}

function askToDelete({ id, fromUserId }: ThreadMessage, { state, composer, conversation }: Thread): void {
  const isOwn = fromUserId === conversation.selfUserId;
  const remove = () => {
    conversation.actions.remove?.(id);
    const { replyTarget, edit } = state.get();
    if (replyTarget?.id === id) patch(state, { replyTarget: null });
    if (edit?.id === id) composer.current?.edits.cancel();
    composer.current?.edits.discard(id);
  };
  showAlert(
    isOwn ? 'Delete message?' : "Delete someone else's message?",
    'This removes it for everyone in the conversation.',
    [CANCEL, { text: 'Delete', style: 'destructive', onPress: remove }],
  );
}
