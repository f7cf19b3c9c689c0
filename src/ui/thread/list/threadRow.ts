import type { PrivateReply } from '../../../gateway/chats/privateReplies';
import type { CallEvent } from '../../../vocabulary/callRows';
import type { CalendarDay } from '../../../vocabulary/dates/calendar';
import type { TransferView } from '../../../vocabulary/files/transfers';
import type { ThreadMessage } from '../conversation';
import type { PendingThreadRow } from './unsentRows';

interface ItemOfKind {
  readonly msg: ThreadMessage;
  readonly file: TransferView;
  readonly call: CallEvent;
  readonly private: PrivateReply;
  readonly pending: PendingThreadRow;
}

/** An item of a thread, before its place among the others is known. */
export type ThreadItem = {
  readonly [K in keyof ItemOfKind]: { readonly kind: K; readonly item: ItemOfKind[K] };
}[keyof ItemOfKind];

export type ThreadItemRow = ThreadItem & {
  /** The first of a run of one sender, which shows their name and avatar. */
  readonly startsRun: boolean;
  /** Starts a run, but not a day, so there is a gap above it. */
  readonly gapAbove: boolean;
};

export interface ThreadDayRow {
  readonly kind: 'day';
  readonly key: CalendarDay;
  readonly label: string;
}

export type ThreadRow = ThreadItemRow | ThreadDayRow;

/** The row of a message has the message's own id as its key, so that the list can jump to it. */
export function threadRowKey(row: ThreadRow): string {
  switch (row.kind) {
    case 'day':
      return `d:${row.key}`;
    case 'file':
      return `f:${row.item.transferId}`;
    case 'call':
      return `c:${row.item.id}`;
    case 'private':
      return `p:${row.item.id}`;
    default:
      return row.item.id;
  }
}
