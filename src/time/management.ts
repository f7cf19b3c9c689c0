// The requests by which a company manages its members' working time. No screen uses these yet.

import { type Send, sendGiven } from '../gateway/line/sentFrames';
import type { timeSends } from './sends';

/** Each action returns whether its frame went out at once. Fields without a value are left out. */
export function createTimeManagement(send: Send<typeof timeSends>) {
  const ask = sendGiven(send);

  return {
    setMemberSchedule: (communityId: string, userId: string, schedule: object, impactFingerprint?: string) =>
      ask('member-schedule-set', {
        communityId,
        userId,
        ...schedule,
        impactFingerprint: impactFingerprint || undefined,
      }),
    deleteMemberSchedule: (
      communityId: string,
      userId: string,
      scheduleId: string,
      impactFingerprint?: string,
    ) =>
      ask('member-schedule-delete', {
        communityId,
        userId,
        scheduleId,
        impactFingerprint: impactFingerprint || undefined,
      }),
    requestScheduleImpact: (communityId: string, userId: string, change: object, nonce: string) =>
      ask('member-schedule-impact-req', { communityId, userId, change, nonce }),
    requestScheduleCorrections: (communityId: string, userId: string) =>
      ask('schedule-corrections-req', { communityId, userId }),
    setSchedulePolicy: (communityId: string, horizonDays: number) =>
      ask('community-schedule-policy-set', { communityId, horizonDays }),
    setLeaveType: (communityId: string, name: string, deductsFromBalance: boolean, typeId?: string) =>
      ask('leave-type-set', { communityId, name, deductsFromBalance, typeId: typeId || undefined }),
    archiveLeaveType: (communityId: string, typeId: string) =>
      ask('leave-type-archive', { communityId, typeId }),
    setLeaveEntitlement: (
      communityId: string,
      userId: string,
      leaveYear: string,
      minutes: number,
      statutoryMinutes?: number,
    ) => ask('leave-entitlement-set', { communityId, userId, leaveYear, minutes, statutoryMinutes }),
    requestLeaveSetupList: (communityId: string, leaveYear: string) =>
      ask('leave-setup-list-req', { communityId, leaveYear }),
    requestLeavePayroll: (communityId: string, leaveYear: string) =>
      ask('leave-payroll-req', { communityId, leaveYear }),
    requestLeaveMemberApproved: (communityId: string, userId: string) =>
      ask('leave-member-approved-req', { communityId, userId }),
    setLeaveCarryPolicy: (communityId: string, policy: object) =>
      ask('leave-carry-policy-set', { communityId, ...policy }),
    addLeavePayout: (
      communityId: string,
      userId: string,
      leaveYear: string,
      minutes: number,
      payoutId: string,
    ) => ask('leave-payout-add', { communityId, userId, leaveYear, minutes, payoutId }),
    deleteLeavePayout: (communityId: string, payoutId: string) =>
      ask('leave-payout-delete', { communityId, payoutId }),
    ackSickReport: (communityId: string, reportId: string) => ask('sick-ack', { communityId, reportId }),
    requestSickHistory: (communityId: string, userId: string) =>
      ask('sick-member-reports-req', { communityId, userId }),
    setSickAllowance: (communityId: string, userId: string, leaveYear: string, minutes: number) =>
      ask('sick-allowance-set', { communityId, userId, leaveYear, minutes }),
    setSickAllowanceDefault: (communityId: string, leaveYear: string, minutes: number) =>
      ask('sick-allowance-default-set', { communityId, leaveYear, minutes }),
    setSickStep: (communityId: string, reportId: string, week: number, done: boolean) =>
      ask('sick-step-set', { communityId, reportId, week, done }),
    setSickRetention: (communityId: string, years: number) =>
      ask('sick-retention-set', { communityId, years }),
    requestHolidayTemplate: (communityId: string, nonce: string, country?: string, region?: string) =>
      ask('holiday-template-preview-req', {
        communityId,
        nonce,
        country: country || undefined,
        region: region || undefined,
      }),
  };
}
