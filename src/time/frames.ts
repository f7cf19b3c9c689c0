// The frames about working time that the server sends. Of the records that only managers see, only the fields in use
// are checked.

import {
  anything,
  day,
  fields,
  list,
  maybe,
  number,
  oneOf,
  or,
  orNull,
  type Reader,
  record,
  text,
  time,
} from '../gateway/readers';
import {
  absence,
  balanceFields,
  deviation,
  holidayDay,
  hoursRequest,
  leaveRequest,
  leaveType,
  schedule,
  sickReport,
  workingRules,
} from './recordReaders';
import type {
  HolidayCalendars,
  LeaveBalance,
  LeavePayroll,
  LeaveSetupRow,
  ScheduleCorrection,
  TimeNotice,
  WorkingRulesAnswer,
} from './records';

const ofCommunity = { communityId: text };
const ofMember = { ...ofCommunity, userId: text };
const days = { fromDay: day, toDay: day };

/** Of these rows, only the user id is checked. */
const rowsOfMembers = <T>() => list(fields({ userId: text }) as Reader<unknown> as Reader<T>);

const spans = list(absence);
const correction = record<ScheduleCorrection>({ dayKey: day, correctedAt: time, correctedBy: text });
/** An answer that may confirm a write by its nonce. Only the app itself marks it as stale. */
type Answer<T> = Omit<T, 'stale'> & { readonly communityId: string; readonly appliedNonce?: string };
const ofAnswer = { ...ofCommunity, appliedNonce: maybe(text) };

export const timeFrames = {
  'member-schedules': fields({ ...ofMember, schedules: list(schedule) }),
  'member-schedule-impact': fields(ofMember),
  'schedule-corrections': fields({ ...ofMember, corrections: list(correction) }),
  'schedule-requests': fields({ ...ofCommunity, scope: maybe(text), requests: list(hoursRequest) }),
  'schedule-deviations': fields({
    ...ofMember,
    ...days,
    deviations: or(list(deviation), []),
    corrections: or(list(correction), []),
  }),
  'leave-types': fields({ ...ofCommunity, types: list(leaveType) }),
  'leave-requests': fields({ ...ofCommunity, scope: maybe(text), requests: list(leaveRequest) }),
  'leave-setup-list': fields({
    ...ofCommunity,
    leaveYear: text,
    members: rowsOfMembers<LeaveSetupRow>(),
    sickDefault: maybe(anything),
  }),
  'leave-member-approved': fields({ ...ofMember, requests: list(leaveRequest) }),
  'leave-payroll': fields({ ...ofCommunity, rows: rowsOfMembers<LeavePayroll['rows'][number]>() }),
  'leave-balance': record<LeaveBalance & { communityId: string; userId: string; leaveYear: string }>({
    ...ofMember,
    leaveYear: text,
    ...balanceFields,
  }),
  'team-absences': fields({ ...ofCommunity, ...days, members: list(fields({ userId: text, spans })) }),
  'team-absence-update': fields({ ...ofMember, ...days, spans }),
  'sick-reports': fields({ ...ofCommunity, scope: maybe(text), reports: list(sickReport) }),
  'sick-member-reports': fields({ ...ofMember, reports: list(sickReport) }),
  'holiday-calendars': record<Answer<HolidayCalendars>>({
    ...ofAnswer,
    days: or(list(holidayDay), []),
    defaultCalendarId: orNull(text),
  }),
  'working-rules': record<Answer<WorkingRulesAnswer>>({
    ...ofAnswer,
    sets: or(list(workingRules), []),
    defaultId: orNull(text),
  }),
  'holiday-template-preview': fields(ofCommunity),
  'holiday-impact': fields(ofCommunity),
  'time-notice': record<TimeNotice>({
    ...ofCommunity,
    kind: oneOf(['request', 'escalated', 'nudge', 'step', 'absence', 'cancelled', 'decided', 'expiry']),
    item: fields({ id: text, kind: or(text, ''), userId: text, fromDay: maybe(day), toDay: maybe(day) }),
    byUserId: maybe(text),
    ageDays: maybe(number),
    outcome: maybe(text),
    minutes: maybe(number),
  }),
};
