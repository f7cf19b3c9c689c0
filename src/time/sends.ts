// Changes wait only briefly for a connection (`soon`): the person watches for the answer and reads if none comes. Sent
// days later, the same press might decide about something else.
import { later, now, type Open, soon } from '../gateway/line/sentFrames';
import type { CalendarDay, DaySpan } from '../vocabulary/dates/calendar';
import type { DayEdit, LeavePot, LeaveSpan } from './records';

interface OfCompany {
  readonly communityId: string;
}
interface OfMember extends OfCompany {
  readonly userId: string;
}
interface OfRequest extends OfCompany {
  readonly requestId: string;
}
interface OfReport extends OfCompany {
  readonly reportId: string;
}
interface OfYear extends OfCompany {
  readonly leaveYear: string;
}
interface Noted {
  readonly note: string | undefined;
}
interface Decision extends OfRequest, Noted {
  readonly approve: boolean;
}
interface Scope<Of extends string> {
  readonly scope: Of;
}
interface Impact {
  readonly impactFingerprint: string | undefined;
}

const hoursSends = {
  'member-schedule-set': soon<Open<OfMember & Impact>>(),
  'member-schedule-delete': soon<OfMember & Impact & { readonly scheduleId: string }>(),
  'member-schedule-impact-req': now<OfMember & { readonly change: object; readonly nonce: string }>(),
  'member-schedule-list-req': later<OfMember>(),
  'schedule-deviation-set': soon<
    OfMember & { readonly changes: readonly DayEdit[]; readonly nonce: string | undefined }
  >(),
  'schedule-deviation-list-req': later<OfMember & DaySpan>(),
  'schedule-corrections-req': later<OfMember>(),
  'schedule-change-request': soon<OfCompany & Noted & { readonly changes: readonly DayEdit[] }>(),
  'schedule-change-decide': soon<Decision>(),
  'schedule-request-cancel': soon<OfRequest>(),
  'schedule-request-list-req': later<OfCompany & Scope<'mine' | 'pending'>>(),
  'community-schedule-policy-set': soon<OfCompany & { readonly horizonDays: number }>(),
  'working-rules-req': later<OfCompany>(),
};

const leaveSends = {
  'leave-type-set': soon<
    OfCompany & {
      readonly name: string;
      readonly deductsFromBalance: boolean;
      readonly typeId: string | undefined;
    }
  >(),
  'leave-type-archive': soon<OfCompany & { readonly typeId: string }>(),
  'leave-types-req': later<OfCompany>(),
  'leave-entitlement-set': soon<
    OfMember & OfYear & { readonly minutes: number; readonly statutoryMinutes: number | undefined }
  >(),
  'leave-balance-req': later<OfMember & OfYear>(),
  'leave-setup-list-req': later<OfYear>(),
  'leave-payroll-req': now<OfYear>(),
  'leave-member-approved-req': later<OfMember>(),
  'leave-request': soon<
    OfCompany &
      DaySpan &
      Noted & {
        readonly typeId: string;
        readonly pot: LeavePot | undefined;
        readonly span: LeaveSpan | undefined;
      }
  >(),
  'leave-request-decide': soon<Decision>(),
  'leave-request-cancel': soon<OfRequest & { readonly approved: true | undefined }>(),
  'leave-request-reverse': soon<OfRequest & Noted>(),
  'leave-request-list-req': later<OfCompany & Scope<'mine' | 'pending'>>(),
  'leave-carry-policy-set': soon<Open<OfCompany>>(),
  'leave-payout-add': soon<OfMember & OfYear & { readonly minutes: number; readonly payoutId: string }>(),
  'leave-payout-delete': soon<OfCompany & { readonly payoutId: string }>(),
  'team-absences-req': later<OfCompany & DaySpan>(),
};

const sicknessSends = {
  'sick-report': soon<
    OfCompany & {
      readonly fromDay: CalendarDay;
      readonly expectedBackDay: CalendarDay | undefined;
      readonly userId: string | undefined;
    }
  >(),
  'sick-recovered': soon<OfReport & { readonly recoveredDay: CalendarDay }>(),
  'sick-ack': soon<OfReport>(),
  'sick-reports-req': later<OfCompany & Scope<'mine' | 'open'>>(),
  'sick-member-reports-req': later<OfMember>(),
  'sick-allowance-set': soon<OfMember & OfYear & { readonly minutes: number }>(),
  'sick-allowance-default-set': soon<OfYear & { readonly minutes: number }>(),
  'sick-step-set': soon<OfReport & { readonly week: number; readonly done: boolean }>(),
  'sick-retention-set': soon<OfCompany & { readonly years: number }>(),
};

const holidaySends = {
  'holiday-calendars-req': later<OfCompany>(),
  'holiday-template-preview-req': now<
    OfCompany & {
      readonly nonce: string;
      readonly country: string | undefined;
      readonly region: string | undefined;
    }
  >(),
};

export const timeSends = { ...hoursSends, ...leaveSends, ...sicknessSends, ...holidaySends };

interface Confirmed extends OfCompany {
  readonly nonce: string;
}

export const workPlaceSends = {
  'work-locations-req': later<OfCompany & DaySpan>(),
  'work-offices-req': later<OfCompany>(),
  'work-patterns-req': later<OfCompany>(),
  'work-location-set': soon<Open<Confirmed>>(),
  'work-office-set': soon<Open<Confirmed>>(),
  'work-office-delete': soon<Confirmed & { readonly officeId: string }>(),
  'work-locations-policy-set': soon<Confirmed & { readonly enabled: boolean }>(),
  'work-pattern-set': soon<Open<Confirmed>>(),
  'work-limit-set': soon<Open<Confirmed>>(),
};
