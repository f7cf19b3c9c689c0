// The records of working time are checked as far as the gateway itself reads them. What else they hold is
// known to the screens that show them.

import type { SentFrames } from '../gateway/line/frameSets';
import {
  anyFields,
  anything,
  day,
  fields,
  list,
  maybe,
  number,
  oneOf,
  or,
  type Reader,
  record,
  text,
  time,
} from '../gateway/readers';
import type {
  HolidayCalendars,
  HoursRequest,
  LeaveBalance,
  LeavePayroll,
  LeaveRequest,
  LeaveSetupRow,
  LeaveType,
  MemberSchedule,
  ScheduleCorrection,
  ScheduleDeviation,
  SickReport,
  TeamAbsence,
  TimeNotice,
  WorkingRulesAnswer,
} from './records';

const ofCommunity = { communityId: text };
const ofMember = { ...ofCommunity, userId: text };
const days = { fromDay: day, toDay: day };

const partly = <T>(reader: Reader<object>) => reader as Reader<unknown> as Reader<T>;
const rows = <T>() => list(partly<T>(anyFields));
const rowsOfMembers = <T>() => list(partly<T>(fields({ userId: text })));

const spans = list(partly<TeamAbsence>(fields(days)));
const correction = record<ScheduleCorrection>({ dayKey: day, correctedAt: time, correctedBy: text });
/** The type that the whole frame is kept as. */
const whole = <T>() =>
  partly<T & { readonly communityId: string; readonly appliedNonce?: string }>(
    fields({ ...ofCommunity, appliedNonce: maybe(text) }),
  );

export const timeFrames = {
  'member-schedules': fields({ ...ofMember, schedules: rows<MemberSchedule>() }),
  'member-schedule-impact': fields(ofMember),
  'schedule-corrections': fields({ ...ofMember, corrections: list(correction) }),
  'schedule-requests': fields({
    ...ofCommunity,
    scope: maybe(text),
    requests: rowsOfMembers<HoursRequest>(),
  }),
  'schedule-deviations': fields({
    ...ofMember,
    ...days,
    deviations: or(list(partly<ScheduleDeviation>(fields({ dayKey: day }))), []),
    corrections: or(list(correction), []),
  }),
  'leave-types': fields({ ...ofCommunity, types: rows<LeaveType>() }),
  'leave-requests': fields({ ...ofCommunity, scope: maybe(text), requests: rowsOfMembers<LeaveRequest>() }),
  'leave-setup-list': fields({
    ...ofCommunity,
    leaveYear: text,
    members: rowsOfMembers<LeaveSetupRow>(),
    sickDefault: maybe(anything),
  }),
  'leave-member-approved': fields({ ...ofMember, requests: rows<LeaveRequest>() }),
  'leave-payroll': fields({ ...ofCommunity, rows: rowsOfMembers<LeavePayroll['rows'][number]>() }),
  'leave-balance': partly<LeaveBalance & { communityId: string; userId: string; leaveYear: string }>(
    fields({ ...ofMember, leaveYear: text, pots: maybe(fields({ year: anyFields })) }),
  ),
  'team-absences': fields({ ...ofCommunity, ...days, members: list(fields({ userId: text, spans })) }),
  'team-absence-update': fields({ ...ofMember, ...days, spans }),
  'sick-reports': fields({ ...ofCommunity, scope: maybe(text), reports: rowsOfMembers<SickReport>() }),
  'sick-member-reports': fields({ ...ofMember, reports: rows<SickReport>() }),
  'holiday-calendars': whole<HolidayCalendars>(),
  'working-rules': whole<WorkingRulesAnswer>(),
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

export const timeSends: SentFrames = {
  ephemeral: ['leave-payroll-req', 'member-schedule-impact-req', 'holiday-template-preview-req'],
  dedupeOnFlush: [
    'member-schedule-list-req',
    'leave-types-req',
    'leave-balance-req',
    'holiday-calendars-req',
    'working-rules-req',
    'leave-request-list-req',
    'leave-setup-list-req',
    'leave-member-approved-req',
    'team-absences-req',
    'work-locations-req',
    'work-offices-req',
    'work-patterns-req',
    'sick-reports-req',
    'sick-member-reports-req',
    'schedule-request-list-req',
    'schedule-deviation-list-req',
    'schedule-corrections-req',
  ],
};
