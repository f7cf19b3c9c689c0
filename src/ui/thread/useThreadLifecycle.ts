import { useEffect, useMemo } from 'react';
import { useIsForeground } from '../../state/hooks/useIsForeground';
import { useLatest } from '../../state/hooks/useLatest';
import type { SendExtras } from '../../vocabulary/chat/messages';
import { historyReplied } from './list/historyState';
import type { ThreadMessage, ThreadScreenProps } from './threadTypes';
import { useAskAgain } from './useAskAgain';

/** The operations of one kind of conversation, as its synchroniser offers them. */
export interface ThreadLifecycleOps {
  readonly messagesById: ReadonlyMap<string, readonly ThreadMessage[]>;
  readonly hasMoreById: ReadonlyMap<string, boolean>;
  readonly hasMoreNewerById?: ReadonlyMap<string, boolean>;
  readonly setActive: (id: string | null) => void;
  readonly requestHistory: (id: string) => void;
  readonly loadOlder: (id: string) => void;
  readonly markRead: (id: string) => void;
  readonly sendRead: (id: string, upToTs: number) => void;
  readonly send: (id: string, text: string, options?: SendExtras) => void;
  readonly sendTyping: (id: string, isTyping: boolean) => void;
  readonly jumpTo?: (id: string, messageId: string) => void;
  readonly returnToPresent?: (id: string) => void;
  /** The message that a search hit or a notification opened the conversation at. */
  readonly landOnById?: ReadonlyMap<string, string>;
  readonly clearLanding?: (id: string) => void;
}

export type ThreadLifecycle = Pick<
  ThreadScreenProps,
  | 'messages'
  | 'hasMore'
  | 'hasMoreNewer'
  | 'load'
  | 'onRetry'
  | 'onSend'
  | 'onLoadOlder'
  | 'onTyping'
  | 'onJumpTo'
  | 'onReturnToPresent'
  | 'landOnId'
  | 'onLanded'
>;

const NO_MESSAGES: readonly ThreadMessage[] = [];

type Bound<F> = F extends (id: string, ...rest: infer Rest) => void ? (...rest: Rest) => void : undefined;

/** The operation with the conversation filled in; the same function while both stay the same. */
function useBound<F extends ((id: string, ...rest: never[]) => void) | undefined>(
  operation: F,
  id: string,
): Bound<F> {
  return useMemo(
    () => operation && ((...rest: never[]) => operation(id, ...rest)),
    [operation, id],
  ) as Bound<F>;
}

/** Keeps a conversation active, loaded and read for as long as its screen is there. */
export function useThreadLifecycle(id: string, ops: ThreadLifecycleOps): ThreadLifecycle {
  const { messagesById, setActive, requestHistory, markRead, sendRead } = ops;
  const latest = useLatest(ops);

  useEffect(() => {
    setActive(id);
    const { landOnById, jumpTo } = latest.current;
    // The jump to the landing target loads the history around it.
    if (!landOnById?.has(id) || !jumpTo) requestHistory(id);
    markRead(id);
    return () => {
      setActive(null);
      // What arrived meanwhile was seen.
      markRead(id);
    };
  }, [id, setActive, requestHistory, markRead, latest]);

  const { load, retry } = useAskAgain(id, historyReplied(messagesById, id), requestHistory);

  const foreground = useIsForeground();
  useEffect(() => {
    const newest = messagesById.get(id)?.at(-1)?.ts ?? 0;
    if (foreground && newest > 0) sendRead(id, newest);
  }, [id, messagesById, foreground, sendRead]);

  return {
    messages: messagesById.get(id) ?? NO_MESSAGES,
    hasMore: ops.hasMoreById.get(id) ?? false,
    hasMoreNewer: ops.hasMoreNewerById?.get(id) ?? false,
    load,
    onRetry: retry,
    onSend: useBound(ops.send, id),
    onLoadOlder: useBound(ops.loadOlder, id),
    onTyping: useBound(ops.sendTyping, id),
    onJumpTo: useBound(ops.jumpTo, id),
    onReturnToPresent: useBound(ops.returnToPresent, id),
    landOnId: ops.landOnById?.get(id),
    onLanded: useBound(ops.clearLanding, id),
  };
}
