// The requests about working time that a member or an approver can send, one frame each. Answers and refusals come as
// frames of their own.

import { type Send, sendGiven } from '../gateway/line/sentFrames';
import type { CalendarDay } from '../vocabulary/dates/calendar';
import type { DayEdit, LeavePot, LeaveSpan } from './records';
import type { timeSends } from './sends';

/** Each action returns whether its frame went out at once. Fields without a value are left out. */
export function createTimeActions(send: Send<typeof timeSends>) {
  const ask = sendGiven(send);

  const hours = {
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
    requestMemberSchedules: (communityId: string, userId: string) =>
      ask('member-schedule-list-req', { communityId, userId }),
    setScheduleDeviations: (
      communityId: string,
      userId: string,
      changes: readonly DayEdit[],
      nonce?: string,
    ) => ask('schedule-deviation-set', { communityId, userId, changes, nonce: nonce || undefined }),
    requestScheduleDeviations: (
      communityId: string,
      userId: string,
      fromDay: CalendarDay,
      toDay: CalendarDay,
    ) => ask('schedule-deviation-list-req', { communityId, userId, fromDay, toDay }),
    requestScheduleCorrections: (communityId: string, userId: string) =>
      ask('schedule-corrections-req', { communityId, userId }),
    requestScheduleChange: (communityId: string, changes: readonly DayEdit[], note?: string) =>
      ask('schedule-change-request', { communityId, changes, note: note || undefined }),
    decideScheduleRequest: (communityId: string, requestId: string, approve: boolean, note?: string) =>
      ask('schedule-change-decide', { communityId, requestId, approve, note: note || undefined }),
    cancelScheduleRequest: (communityId: string, requestId: string) =>
      ask('schedule-request-cancel', { communityId, requestId }),
    requestScheduleRequests: (communityId: string, scope: 'mine' | 'pending') =>
      ask('schedule-request-list-req', { communityId, scope }),
    setSchedulePolicy: (communityId: string, horizonDays: number) =>
      ask('community-schedule-policy-set', { communityId, horizonDays }),
    requestWorkingRules: (communityId: string) => ask('working-rules-req', { communityId }),
  };

  const leave = {
    setLeaveType: (communityId: string, name: string, deductsFromBalance: boolean, typeId?: string) =>
      ask('leave-type-set', { communityId, name, deductsFromBalance, typeId: typeId || undefined }),
    archiveLeaveType: (communityId: string, typeId: string) =>
      ask('leave-type-archive', { communityId, typeId }),
    requestLeaveTypes: (communityId: string) => ask('leave-types-req', { communityId }),
    setLeaveEntitlement: (
      communityId: string,
      userId: string,
      leaveYear: string,
      minutes: number,
      statutoryMinutes?: number,
    ) => ask('leave-entitlement-set', { communityId, userId, leaveYear, minutes, statutoryMinutes }),
    requestLeaveBalance: (communityId: string, userId: string, leaveYear: string) =>
      ask('leave-balance-req', { communityId, userId, leaveYear }),
    requestLeaveSetupList: (communityId: string, leaveYear: string) =>
      ask('leave-setup-list-req', { communityId, leaveYear }),
    requestLeavePayroll: (communityId: string, leaveYear: string) =>
      ask('leave-payroll-req', { communityId, leaveYear }),
    requestLeaveMemberApproved: (communityId: string, userId: string) =>
      ask('leave-member-approved-req', { communityId, userId }),
    requestLeave: (
      communityId: string,
      typeId: string,
      fromDay: CalendarDay,
      toDay: CalendarDay,
      note?: string,
      pot?: LeavePot,
      span?: LeaveSpan,
    ) =>
      ask('leave-request', {
        communityId,
        typeId,
        fromDay,
        toDay,
        note: note || undefined,
        pot: pot || undefined,
        span: span || undefined,
      }),
    decideLeaveRequest: (communityId: string, requestId: string, approve: boolean, note?: string) =>
      ask('leave-request-decide', { communityId, requestId, approve, note: note || undefined }),
    /** `approved`: whether the request had been approved; a pending one is only withdrawn. */
    cancelLeaveRequest: (communityId: string, requestId: string, approved?: boolean) =>
      ask('leave-request-cancel', { communityId, requestId, approved: approved || undefined }),
    reverseLeaveRequest: (communityId: string, requestId: string, note?: string) =>
      ask('leave-request-reverse', { communityId, requestId, note: note || undefined }),
    requestLeaveRequests: (communityId: string, scope: 'mine' | 'pending') =>
      ask('leave-request-list-req', { communityId, scope }),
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
    requestTeamAbsences: (communityId: string, fromDay: CalendarDay, toDay: CalendarDay) =>
      ask('team-absences-req', { communityId, fromDay, toDay }),
  };

  const sicknessAndHolidays = {
    /** `userId`: the member who is sick, when somebody else reports it for them. */
    reportSick: (communityId: string, fromDay: CalendarDay, expectedBackDay?: CalendarDay, userId?: string) =>
      ask('sick-report', {
        communityId,
        fromDay,
        expectedBackDay: expectedBackDay || undefined,
        userId: userId || undefined,
      }),
    endSickReport: (communityId: string, reportId: string, recoveredDay: CalendarDay) =>
      ask('sick-recovered', { communityId, reportId, recoveredDay }),
    ackSickReport: (communityId: string, reportId: string) => ask('sick-ack', { communityId, reportId }),
    requestSickReports: (communityId: string, scope: 'mine' | 'open') =>
      ask('sick-reports-req', { communityId, scope }),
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
    requestHolidayCalendars: (communityId: string) => ask('holiday-calendars-req', { communityId }),
    requestHolidayTemplate: (communityId: string, nonce: string, country?: string, region?: string) =>
      ask('holiday-template-preview-req', {
        communityId,
        nonce,
        country: country || undefined,
        region: region || undefined,
      }),
  };

  return { ...hours, ...leave, ...sicknessAndHolidays };
}
