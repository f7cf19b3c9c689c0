// Copies one or several messages, with the whole text of long ones if it can be loaded.

import { device } from '../../../platform/device';
import { clipboard } from '../../../platform/input/clipboard';
import { toast } from '../../../platform/screen/toast';
import { BLOCKED_MESSAGE } from '../../../vocabulary/chat/previews';
import { authorLabel } from '../../../vocabulary/people/names';
import { bodyCopyText, type CopyMessage, formatMessagesForCopy, truncatedCopyText } from '../body/copyText';
import { LONG_LOADING_LABEL } from '../body/longMessage';
import type { Conversation, ThreadMessage } from '../conversation';
import { isCall } from '../row/messageRowRules';
import { authorOf, UNKNOWN_SENDER } from '../threadAuthors';

/** From this API level on, Android itself shows what was copied. */
const SHOWS_COPIES_API = 33;

export interface CopyNoticeOptions {
  /** Also shown where the system itself shows what was copied. */
  readonly important: boolean;
}

export function copyNotice(text: string, { important }: CopyNoticeOptions = { important: false }): void {
  if (important || device.androidApiLevel() < SHOWS_COPIES_API) toast(text);
}

async function copy(text: string, done: string, options?: CopyNoticeOptions): Promise<void> {
  try {
    await clipboard.setText(text);
  } catch {
    copyNotice("Couldn't copy", { important: true });
    return;
  }
  copyNotice(done, options);
}

type LongTextSource = Pick<Conversation, 'longText' | 'ref'>;

/** Loads the whole text of a message of which only the start has been loaded. Null if that fails. */
export async function fetchFullText(
  { id, editedAt }: Pick<ThreadMessage, 'id' | 'editedAt'>,
  { longText, ref }: LongTextSource,
): Promise<string | null> {
  return longText && ref ? longText.fetchFull(ref, id, editedAt) : null;
}

/** The whole text of a message. If it has to be loaded, a toast says so. Null if that fails. */
export async function wholeText(message: ThreadMessage, source: LongTextSource): Promise<string | null> {
  const { id, editedAt, body, fullLen } = message;
  if (fullLen === undefined) return body;
  if (source.longText?.fullText(id, editedAt) == null) toast(LONG_LOADING_LABEL);
  return fetchFullText(message, source);
}

export async function copyMessage(message: ThreadMessage, source: LongTextSource): Promise<void> {
  const { body, mentions = [], dice } = message;
  if (dice) return copy(`${body.trim()} ${dice.value}`, 'Copied');
  const text = await wholeText(message, source);
  if (text !== null) return copy(bodyCopyText(text, { mentions }).plain, 'Copied');
  const { plain } = truncatedCopyText(body, { mentions });
  return copy(plain, 'Copied the preview only — the rest couldn’t be loaded', { important: true });
}

function copiedAuthor(message: ThreadMessage, { selfUserId, ref, people }: Conversation): string {
  if (message.sealed?.unopened) return UNKNOWN_SENDER.name;
  const isOwn = message.fromUserId === selfUserId;
  if (isOwn && ref?.startsWith('dm:')) return 'You';
  return authorLabel(authorOf(people, message));
}

export async function copyMessages(
  selection: ReadonlySet<string>,
  revealed: ReadonlySet<string>,
  conversation: Conversation,
): Promise<void> {
  const chosen = conversation.history.messages
    .filter((message) => selection.has(message.id) && !isCall(message))
    .sort((a, b) => a.ts - b.ts);
  if (chosen.length === 0) return;
  const copied: CopyMessage[] = [];
  let cut = 0;
  for (const message of chosen) {
    const { id, ts, body, mentions = [], attachments, forwardedFrom, dice, fromUserId } = message;
    const isHidden = conversation.people.blockedIds.has(fromUserId) && !revealed.has(id);
    const full =
      message.fullLen === undefined || isHidden ? body : await fetchFullText(message, conversation);
    if (full === null) cut++;
    copied.push({
      authorName: copiedAuthor(message, conversation),
      ts,
      body: full ?? body,
      mentions,
      attachments,
      forwardedFrom: forwardedFrom && (forwardedFrom.authorHandle ?? forwardedFrom.authorName),
      diceValue: dice?.value,
      hiddenAs: isHidden ? BLOCKED_MESSAGE : undefined,
      truncated: full === null,
    });
  }
  const count = copied.length === 1 ? 'Message copied' : `${copied.length} messages copied`;
  await copy(formatMessagesForCopy(copied).plain, cut > 0 ? `${count} — ${cut} not in full` : count);
}
