// The records of a company's working time as the server sends them. Minutes are whole minutes, and
// minutes of a day count from local midnight.
import type { CalendarDay, DaySpan } from '../vocabulary/dates/calendar';
import type { DeviationRange } from '../vocabulary/dates/deviationRanges';

// --- Working hours

/** One stretch of work within a day; it never runs past midnight. */
export interface DayBlock {
  readonly startMinute: number;
  readonly minutes: number;
}

/** The blocks of seven days, Sunday first. */
export type WeekBlocks = readonly (readonly DayBlock[])[];

/** Whether leave is counted and shown in days or in hours. */
export type ScheduleMode = 'fullDays' | 'partialDays';

/** One version of a member's working schedule, in force until a later one takes over. */
export interface MemberSchedule {
  readonly effectiveFrom: CalendarDay;
  /** Empty if the hours can't be read; no day has hours then. */
  readonly blocks: WeekBlocks;
  readonly mode: ScheduleMode;
  readonly contractedWeeklyMinutes?: number;
  readonly zone?: string;
  /** Absent: the company's default calendar. */
  readonly holidayCalendarId?: string | null;
  /** Absent: the company's default rules. */
  readonly workingRulesId?: string | null;
  /** The member's own core times, Sunday first; null keeps those of the rules. */
  readonly coreOverrides?: readonly (readonly DayBlock[] | null)[] | null;
}

/** A day on which a member's hours differ from the schedule; no blocks make it a day off. */
export interface ScheduleDeviation {
  readonly dayKey: CalendarDay;
  readonly blocks: readonly DayBlock[];
  readonly updatedAt: number;
}

export interface ScheduleCorrection {
  readonly dayKey: CalendarDay;
  readonly correctedAt: number;
  readonly correctedBy: string;
}

export type MemberDeviationRange = DeviationRange<ScheduleDeviation, ScheduleCorrection>;

export interface DayChange {
  readonly dayKey: CalendarDay;
  readonly from: readonly DayBlock[];
  readonly to: readonly DayBlock[];
  /** Set when the day goes back to the normal week. */
  readonly revert?: boolean;
}

/** New hours for a day; null puts it back to the schedule. */
export interface DayEdit {
  readonly dayKey: CalendarDay;
  readonly blocks: readonly DayBlock[] | null;
}

/** What the requests for hours and for leave have in common. */
export interface TimeRequest {
  readonly id: string;
  readonly userId: string;
  /** Read it through `parseRequestState`; empty when the request can't be read whole. */
  readonly state: string;
  readonly createdAt: number;
  readonly requestedBy?: string;
  readonly note?: string;
  readonly decidedBy?: string;
  readonly decidedAt?: number;
  readonly decisionNote?: string;
  /** The users who may decide on the request; absent when the server names nobody. */
  readonly deciderIds?: readonly string[];
  readonly awayDeciderIds?: readonly string[];
}

export interface HoursRequest extends TimeRequest {
  /** Sorted by day; empty if they can't be read. */
  readonly changes: readonly DayChange[];
}

export interface WorkingRules {
  readonly id: string;
  readonly name?: string;
  /** Members place their own hours within each day. */
  readonly flex: boolean;
  /** Allowed hours of each weekday, Sunday first; null is no limit, an empty list no hours at all. */
  readonly window: readonly (readonly DayBlock[] | null)[];
  readonly core: readonly (readonly DayBlock[])[];
  readonly maxBlocksPerDay: number | null;
  readonly minBlockMinutes: number | null;
}

/** The common fields of answers that confirm a write by its nonce. */
interface ConfirmingAnswer {
  readonly communityId: string;
  readonly appliedNonce?: string;
  /** The connection broke after this answer, so it may be out of date. */
  readonly stale?: boolean;
}

export interface WorkingRulesAnswer extends ConfirmingAnswer {
  readonly sets: readonly WorkingRules[];
  readonly defaultId: string | null;
}

// --- Holidays

export interface HolidayDay {
  readonly calendarId: string;
  readonly dayKey: CalendarDay;
  readonly name: string;
  readonly removed?: boolean;
}

export interface HolidayCalendars extends ConfirmingAnswer {
  readonly days: readonly HolidayDay[];
  readonly defaultCalendarId: string | null;
}

// --- Leave

export interface LeaveType {
  readonly id: string;
  readonly name: string;
  readonly deductsFromBalance: boolean;
  /** Present once the type is no longer offered. */
  readonly archivedAt?: number;
}

/** The hours of leave for part of a single day. */
export interface LeaveSpan {
  readonly startMinute: number;
  readonly endMinute: number;
}

export interface PricedDay {
  readonly dayKey: CalendarDay;
  /** What the member works that day. */
  readonly blocks: readonly DayBlock[];
  readonly minutes: number;
  /** The hours taken; absent if the leave covers the whole day. */
  readonly taken?: readonly DayBlock[];
}

export interface LeaveRequest extends TimeRequest {
  readonly typeId: string;
  /** `fromDay` and `toDay` are empty if the request can't be read. */
  readonly fromDay: CalendarDay;
  readonly toDay: CalendarDay;
  readonly span?: LeaveSpan;
  readonly minutes: number;
  readonly days: readonly PricedDay[];
  readonly balanceAfter?: readonly { readonly leaveYear: string; readonly remainingMinutes: number | null }[];
  readonly cancelledBy?: string;
  readonly cancelledAt?: number;
  readonly repricedAt?: number;
  /** Days of the leave on which the member was sick, with the minutes given back. */
  readonly sickRefunded?: readonly { readonly dayKey: CalendarDay; readonly minutes: number }[];
}

/** Which hours leave is taken from first: those of last year or those of this one. */
export type LeavePot = 'carried' | 'year';

export interface CarriedLotBalance {
  readonly kind: 'statutory' | 'extra';
  readonly fromYear: string;
  readonly inMinutes: number;
  readonly takenMinutes: number;
  readonly paidOutMinutes: number;
  readonly expiresOn: CalendarDay | null;
  readonly expiredMinutes: number;
  readonly atRiskMinutes: number;
  readonly remainingMinutes: number;
}

export interface CarriedPot {
  readonly inMinutes: number;
  readonly cappedMinutes: number;
  readonly takenMinutes: number;
  readonly paidOutMinutes: number;
  readonly expiredMinutes: number;
  /** Minutes that lapse on `expiresOn` unless they are used before. */
  readonly atRiskMinutes: number;
  readonly expiresOn: CalendarDay | null;
  readonly remainingMinutes: number;
  readonly lots?: readonly CarriedLotBalance[];
}

export interface LeavePots {
  readonly takenMinutes: number;
  readonly year: {
    readonly entitlementMinutes: number | null;
    readonly takenMinutes: number;
    readonly remainingMinutes: number | null;
    readonly statutoryMinutes?: number;
    readonly statutoryRemainingMinutes?: number;
  };
  /** Null when nothing was carried; absent from a server that says nothing about it. */
  readonly carried?: CarriedPot | null;
  readonly totalRemainingMinutes: number | null;
  readonly notCarriedMinutes?: number;
}

export interface LeaveEntry {
  readonly typeId: string;
  readonly deducts: boolean;
  readonly kind: string;
  readonly minutes: number;
}

export interface LeavePayout {
  readonly id: string;
  readonly dayKey: CalendarDay;
  readonly minutes: number;
}

export interface SickFigures {
  readonly usedMinutes: number;
  readonly allowanceMinutes: number | null;
}

/** A member's leave in one leave year; what is left is null while no entitlement is set. */
export interface LeaveBalance {
  readonly entitlementMinutes: number | null;
  readonly usedMinutes: number;
  readonly remainingMinutes: number | null;
  readonly entries?: readonly LeaveEntry[];
  readonly pots?: LeavePots;
  readonly payouts?: readonly LeavePayout[];
  readonly sick?: SickFigures;
}

/** One member's row in the list for setting up a leave year. */
export interface LeaveSetupRow {
  readonly userId: string;
  readonly entitlementMinutes: number | null;
  readonly usedMinutes: number;
  readonly statutoryMinutes?: number;
  readonly carriedMinutes?: number;
  readonly carriedAtRiskMinutes?: number;
  readonly carriedExpiresOn?: CalendarDay;
  readonly sick?: SickFigures;
}

export interface LeavePayroll {
  readonly communityId: string;
  readonly rows: readonly { readonly userId: string; readonly [field: string]: unknown }[];
  readonly receivedAt: number;
  readonly [field: string]: unknown;
}

// --- Absence and sickness

export interface TeamAbsence extends DaySpan {
  /** Absent for whole days. */
  readonly startTs?: number;
  readonly endTs?: number;
}

/** Who is away, as far as it was asked. */
export interface TeamAbsences {
  /** The days for which everybody's absences are held. */
  readonly days: readonly DaySpan[];
  /** Those of them that were read on the current connection. The absences on the others may have changed. */
  readonly fresh: readonly DaySpan[];
  readonly byUser: ReadonlyMap<string, readonly TeamAbsence[]>;
}

export interface SickReport {
  readonly id: string;
  readonly userId: string;
  readonly fromDay: CalendarDay;
  readonly expectedBackDay?: CalendarDay;
  /** The first day back; absent while the report is open. */
  readonly recoveredDay?: CalendarDay;
  readonly reportedBy?: string;
  readonly note?: string;
  readonly ackedBy?: string;
  readonly steps?: unknown;
}

// --- Notices

export type TimeNoticeKind =
  'request' | 'escalated' | 'nudge' | 'step' | 'absence' | 'cancelled' | 'decided' | 'expiry';

/** The server's notice about somebody's working time, such as a new request or a decision. */
export interface TimeNotice {
  readonly communityId: string;
  readonly kind: TimeNoticeKind;
  readonly item: {
    readonly id: string;
    /** "leave" for time off, anything else for a change of hours. */
    readonly kind: string;
    readonly userId: string;
    readonly fromDay?: CalendarDay;
    readonly toDay?: CalendarDay;
  };
  readonly byUserId?: string;
  readonly ageDays?: number;
  readonly outcome?: string;
  readonly minutes?: number;
}

/** What the text of a notice needs beyond the notice's own fields. */
export interface TimeNoticeContext {
  readonly subjectName: string;
  readonly byName?: string;
  /** Whether the leave comes from the balance; absent where that isn't known. */
  readonly deducts?: boolean;
}
