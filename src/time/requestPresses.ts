// The actions on requests and sick reports: the frame that each sends, and the record whose change shows that it has
// landed.
import type { CalendarDay } from '../vocabulary/dates/calendar';
import type { TimeInboxItem } from './approvals/timeInbox';
import type { Press, PressType } from './inFlight';
import type { HoursRequest, LeaveRequest } from './records';
import { isSickReportOpen } from './sickness/sickChecks';
import type { TimeGateway } from './timeGateway';

/** The current state of the record that the action changes; undefined until loaded. */
type Read = () => string | undefined;

function pressOn(type: PressType, ref: string | undefined, read: Read, send: () => void): Press {
  const before = read();
  const hasLanded = () => {
    const now = read();
    return now !== undefined && now !== before;
  };
  return { type, ...(ref === undefined ? {} : { ref }), send, hasLanded };
}

const stateOf = (
  list: readonly Pick<LeaveRequest | HoursRequest, 'id' | 'state'>[] | undefined,
  requestId: string,
) => list && (list.find(({ id }) => id === requestId)?.state ?? 'gone');

export function createTimePresses(gateway: Pick<TimeGateway, 'time'>, communityId: string) {
  const leave = () => gateway.time.leaveRequests.get(communityId);
  const hours = () => gateway.time.scheduleRequests.get(communityId);
  const sickReports = () => gateway.time.sickReports.get(communityId)?.mine;

  return {
    decide({ kind, id }: Pick<TimeInboxItem, 'kind' | 'id'>, approve: boolean, note?: string): Press {
      return kind === 'leave'
        ? pressOn(
            'leave-request-decide',
            id,
            () => stateOf(leave()?.pending, id),
            () => gateway.time.decideLeaveRequest(communityId, id, approve, note),
          )
        : pressOn(
            'schedule-change-decide',
            id,
            () => stateOf(hours()?.pending, id),
            () => gateway.time.decideScheduleRequest(communityId, id, approve, note),
          );
    },
    /** `approved`: whether the request had been approved; a pending one is only withdrawn. */
    cancelLeave: (id: string, approved: boolean) =>
      pressOn(
        'leave-request-cancel',
        id,
        () => stateOf(leave()?.mine, id),
        () => gateway.time.cancelLeaveRequest(communityId, id, approved),
      ),
    undoLeave: (id: string) =>
      pressOn(
        'leave-request-reverse',
        id,
        () => stateOf(leave()?.mine, id),
        () => gateway.time.reverseLeaveRequest(communityId, id),
      ),
    withdrawHours: (id: string) =>
      pressOn(
        'schedule-request-cancel',
        id,
        () => stateOf(hours()?.mine, id),
        () => gateway.time.cancelScheduleRequest(communityId, id),
      ),
    reportSick: (fromDay: CalendarDay, backDay: CalendarDay | undefined) =>
      pressOn(
        'sick-report',
        undefined,
        () => sickReports() && (sickReports()?.find(isSickReportOpen)?.id ?? 'none'),
        () => gateway.time.reportSick(communityId, fromDay, backDay),
      ),
    endSickness: (reportId: string, firstDayBack: CalendarDay) =>
      pressOn(
        'sick-recovered',
        reportId,
        () => {
          const reports = sickReports();
          const report = reports?.find(({ id }) => id === reportId);
          // A withdrawn report is no longer listed.
          return reports && (report ? (report.recoveredDay ?? 'open') : 'gone');
        },
        () => gateway.time.endSickReport(communityId, reportId, firstDayBack),
      ),
  };
}

export type TimePresses = ReturnType<typeof createTimePresses>;
