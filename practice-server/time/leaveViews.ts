// What the member and those who decide see of leave.
import type { LeaveRequest } from '../../src/time/records';
import { PERM } from '../../src/vocabulary/community/permissions';
import { given } from '../../src/vocabulary/given';
import type { CommunityRecord } from '../communities/communityRecords';
import type { Hub } from '../hub';
import { awayToday } from './absences';
import { decidersOf, memberTime, type StoredLeave, timeOf } from './companyTime';
import { balanceOf, balancesAfter, sickRefundedOf } from './leaveLedger';

function leaveView(company: CommunityRecord, stored: StoredLeave, now: number): LeaveRequest {
  const { pot: _, ...request } = stored;
  const isPending = request.state === 'pending';
  const deciderIds = isPending ? decidersOf(company, request.userId, PERM.APPROVE_LEAVE) : undefined;
  const { today } = memberTime(company, request.userId, now);
  return given({
    ...request,
    deciderIds,
    awayDeciderIds: deciderIds && awayToday(company, deciderIds, now),
    balanceAfter: isPending ? balancesAfter(company, stored, now) : undefined,
    sickRefunded: sickRefundedOf(timeOf(company), stored, today),
  }) as LeaveRequest;
}

export function leaveList(company: CommunityRecord, reader: string, scope: string, now: number) {
  const wanted = (request: StoredLeave) =>
    scope === 'pending'
      ? request.state === 'pending' &&
        decidersOf(company, request.userId, PERM.APPROVE_LEAVE).includes(reader)
      : request.userId === reader;
  const requests = timeOf(company)
    .leaveRequests.filter((r) => company.members.has(r.userId) && wanted(r))
    .reverse();
  return {
    communityId: company.id,
    scope: scope === 'pending' ? scope : 'mine',
    requests: requests.map((request) => leaveView(company, request, now)),
  };
}

export const balanceFrame = (company: CommunityRecord, userId: string, leaveYear: string, now: number) => ({
  type: 'leave-balance',
  communityId: company.id,
  userId,
  leaveYear,
  ...balanceOf(company, userId, leaveYear, now),
});

/** Sends the changed request to the member, and the waiting ones to those who decide; nobody is sent a new balance. */
export function tellLeave(company: CommunityRecord, request: StoredLeave, hub: Hub): void {
  const now = hub.world.now();
  const list = (scope: string) => (reader: string) => ({
    type: 'leave-requests',
    ...leaveList(company, reader, scope, now),
  });
  hub.push([request.userId], list('mine'));
  hub.push(decidersOf(company, request.userId, PERM.APPROVE_LEAVE), list('pending'));
}
