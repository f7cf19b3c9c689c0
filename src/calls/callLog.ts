// The records that calls leave in the history of a conversation, and the rules for ending a ring.

export type CallKind = 'voice' | 'video';
type CallDirection = 'incoming' | 'outgoing';

export interface CallLogRecord {
  readonly withUserId: string;
  readonly roomId: string;
  readonly direction: CallDirection;
  readonly kind: CallKind;
  readonly outcome: 'answered' | 'missed' | 'declined';
  /** 0 for every call that was not answered. */
  readonly durationSec: number;
}

/** The log of the running one-to-one call. */
export interface LiveCallLog {
  readonly withUserId: string;
  readonly roomId: string;
  readonly direction: CallDirection;
  readonly kind: CallKind;
  /** When somebody else came into the room. */
  readonly metAt: number | null;
  /** When the devices were connected, so that people could talk. That may fail although both are in the room. */
  readonly talkingSince: number | null;
  /** True once two other people were in the room at the same time; such a call leaves no record. */
  readonly group: boolean;
  /** This phone joined a running call. It invited nobody, so nobody can have missed it. */
  readonly joined?: boolean;
}

export interface Ring {
  readonly from: { readonly userId: string };
  readonly roomId: string;
  readonly kind: CallKind;
}

export type RingEnd = 'declined' | 'busy' | 'timeout' | 'cancelled';

/** The changes of the log when people join or leave; null when there are none. */
export function callLogRosterUpdate(
  log: Pick<LiveCallLog, 'metAt' | 'group'>,
  others: number,
  now: number,
): Pick<LiveCallLog, 'metAt' | 'group'> | null {
  const group = log.group || others > 1;
  const metAt = log.metAt ?? (others > 0 ? now : null);
  return group === log.group && metAt === log.metAt ? null : { metAt, group };
}

const unanswered = (
  log: Pick<LiveCallLog, 'withUserId' | 'roomId' | 'kind'>,
  direction: CallDirection,
  outcome: 'missed' | 'declined',
): CallLogRecord => ({
  withUserId: log.withUserId,
  roomId: log.roomId,
  direction,
  kind: log.kind,
  outcome,
  durationSec: 0,
});

/** The record of a call that ends here; null when there is nothing to record. */
export function concludedCallLog(log: LiveCallLog | null, now: number): CallLogRecord | null {
  if (!log || log.group) return null;
  const { withUserId, roomId, direction, kind, metAt, talkingSince } = log;
  if (metAt !== null) {
    const durationSec = Math.max(0, Math.round((now - (talkingSince ?? now)) / 1000));
    return { withUserId, roomId, direction, kind, outcome: 'answered', durationSec };
  }
  return direction === 'outgoing' && !log.joined ? unanswered(log, 'outgoing', 'missed') : null;
}

/** The record of a call that the other side declined before it connected. */
export const remoteDeclinedCallLog = (log: LiveCallLog | null, roomId: string): CallLogRecord | null =>
  log && log.roomId === roomId && log.metAt === null ? unanswered(log, 'outgoing', 'declined') : null;

export const ringCallLog = ({ from, roomId, kind }: Ring, end: RingEnd): CallLogRecord =>
  unanswered(
    { withUserId: from.userId, roomId, kind },
    'incoming',
    end === 'declined' ? 'declined' : 'missed',
  );

/** Returns the new ring if the phone already rings for another caller, as it is refused then; otherwise null. */
export const secondRingToRefuse = <R extends Ring>(current: Ring | null, next: R): R | null =>
  current && current.from.userId !== next.from.userId && current.roomId !== next.roomId ? next : null;

export const ringToAutoDecline = <R extends Ring>(ring: R | null, busy: boolean): R | null =>
  busy ? ring : null;

export const ringToTimeOut = <R extends Ring>(ring: R | null, inCall: boolean): R | null =>
  inCall ? null : ring;
