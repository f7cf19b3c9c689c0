// Rules for what the row of a message shows, and what may be done with it.
import { previewLine } from '../../../vocabulary/chat/previews';
import { timeLabel } from '../../../vocabulary/dates/timeLabels';
import type { ProfileTarget } from '../../../vocabulary/people/people';
import { emojiOnlyCount, JUMBO_MAX, type JumboTier, jumboTier } from '../../emoji/runs';
import { isRenderableDice } from '../animations/DiceRoll';
import { isLongBody, splitLongBody } from '../body/longMessage';
import type { MessageOperations, ThreadMessage } from '../conversation';
import type { ThreadItemRow } from '../list/threadRow';
import type { AuthorOf } from '../threadAuthors';

export const ROW_LONG_PRESS_MS = 280;
export const JUMBO_EMOJI_SIZES: Readonly<Record<JumboTier, number>> = { lg: 40, md: 32, sm: 26 };

/** What all rows need besides their messages. One object for all, since a new one draws every row again. */
export interface RowSurroundings {
  readonly selfUserId: string;
  readonly senderAuthor?: AuthorOf;
  readonly resolveAuthor: AuthorOf;
  readonly blockedIds: ReadonlySet<string>;
  readonly openProfile?: (profile: ProfileTarget) => void;
  readonly inviteBase: string;
  readonly isSecret: boolean;
  readonly canPost: boolean;
  readonly canReact: boolean;
  readonly offersActions: boolean;
  /**
   * The local midnight at which today began. It also changes with the phone's time zone, so that all times are drawn
   * again.
   */
  readonly today: number;
}

/** Rows that show a message: a sent one, an unsent one, or a private reply of a bot. */
export type MessageItemRow = Extract<ThreadItemRow, { kind: 'msg' | 'pending' | 'private' }>;

export interface MessageRowProps {
  readonly row: MessageItemRow;
  readonly around: RowSurroundings;
}

/** For a message that is shown, and not hidden because its author is blocked. */
export interface OpenMessageProps extends MessageRowProps {
  readonly mine: boolean;
  /** Messages are being selected. */
  readonly selecting: boolean;
}

export type ShownContent =
  | { readonly kind: 'unopened'; readonly tone: 'red' | 'muted' }
  | { readonly kind: 'dice'; readonly dice: NonNullable<ThreadMessage['dice']> }
  | { readonly kind: 'media' | 'emoji' | 'text' }
  | { readonly kind: 'emojis'; readonly size: number };

export const isCall = (message: ThreadMessage): boolean => message.kind === 'call';

const hasAttachments = (message: ThreadMessage): boolean => (message.attachments?.length ?? 0) > 0;

export function contentOf(message: ThreadMessage): ShownContent {
  const { sealed, dice, body, replyTo } = message;
  if (sealed?.unopened) return { kind: 'unopened', tone: sealed.unopened };
  if (dice && isRenderableDice(dice)) return { kind: 'dice', dice };
  if (hasAttachments(message)) return { kind: 'media' };
  const emojis = replyTo ? 0 : emojiOnlyCount(body, JUMBO_MAX);
  if (emojis === 0) return { kind: 'text' };
  return emojis === 1 ? { kind: 'emoji' } : { kind: 'emojis', size: JUMBO_EMOJI_SIZES[jumboTier(emojis)] };
}

/** Whether a message is drawn without a bubble, as the throws of games and a few emoji are. */
export const isBare = (
  row: MessageItemRow['kind'],
  message: ThreadMessage,
  { kind }: ShownContent,
): boolean =>
  row !== 'private' &&
  (kind === 'dice' || kind === 'emoji' || kind === 'emojis') &&
  !hasAttachments(message) &&
  !message.replyTo &&
  !message.forwardedFrom;

export const timeText = ({ ai, pinnedAt, editedAt, ts }: ThreadMessage): string =>
  [ai && 'AI', pinnedAt && 'pinned', editedAt && 'edited', timeLabel(ts)].filter(Boolean).join(' · ');

/** The text to draw, which is only the start of a long one. */
export function shownBody(message: ThreadMessage): string {
  const { body, mentions, fullLen } = message;
  // A message about a call may have no text, which would make an empty bubble.
  if (isCall(message) && body.trim() === '') return previewLine('', 'call');
  return fullLen === undefined ? splitLongBody(body, mentions).preview : body;
}

/** The length of the whole text if only its start is drawn; null otherwise. */
export const wholeLength = ({ body, fullLen }: ThreadMessage): number | null =>
  fullLen ?? (isLongBody(body) ? body.length : null);

/** Whether a message has anything to offer on a long press. */
export const offersActions = ({
  react,
  edit,
  remove,
  pin,
  forward,
  forwardOut,
}: MessageOperations): boolean =>
  [react, edit, remove, pin, forward, forwardOut].some((operation) => operation !== undefined);
