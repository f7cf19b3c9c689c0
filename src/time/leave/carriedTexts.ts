// Texts about the hours carried into a leave year.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { formatMinutes } from '../hours/durations';
import type { CarriedLotBalance, LeavePots } from '../records';
import { leaveCarryExpiryLabel } from './leaveCarry';
import { carriedRoomOn, lotUsableOn } from './leavePots';

/** One line of the leave statement. */
export interface LeaveStatementLine {
  readonly what: string;
  readonly day: CalendarDay | null;
  /** Null for a figure that isn't set. */
  readonly minutes: number | null;
}

export interface CarriedLotRow {
  readonly key: string;
  readonly label: string;
  /** The hours left; null for a lot that has lapsed. */
  readonly minutes: number | null;
  readonly note: string | null;
  readonly value: string;
  readonly csv: LeaveStatementLine;
}

type Pots = LeavePots | null | undefined;
type Lapsing = 'atRiskMinutes' | 'expiredMinutes';

export const yearBefore = (leaveYear: string): string => String(Number(leaveYear) - 1);

/** Carried hours that the server doesn't divide into lots count as a single one. */
const lotsOf = (pots: Pots) => {
  const carried = pots?.carried;
  return carried ? (carried.lots ?? [carried]) : [];
};
const sum = (lots: readonly Pick<CarriedLotBalance, Lapsing>[], minutes: Lapsing) =>
  lots.reduce((all, lot) => all + (lot[minutes] ?? 0), 0);

/** If all carried hours lapse before leave on `day` could use them: the last of their lapse days. Otherwise null. */
export function carriedClosedBy(pots: LeavePots, day: CalendarDay): CalendarDay | null {
  if (carriedRoomOn(pots, day) > 0) return null;
  const lapsed = lotsOf(pots).flatMap(({ remainingMinutes, expiresOn }) =>
    remainingMinutes > 0 && expiresOn && !lotUsableOn(expiresOn, day) ? [expiresOn] : [],
  );
  return lapsed.sort().at(-1) ?? null;
}

/** Minutes of carried hours that will have lapsed unused by `day`. */
export function carriedLapsingBy(pots: LeavePots, day: CalendarDay): number {
  const lapsed = lotsOf(pots).filter(({ expiresOn }) => !lotUsableOn(expiresOn, day));
  return sum(lapsed, 'atRiskMinutes');
}

/** When leave began, and the day on which it is undone. */
export interface UndoneLeave {
  readonly fromDay: CalendarDay;
  readonly undoneOn: CalendarDay;
}

/** Whether leave may have used carried hours that had lapsed when it was undone. */
export const mayHaveLapsed = (pots: Pots, { fromDay, undoneOn }: UndoneLeave): boolean =>
  lotsOf(pots).some(({ expiresOn }) => lotUsableOn(expiresOn, fromDay) && !lotUsableOn(expiresOn, undoneOn));

function lotRow(lot: CarriedLotBalance, leaveYear: string): CarriedLotRow[] {
  const { kind, fromYear, remainingMinutes, expiresOn, atRiskMinutes, expiredMinutes } = lot;
  const key = `${kind}:${fromYear}`;
  const label = `${kind === 'statutory' ? 'Statutory' : 'Extra'} hours from ${fromYear}`;
  const lapse = expiresOn && leaveCarryExpiryLabel(expiresOn, leaveYear);
  if (remainingMinutes > 0) {
    const note = lapse && atRiskMinutes > 0 ? `expires on ${lapse}` : null;
    const what = `${label} — left${note ? ` (${note})` : ''}`;
    const csv = { what, day: null, minutes: remainingMinutes };
    return [
      { key, label, minutes: remainingMinutes, note, value: `${formatMinutes(remainingMinutes)} left`, csv },
    ];
  }
  if (!lapse || expiredMinutes <= 0) return [];
  const csv = { what: `${label} — expired`, day: expiresOn, minutes: expiredMinutes };
  const value = `${formatMinutes(expiredMinutes)} expired on ${lapse}`;
  return [{ key, label, minutes: null, note: null, value, csv }];
}

/** A single statutory lot gets no row of its own: the line about carried hours says it all. */
export function carriedLotRows(pots: LeavePots, leaveYear: string): CarriedLotRow[] {
  const lots = pots.carried?.lots ?? [];
  const plain = lots.length < 2 && lots.every((lot) => lot.kind !== 'extra');
  return plain ? [] : lots.flatMap((lot) => lotRow(lot, leaveYear));
}

/** Which carried hours lapse next, or else which lapsed last. */
export function describeCarriedExpiry(pots: LeavePots, leaveYear: string): string | null {
  const lots = lotsOf(pots);
  const told = (day: CalendarDay, minutes: Lapsing, words: string) => {
    const lapsing = lots.filter((lot) => lot.expiresOn === day);
    return `${formatMinutes(sum(lapsing, minutes))} ${words} on ${leaveCarryExpiryLabel(day, leaveYear)}`;
  };
  const daysOf = (minutes: Lapsing) =>
    lots.flatMap((lot) => (lot.expiresOn && lot[minutes] > 0 ? [lot.expiresOn] : [])).sort();
  const next = daysOf('atRiskMinutes')[0];
  if (next) return told(next, 'atRiskMinutes', 'of it expires');
  const last = daysOf('expiredMinutes').at(-1);
  return last ? told(last, 'expiredMinutes', 'expired') : null;
}

export function describeCarriedPot({ carried }: LeavePots, leaveYear: string): string | null {
  if (!carried) return null;
  const net = carried.inMinutes - carried.cappedMinutes;
  const words = `${formatMinutes(net)} ${net < 0 ? 'over' : 'carried'} from ${yearBefore(leaveYear)}`;
  return carried.cappedMinutes > 0
    ? `${words} (${formatMinutes(carried.cappedMinutes)} over the cap didn’t carry)`
    : words;
}

export function entitlementSplitOf(pots: Pots): { statutoryMinutes: number; extraMinutes: number } | null {
  const { statutoryMinutes, entitlementMinutes } = pots?.year ?? {};
  if (statutoryMinutes === undefined || entitlementMinutes == null) return null;
  return { statutoryMinutes, extraMinutes: Math.max(0, entitlementMinutes - statutoryMinutes) };
}

export function describeEntitlementSplit(pots: Pots): string | null {
  const split = entitlementSplitOf(pots);
  if (!split) return null;
  if (split.extraMinutes === 0) return 'all of it statutory';
  if (split.statutoryMinutes === 0) return 'all of it extra';
  return `of which ${formatMinutes(split.statutoryMinutes)} statutory, ${formatMinutes(split.extraMinutes)} extra`;
}

export function describeNotCarried(
  pots: Pots,
  leaveYear: string,
): { sentence: string; label: string; minutes: number } | null {
  const minutes = pots?.notCarriedMinutes ?? 0;
  if (minutes <= 0) return null;
  const year = yearBefore(leaveYear);
  return {
    sentence: `${year}’s ${formatMinutes(minutes)} were not carried over.`,
    label: `Left over from ${year} — not carried over`,
    minutes,
  };
}
