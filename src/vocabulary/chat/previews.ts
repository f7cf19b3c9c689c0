import { withinLine } from '../../platform/locale';
import { memberCountLabel } from '../people/names';
import type { ConversationSummary } from '../people/people';
import { readsFromTheRight, surrogateSafeEnd } from '../text';
import type { ChatMessage } from './messages';
import { coverSpoilers } from './spoilers';

export type PreviewKind = 'text' | 'attachment' | 'call';

const MESSAGE_PREVIEW_LEN = 140;
/** The server's list has the start of a long text, which is hardly shorter than what is shown of it. */
const LISTED_LEAST_CUT = 120;
export const ATTACHMENT_PREVIEW = '📷 Attachment';
/** Shown in place of a message whose author the person has blocked. */
export const BLOCKED_MESSAGE = 'Blocked message';
export const HIDDEN_CONTENT_PREVIEW = 'New message';

export function previewKindOf(body: string, hasAttachments: boolean, isCall = false): PreviewKind {
  if (isCall) return 'call';
  return body.trim() === '' && hasAttachments ? 'attachment' : 'text';
}

type Previewed = Pick<ChatMessage, 'body' | 'kind' | 'attachments'>;

const hasAttachments = (message: Previewed) => (message.attachments?.length ?? 0) > 0;

export const previewKindOfMessage = (message: Previewed): PreviewKind =>
  previewKindOf(message.body, hasAttachments(message), message.kind === 'call');

/** An unknown `kind` from a newer server is treated as text. */
export function previewBody(body: string, kind: string = 'text'): string {
  if (kind === 'call') return '';
  if (kind === 'attachment') return ATTACHMENT_PREVIEW;
  const text = coverSpoilers(body).trim();
  return text.slice(0, surrogateSafeEnd(text, MESSAGE_PREVIEW_LEN));
}

function withAuthor(text: string, kind: string, author?: string): string {
  if (kind === 'call') return author ? `${author} started a group call` : 'Started a group call';
  return text && author ? `${author}: ${text}` : text;
}

/** The text keeps its own writing direction, whatever the direction of the name before it. */
export const previewLine = (body: string, kind: string = 'text', author?: string): string =>
  withAuthor(withinLine(previewBody(body, kind)), kind, author);

/** About as many characters fit in a line of the list. */
const SHOWN_LEN = 36;

/**
 * A preview for the list. It begins on the side of its first letter. A long one is cut off, and would show its end if
 * it went on in the other script, as Hebrew after an "OK": then that one decides. The author and the names of `members`,
 * who may be mentioned, don't count.
 */
export function rowPreview(
  body: string,
  kind: string = 'text',
  author = '',
  members: readonly { readonly displayName: string }[] = [],
): string {
  const line = withAuthor(previewBody(body, kind), kind, author);
  if (!readsFromTheRight(line)) return line;
  const text = line.slice(author.length);
  const ownWords = members.reduce((rest, { displayName }) => rest.replaceAll(`@${displayName}`, ''), text);
  const beforeCut = line.length < SHOWN_LEN ? '' : ownWords.slice(SHOWN_LEN / 2, SHOWN_LEN);
  const sides = new Set(beforeCut.match(/\p{L}/gu)?.map(readsFromTheRight));
  const isFromTheRight =
    sides.size === 1 ? sides.has(true) : readsFromTheRight(/\p{L}/u.exec(ownWords)?.[0] ?? '');
  return `${isFromTheRight ? '\u200f' : '\u200e'}\u2068${author}\u2069${text}`;
}

type LastMessage = ConversationSummary['lastMessage'];

const listedBody = ({ body }: { readonly body: string }) => coverSpoilers(body, LISTED_LEAST_CUT);

/** The second line of a direct conversation in the list. */
export function dmRowPreview(
  messages: readonly ChatMessage[] | undefined,
  myId: string | undefined,
  unread: number,
  summary: LastMessage,
  useLoaded: boolean,
): string {
  const author = (userId: string) => (userId === myId ? 'You' : undefined);
  const newest = useLoaded ? messages?.at(-1) : undefined;
  if (newest) {
    const kind = previewKindOf(newest.body, hasAttachments(newest));
    return rowPreview(newest.body, kind, author(newest.fromUserId));
  }
  if (summary) return rowPreview(listedBody(summary), summary.kind, author(summary.fromUserId));
  if (unread <= 0) return '';
  return unread === 1 ? '1 new message' : `${unread} new messages`;
}

/** The second line of a group in the list. `friendName`: for an author who is a friend but has left the group. */
export function groupRowPreview(
  group: { readonly members: readonly { readonly userId: string; readonly displayName: string }[] },
  messages: readonly ChatMessage[] | undefined,
  myId: string | undefined,
  summary: LastMessage,
  blockedIds: ReadonlySet<string>,
  useLoaded: boolean,
  friendName = 'Someone',
): string {
  const newest = useLoaded ? messages?.at(-1) : undefined;
  const shown = newest ?? summary;
  if (!shown) return memberCountLabel(group.members.length);
  const { fromUserId } = shown;
  if (blockedIds.has(fromUserId)) return BLOCKED_MESSAGE;
  const author =
    fromUserId === myId
      ? 'You'
      : (group.members.find((m) => m.userId === fromUserId)?.displayName ?? friendName);
  const body = newest?.body ?? listedBody(shown);
  return rowPreview(body, newest ? previewKindOfMessage(newest) : shown.kind, author, group.members);
}
