// A member's leave, year by year: what each year receives from the one before, and what is left of it.
import {
  expiryMonthsOf,
  LEAVE_CARRY_FIRST_FROM_YEAR,
  type LeaveCarryPolicy,
  leaveCarryExpiryDay,
} from '../../src/time/leave/leaveCarry';
import { type CarriedIn, type LeaveCharge, leavePots } from '../../src/time/leave/leavePots';
import { carryOut } from '../../src/time/leave/yearEnd';
import type { LeavePayout, LeavePots } from '../../src/time/records';
import { type CalendarDay, earlierDay } from '../../src/vocabulary/dates/calendar';

/** What is on record for one leave year. */
export interface LeaveYearRecord {
  readonly entitlementMinutes: number | null;
  readonly statutoryMinutes?: number | undefined;
  readonly charges: readonly LeaveCharge[];
  readonly payouts: readonly Pick<LeavePayout, 'dayKey' | 'minutes'>[];
}

export type LeaveYearOf = (leaveYear: number) => LeaveYearRecord;

interface Received {
  readonly carriedIn: CarriedIn | null;
  readonly notCarriedMinutes: number;
}

const firstOf = (year: number): CalendarDay => `${year}-01-01`;
const NOTHING: Received = { carriedIn: null, notCarriedMinutes: 0 };

/** The carried-over lots on a certain day: when each expires in this year, and whether it has. */
function asOf(carriedIn: CarriedIn, year: number, policy: LeaveCarryPolicy, day: CalendarDay): CarriedIn {
  const months = expiryMonthsOf(policy);
  const statutoryLapse = months === null ? null : leaveCarryExpiryDay(String(year), months);
  const lots = carriedIn.lots?.map((lot) => {
    const lapseDay = lot.kind === 'statutory' ? statutoryLapse : (lot.lapseDay ?? null);
    return { ...lot, lapseDay, passed: lapseDay !== null && lapseDay <= day };
  });
  return { ...carriedIn, ...(lots ? { lots } : {}) };
}

function received(yearOf: LeaveYearOf, year: number, policy: LeaveCarryPolicy, today: CalendarDay): Received {
  const before = year - 1;
  // Nothing is carried over from a year that hasn't ended.
  if (before < LEAVE_CARRY_FIRST_FROM_YEAR || today < firstOf(year)) return NOTHING;
  const closing = potsOf(yearOf, before, policy, today);
  if (policy.enabled) return { ...NOTHING, carriedIn: carryOut(closing, String(before), policy) };
  return { ...NOTHING, notCarriedMinutes: Math.max(0, closing.totalRemainingMinutes ?? 0) };
}

/** The pots of a leave year, as they stand today or stood at its end. */
export function potsOf(
  yearOf: LeaveYearOf,
  year: number,
  policy: LeaveCarryPolicy,
  today: CalendarDay,
): LeavePots {
  const { entitlementMinutes, statutoryMinutes, charges, payouts } = yearOf(year);
  const { carriedIn, notCarriedMinutes } = received(yearOf, year, policy, today);
  // A lot that expires with the year has expired on the first day of the next one, so it isn't carried over again.
  const day = earlierDay(today, firstOf(year + 1));
  const standing = carriedIn && asOf(carriedIn, year, policy, day);
  const options = { payouts, notCarriedMinutes, statutoryMinutes: statutoryMinutes ?? null };
  return leavePots(entitlementMinutes, standing, charges, 0, options);
}
