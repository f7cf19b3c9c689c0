import { openActions, useThread } from '../threadContext';
import type { OpenMessageProps } from './messageRowRules';

/** Opens the menu of a message. Undefined if the message has none. */
export function useActions({ row, around, selecting }: OpenMessageProps): (() => void) | undefined {
  const thread = useThread();
  const message = row.kind === 'msg' && !selecting && around.offersActions ? row.item : null;
  return message ? () => openActions(thread, { message }) : undefined;
}
