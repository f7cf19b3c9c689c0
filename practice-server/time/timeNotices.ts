import type { TimeNotice } from '../../src/time/records';
import type { CommunityRecord } from '../communities/communityRecords';
import type { Hub } from '../hub';

/** Tells people that something about somebody's time wants attention. */
export const notifyTime = (
  company: CommunityRecord,
  userIds: Iterable<string>,
  notice: Omit<TimeNotice, 'communityId'>,
  hub: Hub,
): void => hub.push(userIds, { type: 'time-notice', communityId: company.id, ...notice });
