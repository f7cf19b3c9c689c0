// What the middle of a thread shows while history is on its way.
import type { HistoryLoad } from '../threadTypes';

export type ThreadBody = 'rows' | 'loading' | 'failed' | 'empty';

/** An empty conversation is answered with an empty list, so the length tells nothing. */
export const historyReplied = (messagesById: ReadonlyMap<string, unknown>, id: string): boolean =>
  messagesById.has(id);

/** The rows that the server gave; days, calls, private replies and unsent messages stand without it too. */
export const serverRowCount = (rows: readonly { readonly kind: string }[]): number =>
  rows.reduce((count, { kind }) => (kind === 'msg' || kind === 'file' ? count + 1 : count), 0);

export function threadBody(serverRows: number, load: HistoryLoad): ThreadBody {
  if (serverRows > 0) return 'rows';
  return load === 'ready' ? 'empty' : load;
}
