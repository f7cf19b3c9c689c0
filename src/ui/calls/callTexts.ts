import type { CallTile } from '../../calls/callTiles';
import type { CallState } from '../../calls/controller/types';
import type { ConnectionState } from '../../calls/mesh/types';

type CallLine = Pick<CallState, 'phase' | 'connStatus' | 'talkingSince'>;

/** The state of the call, for the call bar. `people` includes the person themselves. */
export function callBarLabel({ phase, connStatus, talkingSince }: CallLine, people: number): string {
  if (phase === 'ringing-out') return 'Ringing…';
  if (connStatus === 'disconnected') return 'Reconnecting…';
  if (connStatus === 'connecting' || talkingSince === null) return 'Connecting…';
  return people > 1 ? `In call · ${people} people` : 'In call';
}

const twoDigits = (n: number) => String(n).padStart(2, '0');

function elapsed(since: number, now: number): string {
  const seconds = Math.max(0, Math.floor((now - since) / 1000));
  return `${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}`;
}

/** The line under the title of the call. */
export function statusLine(
  { phase, ringReach, connStatus, talkingSince }: CallLine & Pick<CallState, 'ringReach'>,
  title: string | null,
  now: number,
): string {
  if (phase === 'ringing-out') {
    if (ringReach !== 'push') return 'Ringing…';
    return title ? `Ringing ${title}'s phone…` : 'Ringing their phone…';
  }
  if (connStatus === 'connected' && talkingSince !== null) return elapsed(talkingSince, now);
  return connStatus === 'disconnected' ? 'Reconnecting…' : 'Connecting…';
}

/** Why the friend isn't there; null while their phone rings. */
export function absenceLine(
  { phase, isFriendAwaited, metAt }: Pick<CallState, 'phase' | 'isFriendAwaited' | 'metAt'>,
  name: string,
): string | null {
  if (phase === 'ringing-out') return null;
  if (isFriendAwaited) return connStateLabel('disconnected');
  return metAt === null ? connStateLabel('connecting') : `No longer in the call: ${name}`;
}

/**
 * Why a friend who had joined can't be heard any more. Null while they can, and while this phone itself is not
 * connected.
 */
export const silenceLine = ({ withFriend, participants, connStatus, ...call }: CallState): string | null =>
  withFriend && participants.size === 0 && connStatus === 'connected' && call.metAt !== null
    ? absenceLine(call, withFriend.displayName)
    : null;

/** Text for a connection that is being made or restored; null while it holds. */
export function connStateLabel(state: ConnectionState): string | null {
  if (state === 'new' || state === 'connecting') return 'Connecting…';
  return state === 'disconnected' || state === 'failed' ? 'Reconnecting…' : null;
}

export const tileSpokenName = ({
  name,
  videoHidden,
  micOff,
  connState,
}: Pick<CallTile, 'name' | 'videoHidden' | 'micOff' | 'connState'>): string =>
  [name, videoHidden && 'video hidden', micOff && 'muted', connStateLabel(connState)]
    .filter(Boolean)
    .join(', ');
