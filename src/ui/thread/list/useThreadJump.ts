import {
  type RefObject,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useState,
} from 'react';
import { type Cancel, systemClock } from '../../../platform/clock';
import { patch } from '../../../state/store';
import { useThread } from '../threadContext';
import type { ThreadScreenProps } from '../threadTypes';
import type { BottomListHandle } from './BottomList';
import type { ThreadRow } from './timeline';

export const JUMP_FLASH_MS = 1600;
/** How long the server may take to load a message that was asked for. */
export const JUMP_WAIT_MS = 8000;
export const UNREACHABLE_NOTE_MS = 4000;

/** One timer, which each start puts in place of the one before. */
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
  /** A message was asked for and never came. */
  readonly unreachable: boolean;
  /** Leaves the older messages for the newest ones. */
  readonly returnToPresent: () => void;
}

/** Brings messages into view: those of quotes, pins and search hits, loaded or not. */
export function useThreadJump(
  screen: ThreadScreenProps,
  rows: readonly ThreadRow[],
  list: RefObject<BottomListHandle | null>,
): ThreadJump {
  const thread = useThread();
  const { state, props } = thread;
  const { landOnId, hasMoreNewer = false } = screen;
  const [unreachable, setUnreachable] = useState(false);
  const [jump] = useState(() => ({
    /** The message that the server was asked for. */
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
      setUnreachable(false);
      patch(state, { flashId: messageId });
      jump.flash.start(JUMP_FLASH_MS, () => patch(state, { flashId: null }));
      return true;
    },
    [jump, list, state],
  );

  const awaitMessage = useCallback(
    (messageId: string) => {
      jump.awaited = messageId;
      setUnreachable(false);
      jump.wait.start(JUMP_WAIT_MS, () => {
        jump.awaited = null;
        setUnreachable(true);
        jump.wait.start(UNREACHABLE_NOTE_MS, () => setUnreachable(false));
      });
      props.current.onJumpTo?.(messageId);
    },
    [jump, props],
  );

  useImperativeHandle(
    thread.list,
    () => ({
      jumpTo(messageId) {
        if (!scrollToMessage(messageId) && props.current.onJumpTo) awaitMessage(messageId);
      },
      scrollToNewest: () => list.current?.scrollToEnd(),
    }),
    [scrollToMessage, awaitMessage, list, props],
  );

  // Before anything of the new rows shows.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the awaited message comes with them
  useLayoutEffect(() => {
    if (jump.awaited !== null) scrollToMessage(jump.awaited);
  }, [jump, scrollToMessage, rows]);

  useLayoutEffect(() => {
    if (landOnId === undefined) return;
    // Where the server can't jump, the newest page may still hold it.
    if (!scrollToMessage(landOnId)) awaitMessage(landOnId);
    props.current.onLanded?.();
  }, [landOnId, scrollToMessage, awaitMessage, props]);

  useEffect(() => {
    if (hasMoreNewer || !jump.returning) return;
    jump.returning = false;
    list.current?.scrollToEnd();
  }, [hasMoreNewer, jump, list]);

  useEffect(
    () => () => {
      jump.flash.stop();
      jump.wait.stop();
    },
    [jump],
  );

  return {
    unreachable,
    returnToPresent: useCallback(() => {
      jump.returning = true;
      props.current.onReturnToPresent?.();
    }, [jump, props]),
  };
}
