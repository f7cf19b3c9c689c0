// Notices that tell the people of a company about requests and absences.
import { timeNoticeLines, timeNoticeTag } from '../../src/account/notifications/timeNoticeTexts';
import { hoursRequestSpan } from '../../src/time/approvals/timeInbox';
import { LEAVE_DECISION_DAYS, requestAgeDays } from '../../src/time/leave/leaveTexts';
import type { HoursRequest, LeaveRequest, TimeNotice } from '../../src/time/records';
import { PERM } from '../../src/vocabulary/community/permissions';
import { dayKey } from '../../src/vocabulary/dates/calendar';
import { type CommunityRecord, communitiesIn } from '../communities/communityRecords';
import type { Concern } from '../concern';
import type { Hub } from '../hub';
import { sendPush } from '../people/pushMessages';
import { awayToday } from './absences';
import { decidersOf, timeOf } from './companyTime';

type Item = TimeNotice['item'];

export const leaveItem = ({ id, userId, fromDay, toDay }: LeaveRequest): Item => {
  return { id, kind: 'leave', userId, fromDay, toDay };
};
export const hoursItem = ({ id, userId, changes }: HoursRequest): Item => {
  return { id, kind: 'hours', userId, ...hoursRequestSpan(changes) };
};

export function notifyTime(
  company: CommunityRecord,
  userIds: readonly string[],
  about: Omit<TimeNotice, 'communityId'>,
  hub: Hub,
): void {
  const notice: TimeNotice = { communityId: company.id, ...about };
  hub.push(userIds, { type: 'time-notice', ...notice });
  const { item, byUserId, kind } = notice;
  const { world } = hub;
  const nameOf = (id: string) => world.accounts.get(id)?.displayName ?? 'Someone';
  const names = { subjectName: nameOf(item.userId), ...(byUserId && { byName: nameOf(byUserId) }) };
  const lines = timeNoticeLines(notice, names, dayKey(world.now()));
  if (!lines) return;
  for (const id of userIds) sendPush(id, { t: 'time' }, hub, { tag: timeNoticeTag(notice), ...lines, kind });
}

const deciderIds = (company: CommunityRecord, { kind, userId }: Item): string[] =>
  decidersOf(company, userId, kind === 'leave' ? PERM.APPROVE_LEAVE : PERM.APPROVE_SCHEDULE);

/** Tells everybody who can decide. The owner's notice is an escalation when all the others are away. */
export function notifyDeciders(company: CommunityRecord, item: Item, hub: Hub): void {
  const deciders = deciderIds(company, item);
  const usual = deciders.filter((id) => id !== company.ownerId);
  const allAway = usual.length > 0 && awayToday(company, usual, hub.world.now()).length === usual.length;
  notifyTime(company, usual, { kind: 'request', item }, hub);
  const kind = allAway ? 'escalated' : 'request';
  notifyTime(
    company,
    deciders.filter((id) => id === company.ownerId),
    { kind, item },
    hub,
  );
}

/** Days after which the people who can decide are reminded of a waiting request. */
const NUDGE_AFTER_DAYS: readonly number[] = [7, LEAVE_DECISION_DAYS - 2];

export const reminders: Concern = {
  tick(hub, since, now) {
    for (const company of communitiesIn(hub.world).values()) {
      const { leaveRequests, hoursRequests } = timeOf(company);
      const waiting = [
        ...leaveRequests.map((request) => ({ request, item: leaveItem(request) })),
        ...hoursRequests.map((request) => ({ request, item: hoursItem(request) })),
      ];
      for (const { request, item } of waiting) {
        const ageDays = requestAgeDays(request.createdAt, now);
        const isDue = NUDGE_AFTER_DAYS.some(
          (days) => ageDays >= days && requestAgeDays(request.createdAt, since) < days,
        );
        if (request.state === 'pending' && isDue)
          notifyTime(company, deciderIds(company, item), { kind: 'nudge', item, ageDays }, hub);
      }
    }
  },
};
