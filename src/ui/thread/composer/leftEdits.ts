// Edits that were saved just before their thread was closed: the server may still refuse them, and what was written
// would be gone with nobody the wiser.

import { toast } from '../../../platform/toast';
import { patch } from '../../../state/store';
import { type DraftKey, handBack, textDraft } from '../../../state/stores/drafts';
import type { Thread } from '../threadContext';
import { type Composing, reviewEdits, surroundingsOf, unsavedEdits } from './editRules';

interface LeftEdits {
  /** Of these the server has said nothing yet. */
  sent: Composing['sent'];
  readonly stop: () => void;
}

const left = new Map<DraftKey, LeftEdits>();

const unanswered = (sent: Composing['sent']): Composing['sent'] =>
  new Map([...sent].filter(([, { reason }]) => reason === undefined));

function end(key: DraftKey): void {
  left.get(key)?.stop();
  left.delete(key);
}

/** To be called as the thread closes. What is refused from now on waits with the draft of the conversation. */
export function leaveEdits({ draftKey, conversation, state }: Thread): void {
  const sent = unanswered(state.get().sentEdits);
  if (!draftKey || sent.size === 0) return;
  const edits: LeftEdits = { sent, stop: conversation.subscribe(() => follow()) };
  left.set(draftKey, edits);
  let seen: readonly unknown[] = [];

  function follow(): void {
    const around = surroundingsOf(conversation, false);
    const isNews = [around.messages, around.rejections].some((value, at) => value !== seen[at]);
    if (!isNews) return;
    seen = [around.messages, around.rejections];
    const { now, says, heard } = reviewEdits({ text: '', picked: [], edit: null, sent: edits.sent }, around);
    edits.sent = unanswered(now.sent);
    // Without a history the conversation is gone, or the whole account.
    if (edits.sent.size === 0 || !conversation.history.isLoaded) end(draftKey!);
    if (heard.length === 0) return;
    for (const messageId of heard) conversation.longText?.clearEditRejection(messageId);
    handBack(draftKey!, textDraft({ text: '', picked: [], edits: unsavedEdits(now) }), () => {});
    for (const text of says) toast(`${conversation.title}: ${text}`);
  }
}

/** To be called as the thread opens. */
export function takeLeftEdits({ draftKey, state }: Thread): void {
  const edits = draftKey && left.get(draftKey);
  if (!edits) return;
  end(draftKey);
  patch(state, { sentEdits: new Map([...edits.sent, ...state.get().sentEdits]) });
}
