import { openActions, useThread } from '../threadContext';
import type { OpenMessageProps } from './messageRowRules';

/** Shows what can be done with the message; absent where a long press has nothing to offer. */
export function useActions({ row, around, selecting }: OpenMessageProps): (() => void) | undefined {
  const thread = useThread();
  const message = row.kind === 'msg' && !selecting && around.offersActions ? row.item : null;
  return message ? () => openActions(thread, { message }) : undefined;
}
