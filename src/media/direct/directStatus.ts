import type { Send } from '../../gateway/line/sentFrames';
import type { Cancel, Clock } from '../../platform/clock';
import type { ConversationRef } from '../../vocabulary/chat/places';
import type { directSends } from '../sends';

const ITEMS_PER_FRAME = 50;

/**
 * Asks the server for the state of Direct-only items, many in one frame: a screen that opens needs them all at once.
 */
export function createStatusQueue(send: Send<typeof directSends>, clock: Clock) {
  const queue = new Map<ConversationRef, Set<string>>();
  let cancel: Cancel | null = null;

  const flush = () => {
    cancel = null;
    for (const [conversationRef, ids] of queue) {
      const mediaIds = [...ids];
      for (let at = 0; at < mediaIds.length; at += ITEMS_PER_FRAME) {
        send({
          type: 'media-direct-status-req',
          conversationRef,
          mediaIds: mediaIds.slice(at, at + ITEMS_PER_FRAME),
        });
      }
    }
    queue.clear();
  };

  return {
    ask(mediaId: string, conversationRef: ConversationRef): void {
      const ids = queue.get(conversationRef) ?? new Set();
      queue.set(conversationRef, ids.add(mediaId));
      cancel ??= clock.setTimer(0, flush);
    },
    clear(): void {
      cancel?.();
      cancel = null;
      queue.clear();
    },
  };
}
