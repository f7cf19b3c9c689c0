// The members of each community. The server sends them when they are asked for, and from then on what changes.
import type { Clock } from '../../platform/clock';
import { LiveMaps } from '../../state/live';
import type { Signal } from '../../state/signal';
import { beginRequest } from '../../vocabulary/chat/timing';
import type { CommunityMember } from '../../vocabulary/community/communities';
import { pruneWhere } from '../../vocabulary/maps';
import type { Send } from '../line/sentFrames';
import { type PresenceFrame, withPresence } from '../people/presence';
import type { communitySends } from './sends';

export type Roster = ReadonlyMap<string, CommunityMember>;

export class Rosters {
  readonly known: LiveMaps<string, string, CommunityMember>;
  /** Rosters from before a break of the connection; they are asked for again when next needed. */
  private readonly stale = new Set<string>();
  /** When `request` asked for the rosters that have yet to come. */
  private readonly asked = new Map<string, number>();

  constructor(
    signal: Signal,
    private readonly clock: Clock,
    private readonly send: Send<typeof communitySends>,
  ) {
    this.known = new LiveMaps(signal);
  }

  request(communityId: string): void {
    if (beginRequest(this.asked, communityId, this.clock.now())) this.ask(communityId);
  }

  /** Called when the person opens a channel of the community. */
  onEnter(communityId: string): void {
    if (this.stale.has(communityId)) this.ask(communityId);
  }

  /** `isNeeded`: whether a roster has to be current at once. */
  onConnected(isNeeded: (communityId: string) => boolean): void {
    const due = new Set(this.asked.keys());
    for (const id of this.known.keys()) {
      this.stale.add(id);
      if (isNeeded(id)) due.add(id);
    }
    for (const id of due) this.ask(id);
  }

  onRoster(communityId: string, members: readonly CommunityMember[]): void {
    this.known.set(communityId, new Map(members.map((m) => [m.userId, m])));
    this.stale.delete(communityId);
    this.asked.delete(communityId);
  }

  /** A roster that isn't loaded stays so. */
  onDelta(communityId: string, added: readonly CommunityMember[], removedIds: readonly string[]): void {
    if (!this.known.has(communityId)) return;
    for (const member of added) this.known.setIn(communityId, member.userId, member);
    const gone = new Set(removedIds);
    const left = pruneWhere(this.known.get(communityId)!, (_, id) => gone.has(id));
    this.known.set(communityId, left);
  }

  onPresence(frame: PresenceFrame): void {
    for (const [id, roster] of this.known.entries()) {
      const member = roster.get(frame.userId);
      if (member) this.known.setIn(id, frame.userId, withPresence(member, frame));
    }
  }

  onRoleRemoved(communityId: string, roleId: string): void {
    for (const [userId, member] of this.known.get(communityId) ?? []) {
      if (!member.roleIds.includes(roleId)) continue;
      const roleIds = member.roleIds.filter((id) => id !== roleId);
      this.known.setIn(communityId, userId, { ...member, roleIds });
    }
  }

  keep(isKept: (communityId: string) => boolean): void {
    this.known.keep(isKept);
    for (const ids of [this.stale, this.asked]) {
      for (const id of ids.keys()) if (!isKept(id)) ids.delete(id);
    }
  }

  private ask(communityId: string): void {
    this.send({ type: 'community-roster-req', communityId });
  }
}
