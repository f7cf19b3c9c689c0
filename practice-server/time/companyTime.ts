import type { TimeActor, TimeSubject } from '../../src/time/approvals/timeAbility';
import { memberHours } from '../../src/time/hours/memberHours';
import { type HoursOfDay, scheduleForDay, scheduleZone, workClock } from '../../src/time/hours/schedules';
import { dayRules, type RulesOfDay, rulesForContract } from '../../src/time/hours/workingRules';
import {
  DEFAULT_LEAVE_CARRY_POLICY,
  type LeaveCarryPolicy,
  normalizeLeaveCarryPolicy,
} from '../../src/time/leave/leaveCarry';
import type { UsualWeek } from '../../src/time/places/usualWeek';
import type { WorkLocationSpan, WorkOffice } from '../../src/time/places/workDays';
import type {
  HolidayDay,
  HoursRequest,
  LeavePayout,
  LeavePot,
  LeaveRequest,
  LeaveType,
  MemberSchedule,
  ScheduleDeviation,
  SickReport,
  WorkingRules,
} from '../../src/time/records';
import { hasPerm, type PermMask } from '../../src/vocabulary/community/permissions';
import { type CalendarDay, compareDays, weekdayOfDay } from '../../src/vocabulary/dates/calendar';
import { SCHEDULE_HORIZON_DEFAULT_DAYS } from '../../src/vocabulary/limits';
import { NOT_ALLOWED, request } from '../communities/communityFrames';
import { type CommunityRecord, rankOf, rightsOf } from '../communities/communityRecords';
import type { FrameHandler } from '../concern';
import type { Client, Hub } from '../hub';
import { part } from '../world';

/** A stored leave request. The people who can decide it at the moment are added when it is sent. */
export type StoredLeave = LeaveRequest & { readonly pot: LeavePot };

export interface Entitlement {
  readonly minutes: number;
  readonly statutoryMinutes?: number;
}

/** A company's data on working time and leave. Lists are in the order in which their entries came. */
export const timeOf = part((_: CommunityRecord) => ({
  schedules: new Map<string, readonly MemberSchedule[]>(),
  deviations: new Map<string, readonly ScheduleDeviation[]>(),
  hoursRequests: [] as HoursRequest[],
  rules: { sets: [] as WorkingRules[], defaultId: null as string | null },
  holidays: { days: [] as HolidayDay[], defaultCalendarId: null as string | null },
  leaveTypes: [] as LeaveType[],
  leaveRequests: [] as StoredLeave[],
  /** By `entitlementKey`. */
  entitlements: new Map<string, Entitlement>(),
  payouts: [] as (LeavePayout & { readonly userId: string })[],
  sickReports: [] as SickReport[],
  sickAllowanceMinutes: null as number | null,
  offices: [] as WorkOffice[],
  places: new Map<string, readonly WorkLocationSpan[]>(),
  usualWeeks: new Map<string, UsualWeek>(),
}));
export type CompanyTime = ReturnType<typeof timeOf>;

export const entitlementKey = (userId: string, leaveYear: string): string => `${userId}|${leaveYear}`;

export const horizonOf = ({ companyPolicy }: CommunityRecord): number =>
  companyPolicy?.scheduleHorizonDays ?? SCHEDULE_HORIZON_DEFAULT_DAYS;

export const carryPolicyOf = ({ companyPolicy }: CommunityRecord): LeaveCarryPolicy =>
  normalizeLeaveCarryPolicy(companyPolicy?.leaveCarry) ?? DEFAULT_LEAVE_CARRY_POLICY;

/** A member's working time, in the form that the rules take. */
export interface MemberTime {
  readonly today: CalendarDay;
  readonly nowMinute: number;
  readonly zone: string | undefined;
  readonly schedules: readonly MemberSchedule[];
  readonly hoursOn: HoursOfDay;
  /** The hours without the member's own changes. */
  readonly normalOn: HoursOfDay;
  readonly rulesOn: RulesOfDay;
}

export function memberTime(company: CommunityRecord, userId: string, now: number): MemberTime {
  const { schedules, deviations, holidays, rules } = timeOf(company);
  const versions = schedules.get(userId) ?? [];
  const zone = scheduleZone(versions, now);
  const { effectiveFor, normalFor } = memberHours(versions, deviations.get(userId) ?? [], holidays);
  return {
    ...workClock(zone, now),
    zone,
    schedules: versions,
    hoursOn: effectiveFor,
    normalOn: normalFor,
    rulesOn(day) {
      const version = scheduleForDay(versions, day);
      const set = version && rulesForContract(version.workingRulesId, rules);
      return set ? dayRules(set, weekdayOfDay(day), version.coreOverrides) : null;
    },
  };
}

export const actorIn = (company: CommunityRecord, userId: string): TimeActor => ({
  userId,
  perms: rightsOf(company, userId),
  maxRank: rankOf(company, userId),
  isOwner: company.ownerId === userId,
});

export const subjectIn = (company: CommunityRecord, userId: string): TimeSubject => ({
  userId,
  maxRank: rankOf(company, userId),
  isOwner: company.ownerId === userId,
  scheduleFrom:
    (timeOf(company).schedules.get(userId) ?? []).map((v) => v.effectiveFrom).sort(compareDays)[0] ?? null,
});

/** The people who may decide this member's requests: higher-ranked members with the permission. */
export const decidersOf = (company: CommunityRecord, userId: string, right: PermMask): string[] =>
  [...company.members.keys()].filter(
    (id) =>
      id !== userId && hasPerm(rightsOf(company, id), right) && rankOf(company, id) > rankOf(company, userId),
  );

export interface TimeAsk {
  readonly company: CommunityRecord;
  readonly time: CompanyTime;
  readonly me: string;
  readonly from: Client;
  readonly frame: Parameters<FrameHandler>[1];
  readonly hub: Hub;
}

/** Handles a request about time from a member of a company; `act` returns the text of a refusal. */
export const timeAsk = (act: (ask: TimeAsk) => string | undefined, refField?: string): FrameHandler =>
  request(
    0,
    (company, from, frame, hub) =>
      company.kind === 'company'
        ? act({ company, time: timeOf(company), me: from.account.id, from, frame, hub })
        : NOT_ALLOWED,
    refField,
  );

/** Handles a request that is answered with one frame; the company's id is added to its fields. */
export const timeAnswer = (type: string, answer: (ask: TimeAsk) => object | undefined): FrameHandler =>
  timeAsk((ask) => {
    const fields = answer(ask);
    if (fields) ask.from.send({ type, communityId: ask.company.id, ...fields });
    return undefined;
  });

export const replaced = <T extends { readonly id: string }>(list: T[], next: T): void => {
  const at = list.findIndex((item) => item.id === next.id);
  list.splice(at < 0 ? list.length : at, 1, next);
};
