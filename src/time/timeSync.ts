import { communityFrames } from '../gateway/community/frames';
import type { Roster } from '../gateway/community/rosters';
import { connectionFrames } from '../gateway/line/frames';
import type { Send } from '../gateway/line/sentFrames';
import { createSynchroniser, type Handlers } from '../gateway/synchroniser';
import { type Clock, systemClock } from '../platform/clock';
import { apiOf } from '../state/store';
import { createTimeActions } from './actions';
import { timeFrames } from './frames';
import { createTimeManagement } from './management';
import { createNamedNotices } from './namedNotices';
import type { TimeNotice, TimeNoticeContext } from './records';
import type { timeSends } from './sends';
import { createTimeState } from './timeState';

export interface TimeSyncOptions {
  readonly send: Send<typeof timeSends>;
  readonly rosterOf: (communityId: string) => Roster | undefined;
  readonly requestRoster: (communityId: string) => void;
  readonly onTimeNotice?: ((notice: TimeNotice, context: TimeNoticeContext) => void) | undefined;
  readonly clock?: Pick<Clock, 'now' | 'setTimer'>;
}

/** The working time of the account's companies: hours, leave, sickness and holidays. */
export function createTimeSync(options: TimeSyncOptions) {
  const { send, clock = systemClock, rosterOf, requestRoster } = options;
  const time = createTimeState(clock);
  const actions = {
    ...createTimeActions(send),
    ...createTimeManagement(send),
    doubtAbsences: time.doubtAbsences,
  };
  const notices = createNamedNotices({
    clock,
    rosterOf,
    deductsOf(communityId, requestId) {
      const { leaveRequests, leaveTypes } = time.store.get();
      const request = leaveRequests.get(communityId)?.pending?.find(({ id }) => id === requestId);
      return leaveTypes.get(communityId)?.find(({ id }) => id === request?.typeId)?.deductsFromBalance;
    },
    lookUp: {
      people: requestRoster,
      leaveTypes: actions.requestLeaveTypes,
      leaveRequests: (communityId) => actions.requestLeaveRequests(communityId, 'pending'),
    },
    tell: (...told) => options.onTimeNotice?.(...told),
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
      // Who comes back to the company may be on leave already.
      if (added.length > 0) time.doubtAbsences(communityId);
      time.doubtPending(communityId, [...removedIds, ...added.map(({ userId }) => userId)]);
    },
    'community-roster': ({ communityId }) => notices.came(communityId, 'people'),
    'leave-types'(frame) {
      time.handlers['leave-types']?.(frame);
      notices.came(frame.communityId, 'leaveTypes');
    },
    'leave-requests'(frame) {
      time.handlers['leave-requests']?.(frame);
      if (frame.scope === 'pending') notices.came(frame.communityId, 'leaveRequests');
    },
    'time-notice': notices.take,
  };

  return createSynchroniser({
    api: apiOf(time.store, actions, time.store.get),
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
