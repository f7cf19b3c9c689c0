import type { Roster } from '../gateway/community/records';
import type { Clock } from '../platform/clock';
import type { TimeNotice, TimeNoticeNames } from './records';

/** For the members to arrive. The notice matters more than the names in it. */
const PATIENCE_MS = 3000;

const NOBODY_KNOWN = 'Someone';

function namesIn(roster: Roster | undefined, { item, byUserId }: TimeNotice): TimeNoticeNames {
  const nameOf = (userId: string) => roster?.get(userId)?.displayName ?? NOBODY_KNOWN;
  return { subjectName: nameOf(item.userId), ...(byUserId ? { byName: nameOf(byUserId) } : {}) };
}

interface Hosts {
  readonly clock: Pick<Clock, 'setTimer'>;
  readonly rosterOf: (communityId: string) => Roster | undefined;
  readonly requestRoster: (communityId: string) => void;
  readonly tell: (notice: TimeNotice, names: TimeNoticeNames) => void;
}

/** Tells of notices by the names of the people in them, which are looked up where nobody needed them yet. */
export function createNamedNotices({ clock, rosterOf, requestRoster, tell }: Hosts) {
  const waiting = new Map<TimeNotice, () => void>();

  function release(notice: TimeNotice): void {
    waiting.get(notice)?.();
    waiting.delete(notice);
    tell(notice, namesIn(rosterOf(notice.communityId), notice));
  }

  return {
    take(notice: TimeNotice) {
      const { communityId, item, byUserId = item.userId } = notice;
      const roster = rosterOf(communityId);
      if (roster?.has(item.userId) && roster.has(byUserId)) return release(notice);
      waiting.set(
        notice,
        clock.setTimer(PATIENCE_MS, () => release(notice)),
      );
      requestRoster(communityId);
    },
    rosterCame(communityId: string) {
      for (const notice of [...waiting.keys()]) if (notice.communityId === communityId) release(notice);
    },
    /** Whoever uses the phone next must not hear of them. */
    reset() {
      for (const cancel of waiting.values()) cancel();
      waiting.clear();
    },
  };
}
