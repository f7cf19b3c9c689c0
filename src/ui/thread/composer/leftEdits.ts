// Edits that were saved just before their thread was closed: the server may still refuse them, and what was written
// would be gone with nobody the wiser.

import { toast } from '../../../platform/toast';
import { patch } from '../../../state/store';
import type { DraftKey } from '../../../state/stores/drafts';
import type { Thread } from '../threadContext';
import { reviewEdits, type SentEdit, surroundingsOf } from './editRules';

interface LeftEdits {
  sent: ReadonlyMap<string, SentEdit>;
  readonly stop: () => void;
}

const left = new Map<DraftKey, LeftEdits>();

function end(key: DraftKey): void {
  left.get(key)?.stop();
  left.delete(key);
}

/** To be called as the thread closes. The edits are followed until all are stored, or the thread takes them back. */
export function leaveEdits({ draftKey, conversation, state }: Thread): void {
  if (!draftKey || state.get().sentEdits.size === 0) return;
  const edits: LeftEdits = { sent: state.get().sentEdits, stop: conversation.subscribe(() => follow()) };
  left.set(draftKey, edits);
  let seen: readonly unknown[] = [];

  function follow(): void {
    const around = surroundingsOf(conversation, false);
    const isNews = [around.messages, around.rejections].some((value, at) => value !== seen[at]);
    if (!isNews) return;
    seen = [around.messages, around.rejections];
    const { now, says, heard } = reviewEdits({ text: '', picked: [], edit: null, sent: edits.sent }, around);
    edits.sent = now.sent;
    // Without a history the conversation is gone, or the whole account.
    if (now.sent.size === 0 || !conversation.history.isLoaded) end(draftKey!);
    for (const messageId of heard) conversation.longText?.clearEditRejection(messageId);
    for (const text of says) toast(`${conversation.title}: ${text}`);
  }
}

/** To be called as the thread opens. */
export function takeLeftEdits({ draftKey, state }: Thread): void {
  const edits = draftKey && left.get(draftKey);
  if (!edits) return;
  end(draftKey);
  patch(state, { sentEdits: edits.sent });
}
