import type { ConversationHistory } from '../conversation';

/** The part of a conversation that is loaded. */
export type LoadedWindow = Pick<ConversationHistory, 'messages' | 'hasMore' | 'hasMoreNewer'>;

/** Whether the message was deleted. False if it may just not be loaded. */
export function isGoneFromWindow(
  { id, ts }: { readonly id: string; readonly ts: number },
  { messages, hasMore, hasMoreNewer }: LoadedWindow,
): boolean {
  const [oldest, newest] = [messages[0], messages.at(-1)];
  if (!oldest || !newest) return false;
  if (hasMore && ts <= oldest.ts) return false;
  if (hasMoreNewer && ts >= newest.ts) return false;
  return !messages.some((message) => message.id === id);
}
