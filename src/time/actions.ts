// The requests about working time that the screens send, one frame each. Answers and refusals come as frames of their
// own.

import { type Send, sendGiven } from '../gateway/line/sentFrames';
import type { CalendarDay } from '../vocabulary/dates/calendar';
import type { DayEdit, LeavePot, LeaveSpan } from './records';
import type { timeSends } from './sends';

/** Each action returns whether its frame went out at once. Fields without a value are left out. */
export function createTimeActions(send: Send<typeof timeSends>) {
  const ask = sendGiven(send);

  return {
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
    requestScheduleChange: (communityId: string, changes: readonly DayEdit[], note?: string) =>
      ask('schedule-change-request', { communityId, changes, note: note || undefined }),
    decideScheduleRequest: (communityId: string, requestId: string, approve: boolean, note?: string) =>
      ask('schedule-change-decide', { communityId, requestId, approve, note: note || undefined }),
    cancelScheduleRequest: (communityId: string, requestId: string) =>
      ask('schedule-request-cancel', { communityId, requestId }),
    requestScheduleRequests: (communityId: string, scope: 'mine' | 'pending') =>
      ask('schedule-request-list-req', { communityId, scope }),
    requestWorkingRules: (communityId: string) => ask('working-rules-req', { communityId }),
    requestLeaveTypes: (communityId: string) => ask('leave-types-req', { communityId }),
    requestLeaveBalance: (communityId: string, userId: string, leaveYear: string) =>
      ask('leave-balance-req', { communityId, userId, leaveYear }),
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
    requestTeamAbsences: (communityId: string, fromDay: CalendarDay, toDay: CalendarDay) =>
      ask('team-absences-req', { communityId, fromDay, toDay }),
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
    requestSickReports: (communityId: string, scope: 'mine' | 'open') =>
      ask('sick-reports-req', { communityId, scope }),
    requestHolidayCalendars: (communityId: string) => ask('holiday-calendars-req', { communityId }),
  };
}
