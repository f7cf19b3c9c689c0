import type { Roster } from '../gateway/community/rosters';
import type { Cancel, Clock } from '../platform/clock';
import { given } from '../vocabulary/given';
import type { TimeNotice, TimeNoticeContext } from './records';

/** How long a notice waits for the names in it; then it is shown without them. */
const PATIENCE_MS = 3000;

const NOBODY_KNOWN = 'Someone';

type LookedUp = 'people' | 'leaveTypes' | 'leaveRequests';

interface Hosts {
  readonly clock: Pick<Clock, 'setTimer'>;
  readonly rosterOf: (communityId: string) => Roster | undefined;
  /** Whether the requested leave comes from the balance; undefined while that isn't loaded. */
  readonly deductsOf: (communityId: string, requestId: string) => boolean | undefined;
  readonly lookUp: Readonly<Record<LookedUp, (communityId: string) => void>>;
  readonly tell: (notice: TimeNotice, context: TimeNoticeContext) => void;
}

/** Shows notices with the names of the people in them, and first requests those that aren't loaded. */
export function createNamedNotices({ clock, rosterOf, deductsOf, lookUp, tell }: Hosts) {
  const waiting = new Map<TimeNotice, { readonly missing: Set<LookedUp>; readonly cancel: Cancel }>();

  function contextOf({ communityId, item, byUserId }: TimeNotice): TimeNoticeContext {
    const roster = rosterOf(communityId);
    const nameOf = (userId: string) => roster?.get(userId)?.displayName ?? NOBODY_KNOWN;
    return given({
      subjectName: nameOf(item.userId),
      byName: byUserId ? nameOf(byUserId) : undefined,
      deducts: deductsOf(communityId, item.id),
    }) as TimeNoticeContext;
  }

  function missingFor({ communityId, kind, item, byUserId = item.userId }: TimeNotice): LookedUp[] {
    const roster = rosterOf(communityId);
    const knowsPeople = roster?.has(item.userId) && roster.has(byUserId);
    // A reminder says what happens if nobody decides, which depends on the type of leave.
    const needsLeave = kind === 'nudge' && item.kind === 'leave';
    const knowsLeave = !needsLeave || deductsOf(communityId, item.id) !== undefined;
    return [
      ...(knowsPeople ? [] : ['people' as const]),
      ...(knowsLeave ? [] : ['leaveTypes' as const, 'leaveRequests' as const]),
    ];
  }

  function release(notice: TimeNotice): void {
    waiting.get(notice)?.cancel();
    waiting.delete(notice);
    tell(notice, contextOf(notice));
  }

  return {
    take(notice: TimeNotice) {
      const missing = missingFor(notice);
      if (missing.length === 0) return release(notice);
      const cancel = clock.setTimer(PATIENCE_MS, () => release(notice));
      waiting.set(notice, { missing: new Set(missing), cancel });
      for (const what of missing) lookUp[what](notice.communityId);
    },
    came(communityId: string, what: LookedUp) {
      for (const [notice, { missing }] of [...waiting]) {
        if (notice.communityId !== communityId) continue;
        missing.delete(what);
        if (missing.size === 0) release(notice);
      }
    },
    /** Drops the waiting notices: the next person on this phone must not see them. */
    reset() {
      for (const { cancel } of waiting.values()) cancel();
      waiting.clear();
    },
  };
}
