import { communityFrames } from '../gateway/community/frames';
import type { Roster } from '../gateway/community/records';
import { connectionFrames } from '../gateway/line/frames';
import type { Send } from '../gateway/line/sentFrames';
import { createSynchroniser, type Handlers } from '../gateway/synchroniser';
import { type Clock, systemClock } from '../platform/clock';
import { apiOf } from '../state/store';
import { createTimeActions } from './actions';
import { timeFrames } from './frames';
import { createNamedNotices } from './namedNotices';
import type { TimeNotice, TimeNoticeNames } from './records';
import type { timeSends } from './sends';
import { createTimeState } from './timeState';

export interface TimeSyncOptions {
  readonly send: Send<typeof timeSends>;
  readonly rosterOf: (communityId: string) => Roster | undefined;
  readonly requestRoster: (communityId: string) => void;
  readonly onTimeNotice?: ((notice: TimeNotice, names: TimeNoticeNames) => void) | undefined;
  readonly clock?: Pick<Clock, 'now' | 'setTimer'>;
}

/** The working time of the account's companies: hours, leave, sickness and holidays. */
export function createTimeSync(options: TimeSyncOptions) {
  const { send, clock = systemClock, rosterOf, requestRoster } = options;
  const time = createTimeState(clock);
  const notices = createNamedNotices({
    clock,
    rosterOf,
    requestRoster,
    tell: (...named) => options.onTimeNotice?.(...named),
  });
  const frames = { ...connectionFrames, ...communityFrames, ...timeFrames };

  const handlers: Handlers<typeof frames> = {
    ...time.handlers,
    'auth-ok': () => time.markStale(),
    'community-list'({ communities }) {
      const ids = new Set(communities.map(({ id }) => id));
      time.keep((id) => ids.has(id));
    },
    'community-upsert': ({ community }) => time.doubtPending(community.id),
    'community-removed': ({ communityId }) => time.keep((id) => id !== communityId),
    'community-member-delta'({ communityId, added, removedIds }) {
      time.removeMembers(communityId, removedIds);
      time.doubtPending(communityId, [...removedIds, ...added.map(({ userId }) => userId)]);
    },
    'community-roster': ({ communityId }) => notices.rosterCame(communityId),
    'time-notice': notices.take,
  };

  return createSynchroniser({
    api: apiOf(time.store, createTimeActions(send), time.store.get),
    frames,
    handlers,
    hello: () => ({
      timeNotices: true,
      sickSteps: true,
      leaveCancels: true,
      sickReportNotices: true,
      leaveExpiryNotices: true,
    }),
    reset() {
      time.reset();
      notices.reset();
    },
    dispose: notices.reset,
  });
}

export type TimeApi = ReturnType<typeof createTimeSync>['api'];
