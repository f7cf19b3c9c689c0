import {
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { type Cancel, systemClock } from '../../../platform/clock';
import { patch } from '../../../state/store';
import { NewsAskedContext } from '../../newsAsked';
import { useConversation, useThread } from '../threadContext';
import type { BottomListHandle } from './BottomList';
import type { ThreadRow } from './threadRow';

const JUMP_FLASH_MS = 1600;
/** How long the server may take to load the messages around a target. */
const JUMP_WAIT_MS = 8000;
const FAILURE_NOTE_MS = 4000;

/** A timer that runs once at a time: each start cancels the one before. */
function createTimer() {
  let cancel: Cancel = () => {};
  return {
    start(ms: number, run: () => void) {
      cancel();
      cancel = systemClock.setTimer(ms, run);
    },
    stop: () => cancel(),
  };
}

interface ThreadJump {
  /** The rows in view are about to be replaced by those around the target, so they don't count as seen. */
  readonly isJumping: boolean;
  /** Why the requested message is not shown. */
  readonly failure: string | null;
  /** Goes to the newest messages. */
  readonly returnToPresent: () => void;
}

/** Scrolls to messages from quotes, pins and search hits, and loads them first if needed. */
export function useThreadJump(
  rows: readonly ThreadRow[],
  list: RefObject<BottomListHandle | null>,
): ThreadJump {
  const thread = useThread();
  const { state } = thread;
  const { history } = thread.conversation;
  const landOnId = useConversation((open) => open.history.landOnId);
  const hasMoreNewer = useConversation((open) => open.history.hasMoreNewer);
  const notFoundId = useConversation((open) => open.history.notFoundId);
  const [failure, setFailure] = useState<string | null>(null);
  const [isJumping, setJumping] = useState(false);
  const [jump] = useState(() => ({
    /** Id of the message that the server was asked to load. */
    awaited: null as string | null,
    returning: false,
    flash: createTimer(),
    wait: createTimer(),
  }));

  const scrollToMessage = useCallback(
    (messageId: string): boolean => {
      if (!list.current?.scrollToKey(messageId)) return false;
      jump.awaited = null;
      jump.wait.stop();
      setJumping(false);
      setFailure(null);
      patch(state, { flashId: messageId });
      jump.flash.start(JUMP_FLASH_MS, () => patch(state, { flashId: null }));
      return true;
    },
    [jump, list, state],
  );

  const giveUp = useCallback(
    (reason: string) => {
      jump.awaited = null;
      setJumping(false);
      setFailure(reason);
      jump.wait.start(FAILURE_NOTE_MS, () => setFailure(null));
    },
    [jump],
  );

  const awaitMessage = useCallback(
    (messageId: string) => {
      jump.awaited = messageId;
      setJumping(true);
      setFailure(null);
      jump.wait.start(JUMP_WAIT_MS, () => {
        history.cancelJump?.();
        giveUp("Couldn't reach that message");
      });
      history.jumpTo?.(messageId);
    },
    [jump, history, giveUp],
  );

  /** Called when the person goes somewhere else: a jump that is still loading would lead away from there. */
  const cancelJump = useCallback(() => {
    jump.awaited = null;
    jump.wait.stop();
    setJumping(false);
    setFailure(null);
    history.cancelJump?.();
  }, [jump, history]);

  useLayoutEffect(() => {
    if (notFoundId !== undefined && notFoundId === jump.awaited) giveUp('That message was deleted');
  }, [notFoundId, jump, giveUp]);

  useImperativeHandle(
    thread.list,
    () => ({
      jumpTo(messageId) {
        if (!scrollToMessage(messageId) && history.jumpTo) awaitMessage(messageId);
      },
      scrollToNewest() {
        cancelJump();
        list.current?.scrollToEnd();
      },
    }),
    [scrollToMessage, awaitMessage, cancelJump, list, history],
  );

  // A layout effect, so that the list scrolls before the new rows are seen.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the awaited message comes with them
  useLayoutEffect(() => {
    if (jump.awaited !== null) scrollToMessage(jump.awaited);
  }, [jump, scrollToMessage, rows]);

  useLayoutEffect(() => {
    if (landOnId === undefined) return;
    // If the server can't jump, the newest page may still have the message.
    if (!scrollToMessage(landOnId)) awaitMessage(landOnId);
    history.clearLanding();
  }, [landOnId, scrollToMessage, awaitMessage, history]);

  useEffect(() => {
    if (hasMoreNewer || !jump.returning) return;
    jump.returning = false;
    list.current?.scrollToEnd();
  }, [hasMoreNewer, jump, list]);

  const returnToPresent = useCallback(() => {
    cancelJump();
    jump.returning = history.hasMoreNewer;
    if (jump.returning) history.returnToPresent?.();
    else list.current?.scrollToEnd();
  }, [jump, cancelJump, history, list]);

  const newsAsked = useContext(NewsAskedContext);
  const newsShown = useRef(newsAsked);
  useEffect(() => {
    if (newsAsked === newsShown.current) return;
    newsShown.current = newsAsked;
    returnToPresent();
  }, [newsAsked, returnToPresent]);

  useEffect(
    () => () => {
      jump.flash.stop();
      jump.wait.stop();
    },
    [jump],
  );

  return { isJumping, failure, returnToPresent };
}
