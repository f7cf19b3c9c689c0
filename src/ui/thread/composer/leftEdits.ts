// Follows saved edits after their thread was closed. If one is rejected, the draft of the conversation keeps its text,
// and the person is told here.

import { toast } from '../../../platform/screen/toast';
import { type DraftKey, type DraftStore, textDraft } from '../../../state/stores/drafts';
import type { Thread } from '../threadContext';
import { type Composing, reviewEdits, sendEdit, surroundingsOf } from './editRules';

const following = new Map<DraftKey, () => void>();

/** Called when a thread opens, since it follows its edits itself. */
export function stopFollowing(key: DraftKey | null): void {
  if (!key) return;
  following.get(key)?.();
  following.delete(key);
}

const unanswered = (sent: Composing['sent']): Composing['sent'] =>
  new Map([...sent].filter(([, { reason }]) => reason === undefined));

/** Removes edits that are stored by now from the draft, so that the next edit begins with the newest text. */
function keepOnly(drafts: DraftStore, key: DraftKey, isOpen: (messageId: string) => boolean): void {
  const draft = drafts.peekDraft(key);
  const edits = draft?.edits?.filter(({ messageId }) => isOpen(messageId));
  if (draft && edits?.length !== draft.edits?.length) drafts.stashDraft(key, { ...draft, edits });
}

/** Called when a thread closes. */
export function followEdits({ draftKey, conversation, state }: Thread): void {
  let sent = unanswered(state.get().sentEdits);
  const { drafts } = conversation;
  if (!draftKey || !drafts || sent.size === 0) return;
  let seen: readonly unknown[] = [];
  const follow = () => {
    const around = surroundingsOf(conversation, false);
    const isNews = [around.messages, around.rejections].some((value, at) => value !== seen[at]);
    if (!isNews) return;
    seen = [around.messages, around.rejections];
    const { now, says, sends } = reviewEdits({ text: '', picked: [], edit: null, sent }, around);
    const { text, picked } = now;
    const before = sent;
    keepOnly(drafts, draftKey, (messageId) => now.sent.has(messageId) || !before.has(messageId));
    // The texts of edits whose messages were deleted.
    if (text !== '') drafts.handBack(draftKey, textDraft({ text, picked }));
    sent = unanswered(now.sent);
    for (const messageId of sends) {
      const saved = sent.get(messageId)!;
      conversation.longText?.clearEditRejection(messageId);
      sendEdit(conversation, messageId, saved, saved.base);
    }
    // Without a history, the conversation or the whole account is gone.
    if (sent.size === 0 || !conversation.history.isLoaded) stopFollowing(draftKey);
    for (const said of says) toast(`${conversation.title}: ${said}`);
  };
  following.set(draftKey, conversation.subscribe(follow));
}
