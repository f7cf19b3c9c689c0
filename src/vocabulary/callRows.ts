/** The server's record of one call in a direct conversation. */
export interface CallEvent {
  readonly id: string;
  readonly ts: number;
  readonly callerId: string;
  readonly calleeId: string;
  readonly outcome: 'answered' | 'missed' | 'declined';
  readonly kind: 'voice' | 'video';
  /** 0 when the call never connected. */
  readonly durationSec: number;
}

export interface CallRowView {
  readonly outgoing: boolean;
  readonly icon: 'outgoing' | 'incoming' | 'missed' | 'declined';
  readonly label: string;
  readonly detail: string | null;
  readonly danger: boolean;
  /** The viewer may ask the other person to call back. */
  readonly askable: boolean;
}

export const MISSED_CALL = 'Missed call';
export const CALL_BACK_LABEL = 'Call back';
export const ASK_CALL_BACK_LABEL = 'Ask to call back';
export const ASKED_CALL_BACK_LABEL = 'Asked them to call you back';

export function fmtCallDuration(seconds: number): string {
  const minutes = Math.floor(seconds / 60);
  const rest = seconds % 60;
  if (minutes === 0) return `${rest}s`;
  if (minutes < 60) return rest === 0 ? `${minutes}m` : `${minutes}m ${rest}s`;
  return `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

export function callRowView(
  event: Pick<CallEvent, 'callerId' | 'outcome' | 'kind' | 'durationSec'>,
  viewerId: string | undefined,
): CallRowView {
  const outgoing = event.callerId === viewerId;
  if (event.outcome === 'answered') {
    const call = event.kind === 'video' ? 'video call' : 'call';
    return {
      outgoing,
      icon: outgoing ? 'outgoing' : 'incoming',
      label: `${outgoing ? 'Outgoing' : 'Incoming'} ${call}`,
      detail: event.durationSec > 0 ? fmtCallDuration(event.durationSec) : null,
      danger: false,
      askable: false,
    };
  }
  if (event.outcome === 'missed') {
    return {
      outgoing,
      icon: outgoing ? 'outgoing' : 'missed',
      label: outgoing ? 'No answer' : MISSED_CALL,
      detail: null,
      danger: !outgoing,
      askable: outgoing,
    };
  }
  return {
    outgoing,
    icon: 'declined',
    label: outgoing ? 'Call declined' : 'You declined',
    detail: null,
    danger: false,
    askable: outgoing,
  };
}

/** Only the newest call of a conversation offers to ask for a call back. */
export function newestCallEventId(events: readonly Pick<CallEvent, 'id' | 'ts'>[]): string | null {
  let newest: Pick<CallEvent, 'id' | 'ts'> | undefined;
  for (const event of events) if (!newest || event.ts > newest.ts) newest = event;
  return newest?.id ?? null;
}
