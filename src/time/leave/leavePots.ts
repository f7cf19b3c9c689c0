// The hours of a leave year in pots: the year's own, and those carried in, divided into lots by year and kind. Leave
// uses the lot that lapses first, payouts use extra hours first.
import { type CalendarDay, compareDays } from '../../vocabulary/dates/calendar';
import type { CarriedLotBalance, CarriedPot, LeavePayout, LeavePot, LeavePots } from '../records';

type LotKind = CarriedLotBalance['kind'];

/** Hours of one kind that one year left to the next. */
export interface CarriedLot {
  readonly kind: LotKind;
  /** Empty if the carried hours aren't divided into lots. */
  readonly fromYear: string;
  readonly minutes: number;
  /** The first day on which the hours can't be used any more; null: they never lapse. */
  readonly lapseDay?: CalendarDay | null;
  /** The lapse day has come. */
  readonly passed?: boolean;
}

export interface CarriedIn {
  /** Negative if more leave was taken than there was. */
  readonly inMinutes: number;
  /** The part of `inMinutes` above the cap, which wasn't carried over. */
  readonly cappedMinutes: number;
  readonly lots?: readonly CarriedLot[];
}

/** Leave taken in the year. */
export interface LeaveCharge {
  readonly fromDay?: CalendarDay;
  readonly createdAt: number;
  readonly minutes: number;
  readonly prefer: LeavePot;
}

/** Minutes taken from each pot. */
interface PotSplit {
  readonly carried: number;
  readonly year: number;
}

interface PotOptions {
  /** When carried hours lapse that aren't divided into lots. */
  readonly expiry?: { readonly day: CalendarDay | null; readonly passed: boolean };
  readonly payouts?: readonly (Pick<LeavePayout, 'minutes'> & Partial<Pick<LeavePayout, 'dayKey'>>)[];
  /** The part of the entitlement that the law grants. */
  readonly statutoryMinutes?: number | null;
  readonly notCarriedMinutes?: number;
}

export const preferredPot = (choice: unknown): LeavePot => (choice === 'year' ? 'year' : 'carried');

/** Takes from the preferred pot first, then from the other; what neither holds overdraws the year's. */
function splitLeaveCharge(
  minutes: number,
  prefer: LeavePot,
  room: { readonly carried: number; readonly year: number | null },
): PotSplit {
  const all = Math.max(0, minutes);
  const carriedRoom = Math.max(0, room.carried);
  const yearRoom = Math.max(0, room.year ?? 0);
  const carried = Math.min(carriedRoom, prefer === 'carried' ? all : Math.max(0, all - yearRoom));
  return { carried, year: all - carried };
}

/** Whether hours that lapse on `lapseDay` (null: never) can be used on `day`. */
export const lotUsableOn = (
  lapseDay: CalendarDay | null | undefined,
  day: CalendarDay | undefined,
): boolean => !lapseDay || !day || lapseDay > day;

interface OpenLot {
  readonly kind: LotKind;
  readonly fromYear: string;
  readonly minutes: number;
  readonly lapseDay: CalendarDay | null;
  readonly passed: boolean;
  taken: number;
  paid: number;
}

/** Sorts by lapse day, earliest first; hours that never lapse come last. */
export const byLapseDay = (a: CalendarDay | null, b: CalendarDay | null): number =>
  a && b ? compareDays(a, b) : Number(!a) - Number(!b);
const extraLast = (a: OpenLot, b: OpenLot) => Number(a.kind === 'extra') - Number(b.kind === 'extra');
const leaveOrder = (a: OpenLot, b: OpenLot): number =>
  byLapseDay(a.lapseDay, b.lapseDay) || extraLast(a, b) || compareDays(a.fromYear, b.fromYear);
const payoutOrder = (a: OpenLot, b: OpenLot): number => extraLast(b, a) || leaveOrder(a, b);

const leftIn = ({ minutes, taken, paid }: OpenLot): number => minutes - taken - paid;
const sumOf = <T>(items: readonly T[], minutesOf: (item: T) => number): number =>
  items.reduce((sum, item) => sum + minutesOf(item), 0);

/** Takes up to `minutes` from the lots in their order; returns what they couldn't cover. */
function draw(lots: readonly OpenLot[], minutes: number, as: 'taken' | 'paid'): number {
  let rest = minutes;
  for (const lot of lots) {
    const drawn = Math.min(rest, Math.max(0, leftIn(lot)));
    lot[as] += drawn;
    rest -= drawn;
  }
  return rest;
}

function openLots(carriedIn: CarriedIn | null, net: number, expiry: PotOptions['expiry']): OpenLot[] {
  const single: CarriedLot = { kind: 'statutory', fromYear: '', minutes: net, lapseDay: expiry?.day ?? null };
  const lots = carriedIn?.lots ?? [{ ...single, passed: expiry?.passed ?? false }];
  return lots
    .filter((lot) => lot.minutes > 0)
    .map((lot) => ({
      ...lot,
      lapseDay: lot.lapseDay ?? null,
      passed: lot.passed ?? false,
      taken: 0,
      paid: 0,
    }));
}

function balanceOf(lot: OpenLot): CarriedLotBalance {
  const remaining = leftIn(lot);
  const lapsing = lot.lapseDay ? Math.max(0, remaining) : 0;
  const expiredMinutes = lot.passed ? lapsing : 0;
  return {
    kind: lot.kind,
    fromYear: lot.fromYear,
    inMinutes: lot.minutes,
    takenMinutes: lot.taken,
    paidOutMinutes: lot.paid,
    expiresOn: lot.lapseDay,
    expiredMinutes,
    atRiskMinutes: lapsing - expiredMinutes,
    remainingMinutes: remaining - expiredMinutes,
  };
}

/** The next day on which carried hours lapse, or else the last one on which some did. */
function expiryOf(lots: readonly CarriedLotBalance[], fallback: CalendarDay | null) {
  const daysOf = (minutes: 'atRiskMinutes' | 'expiredMinutes') =>
    lots.flatMap((lot) => (lot.expiresOn && lot[minutes] > 0 ? [lot.expiresOn] : [])).sort();
  const riskDay = daysOf('atRiskMinutes')[0];
  if (riskDay) {
    const lapsing = lots.filter((lot) => lot.expiresOn === riskDay);
    return { expiresOn: riskDay, atRiskMinutes: sumOf(lapsing, (lot) => lot.atRiskMinutes) };
  }
  const [only, second] = lots;
  let expiresOn: CalendarDay | null = null;
  if (!lots.some((lot) => lot.remainingMinutes > 0)) {
    expiresOn = daysOf('expiredMinutes').at(-1) ?? (second ? null : only ? only.expiresOn : fallback);
  }
  return { expiresOn, atRiskMinutes: 0 };
}

/** Spreads what was taken and paid out in a leave year over the hours carried in and the year's own. */
export function leavePots(
  entitlementMinutes: number | null,
  carriedIn: CarriedIn | null,
  charges: readonly LeaveCharge[],
  takenBefore = 0,
  options: PotOptions = {},
): LeavePots {
  const { inMinutes = 0, cappedMinutes = 0 } = carriedIn ?? {};
  const net = inMinutes - cappedMinutes;
  const lots = openLots(carriedIn, net, options.expiry);
  const usableOn = (day: CalendarDay | undefined) => lots.filter((lot) => lotUsableOn(lot.lapseDay, day));
  let yearTaken = takenBefore;
  let yearPaid = 0;

  const payouts = (options.payouts ?? []).filter((payout) => payout.minutes > 0);
  for (const { dayKey, minutes } of [...payouts].sort((a, b) =>
    compareDays(a.dayKey ?? '', b.dayKey ?? ''),
  )) {
    yearPaid += draw(usableOn(dayKey).sort(payoutOrder), minutes, 'paid');
  }
  const inTurn = (a: LeaveCharge, b: LeaveCharge) =>
    compareDays(a.fromDay ?? '', b.fromDay ?? '') || a.createdAt - b.createdAt;
  for (const { fromDay, minutes, prefer } of charges.filter((c) => c.minutes > 0).sort(inTurn)) {
    const usable = usableOn(fromDay).sort(leaveOrder);
    const year = entitlementMinutes === null ? null : entitlementMinutes - yearTaken - yearPaid;
    const split = splitLeaveCharge(minutes, prefer, { carried: sumOf(usable, leftIn), year });
    draw(usable, split.carried, 'taken');
    yearTaken += split.year;
  }

  const yearUsed = yearTaken + yearPaid;
  const remainingMinutes = entitlementMinutes === null ? null : entitlementMinutes - yearUsed;
  const balances = lots.map(balanceOf);
  const lotsTaken = sumOf(lots, (lot) => lot.taken);
  const paidOutMinutes = sumOf(lots, (lot) => lot.paid) + yearPaid;
  const carried: CarriedPot | null =
    inMinutes !== 0 || cappedMinutes !== 0 || paidOutMinutes > 0
      ? {
          inMinutes,
          cappedMinutes,
          takenMinutes: lotsTaken,
          paidOutMinutes,
          expiredMinutes: sumOf(balances, (lot) => lot.expiredMinutes),
          ...expiryOf(balances, options.expiry?.day ?? null),
          remainingMinutes: sumOf(balances, (lot) => lot.remainingMinutes) - Math.max(0, -net),
          ...(carriedIn?.lots ? { lots: balances } : {}),
        }
      : null;
  return {
    takenMinutes: yearTaken + lotsTaken,
    year: {
      entitlementMinutes,
      takenMinutes: yearTaken,
      remainingMinutes,
      ...statutoryPart(entitlementMinutes, options.statutoryMinutes, yearUsed),
    },
    carried,
    totalRemainingMinutes: carried
      ? carried.remainingMinutes + (remainingMinutes ?? -yearUsed)
      : remainingMinutes,
    ...((options.notCarriedMinutes ?? 0) > 0
      ? { notCarriedMinutes: options.notCarriedMinutes as number }
      : {}),
  };
}

function statutoryPart(entitlement: number | null, statutory: number | null | undefined, yearUsed: number) {
  if (entitlement === null || typeof statutory !== 'number') return {};
  const statutoryMinutes = Math.min(Math.max(0, statutory), Math.max(0, entitlement));
  return { statutoryMinutes, statutoryRemainingMinutes: Math.max(0, statutoryMinutes - yearUsed) };
}

/** The minutes of carried hours that can be used on a day. */
export function carriedRoomOn({ carried }: Pick<LeavePots, 'carried'>, day?: CalendarDay): number {
  if (!carried) return 0;
  const lots = carried.lots ?? [carried];
  return sumOf(
    lots.filter((lot) => lotUsableOn(lot.expiresOn, day)),
    (lot) => Math.max(0, lot.remainingMinutes),
  );
}

/** The pots from which a new request would be taken. */
export const splitForPots = (
  minutes: number,
  prefer: LeavePot,
  pots: LeavePots,
  day?: CalendarDay,
): PotSplit =>
  splitLeaveCharge(minutes, prefer, { carried: carriedRoomOn(pots, day), year: pots.year.remainingMinutes });
