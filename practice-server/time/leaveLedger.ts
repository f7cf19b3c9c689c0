// What leave has cost each member, and what is left of it.

import { dayBlockMinutes } from '../../src/time/hours/dayBlocks';
import { approvedLeaveOf, type BlocksByDay } from '../../src/time/leave/approvedLeave';
import { leaveYearOfDay } from '../../src/time/leave/leaveDays';
import { type LeaveCharge, preferredPot } from '../../src/time/leave/leavePots';
import type { LeaveBalance, LeaveEntry, LeaveRequest, PricedDay, SickReport } from '../../src/time/records';
import { type CalendarDay, daysBetween, laterDay, shiftDay } from '../../src/vocabulary/dates/calendar';
import type { CommunityRecord } from '../communities/communityRecords';
import {
  type CompanyTime,
  carryPolicyOf,
  entitlementKey,
  memberTime,
  type StoredLeave,
  timeOf,
} from './companyTime';
import { type LeaveYearRecord, potsOf } from './leaveYears';

/** The hours that a member's approved leave holds, by day. */
export const coverOf = (time: CompanyTime, userId: string): BlocksByDay =>
  approvedLeaveOf(time.leaveRequests.filter((request) => request.userId === userId)).cover;

/** The last day of a sickness, as far as it is known today. */
export const lastSickDay = ({ fromDay, recoveredDay }: SickReport, today: CalendarDay): CalendarDay =>
  recoveredDay ? shiftDay(recoveredDay, -1) : laterDay(fromDay, today);

const sickOn = (time: CompanyTime, userId: string, day: CalendarDay, today: CalendarDay): boolean =>
  time.sickReports.some(
    (report) => report.userId === userId && report.fromDay <= day && day <= lastSickDay(report, today),
  );

/** The days of approved leave whose hours are given back because the member was sick. */
export function sickRefunds(time: CompanyTime, request: StoredLeave, today: CalendarDay): PricedDay[] {
  if (request.state !== 'approved') return [];
  return request.days.filter((day) => day.minutes > 0 && sickOn(time, request.userId, day.dayKey, today));
}

/** The hours given back, as the member sees them. Leave that is undone keeps those that it had got back by then. */
export function sickRefundedOf(
  time: CompanyTime,
  request: StoredLeave,
  today: CalendarDay,
): LeaveRequest['sickRefunded'] {
  if (request.state !== 'approved') return request.sickRefunded;
  const refunds = sickRefunds(time, request, today);
  return refunds.length > 0 ? refunds.map(({ dayKey, minutes }) => ({ dayKey, minutes })) : undefined;
}

const deducts = (time: CompanyTime, typeId: string): boolean =>
  time.leaveTypes.find((type) => type.id === typeId)?.deductsFromBalance !== false;

const inYear = (leaveYear: string) => (day: PricedDay) => leaveYearOfDay(day.dayKey) === leaveYear;
const minutesOf = (days: readonly PricedDay[]) => days.reduce((sum, day) => sum + day.minutes, 0);

function chargeIn(
  time: CompanyTime,
  request: StoredLeave,
  leaveYear: string,
  today: CalendarDay,
): LeaveCharge[] {
  const days = request.days.filter(inYear(leaveYear));
  const minutes = minutesOf(days) - minutesOf(sickRefunds(time, request, today).filter(inYear(leaveYear)));
  const [first] = days;
  if (!first || !deducts(time, request.typeId)) return [];
  return [
    { fromDay: first.dayKey, createdAt: request.createdAt, minutes, prefer: preferredPot(request.pot) },
  ];
}

/** `asked` is a request to include as if it were granted. */
function yearRecord(
  time: CompanyTime,
  userId: string,
  leaveYear: string,
  today: CalendarDay,
  asked?: StoredLeave,
): LeaveYearRecord {
  const entitlement = time.entitlements.get(entitlementKey(userId, leaveYear));
  const taken = time.leaveRequests.filter((r) => r.userId === userId && r.state === 'approved');
  return {
    entitlementMinutes: entitlement?.minutes ?? null,
    statutoryMinutes: entitlement?.statutoryMinutes,
    charges: [...taken, ...(asked ? [asked] : [])].flatMap((r) => chargeIn(time, r, leaveYear, today)),
    payouts: payoutsOf(time, userId, leaveYear),
  };
}

const payoutsOf = (time: CompanyTime, userId: string, leaveYear: string) =>
  time.payouts
    .filter((p) => p.userId === userId && leaveYearOfDay(p.dayKey) === leaveYear)
    .map(({ id, dayKey, minutes }) => ({ id, dayKey, minutes }));

function entriesOf(time: CompanyTime, userId: string, leaveYear: string, today: CalendarDay): LeaveEntry[] {
  const taken = time.leaveRequests.filter((r) => r.userId === userId && r.state === 'approved');
  return taken.flatMap((request) => {
    const entry = { typeId: request.typeId, deducts: deducts(time, request.typeId) };
    const cost = minutesOf(request.days.filter(inYear(leaveYear)));
    const refund = minutesOf(sickRefunds(time, request, today).filter(inYear(leaveYear)));
    return [
      ...(cost > 0 ? [{ ...entry, kind: 'leave', minutes: cost }] : []),
      ...(refund > 0 ? [{ ...entry, kind: 'sickRefund', minutes: -refund }] : []),
    ];
  });
}

function sickMinutes(company: CommunityRecord, userId: string, leaveYear: string, now: number): number {
  const { today, hoursOn } = memberTime(company, userId, now);
  const reports = timeOf(company).sickReports.filter((report) => report.userId === userId);
  const days = new Set(reports.flatMap((r) => daysBetween(r.fromDay, lastSickDay(r, today))));
  return [...days]
    .filter((day) => leaveYearOfDay(day) === leaveYear)
    .reduce((sum, day) => sum + dayBlockMinutes(hoursOn(day) ?? []), 0);
}

export function balanceOf(
  company: CommunityRecord,
  userId: string,
  leaveYear: string,
  now: number,
  asked?: StoredLeave,
): LeaveBalance {
  const time = timeOf(company);
  const { today } = memberTime(company, userId, now);
  const yearOf = (year: number) => yearRecord(time, userId, String(year), today, asked);
  const pots = potsOf(yearOf, Number(leaveYear), carryPolicyOf(company), today);
  const { entitlementMinutes } = pots.year;
  const usedMinutes = sickMinutes(company, userId, leaveYear, now);
  return {
    entitlementMinutes,
    usedMinutes: pots.takenMinutes,
    remainingMinutes: entitlementMinutes === null ? null : pots.totalRemainingMinutes,
    entries: entriesOf(time, userId, leaveYear, today),
    pots,
    payouts: payoutsOf(time, userId, leaveYear),
    sick: { usedMinutes, allowanceMinutes: time.sickAllowanceMinutes },
  };
}

const yearsOf = ({ fromDay, toDay }: Pick<StoredLeave, 'fromDay' | 'toDay'>): string[] => [
  ...new Set([fromDay, toDay].map(leaveYearOfDay)),
];

/** What the member would have left in each year that the request touches. */
export const balancesAfter = (company: CommunityRecord, request: StoredLeave, now: number) =>
  deducts(timeOf(company), request.typeId)
    ? yearsOf(request).map((leaveYear) => ({
        leaveYear,
        remainingMinutes: balanceOf(company, request.userId, leaveYear, now, {
          ...request,
          state: 'approved',
        }).remainingMinutes,
      }))
    : undefined;
