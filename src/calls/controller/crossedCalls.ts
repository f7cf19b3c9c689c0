// Two people who call one another at the same moment meet in one of the two rooms.
import type { Clock } from '../../platform/clock';
import type { CallInvites, IncomingCall } from '../callInvites';
import type { RunningCall } from './runningCall';

/** How long after two people have met a ring may arrive that one of them had sent before. */
const LATE_RING_MS = 10_000;

/** The room in which the two meet, and the other room, whose invitation still rings on somebody's devices. */
interface Crossing {
  readonly roomId: string;
  readonly withUserId: string;
  readonly otherRoom: string;
  /** The ring of the other person; null when this phone has moved to their room. */
  readonly theirs: IncomingCall | null;
}

export class CrossedCalls {
  private crossing: Crossing | null = null;

  constructor(
    private readonly call: RunningCall,
    private readonly invites: Pick<CallInvites, 'api'>,
    private readonly clock: Pick<Clock, 'now'>,
  ) {}

  /** Handles a ring of the very person whom this phone is calling; returns false for any other ring. */
  take(ring: IncomingCall): boolean {
    const { log, state } = this.call;
    const withUserId = ring.from.userId;
    if (log?.withUserId !== withUserId) return false;
    const hasJustMet = log.metAt !== null && this.clock.now() - log.metAt < LATE_RING_MS;
    const isHere = hasJustMet && [...state.participants.values()].some(({ userId }) => userId === withUserId);
    if (!isHere && state.phase !== 'ringing-out') return false;
    const { clearIncomingCall, declineCall } = this.invites.api;
    clearIncomingCall();
    // The other person joined this room before their own ring arrived.
    if (isHere) declineCall(withUserId, ring.roomId);
    // Both phones know both room ids, and so choose the same room.
    else if (ring.roomId < log.roomId) this.goTo(ring, log.roomId);
    else this.crossing = { roomId: log.roomId, withUserId, otherRoom: ring.roomId, theirs: ring };
    return true;
  }

  /** To be called when this phone's call is declined. Returns true when it has moved to their room instead. */
  goToTheirs(): boolean {
    const { crossing } = this;
    if (!crossing?.theirs || crossing.roomId !== this.call.log?.roomId) return false;
    this.goTo(crossing.theirs, crossing.roomId);
    return true;
  }

  /** To be called after each change of the call. */
  settle(): void {
    const { crossing, invites } = this;
    if (!crossing) return;
    const { log } = this.call;
    const isOver = log?.roomId !== crossing.roomId;
    if (!isOver && log.metAt === null) return;
    this.crossing = null;
    const { withUserId, otherRoom, theirs } = crossing;
    // The person who was called ends the ringing: cancelled by the caller, it would count as a missed call.
    if (theirs) invites.api.declineCall(withUserId, otherRoom);
    else if (isOver) invites.api.cancelCall(withUserId, otherRoom);
  }

  private goTo(theirs: IncomingCall, otherRoom: string): void {
    const { roomId, from } = theirs;
    this.crossing = { roomId, withUserId: from.userId, otherRoom, theirs: null };
    this.call.meetAt(theirs);
    this.invites.api.sendDmCallJoin(from.userId, roomId);
  }
}
