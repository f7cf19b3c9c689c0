// What one leave year passes on to the next. No screen uses this yet.
import { compareDays } from '../../vocabulary/dates/calendar';
import type { CarriedLotBalance, LeavePots } from '../records';
import { type LeaveCarryPolicy, leaveLotLapseDay } from './leaveCarry';
import { byLapseDay, type CarriedIn, type CarriedLot } from './leavePots';

type Terms = Pick<LeaveCarryPolicy, 'deficit' | 'capMinutes' | 'extraExpiryMonths'>;

const aboveCap = (minutes: number, { capMinutes }: Terms): number =>
  capMinutes === null ? 0 : Math.max(0, minutes - capMinutes);

/** For leave that isn't divided into lots. */
export function carryTarget(leftover: number | null, policy: Terms): CarriedIn {
  if (!leftover || (leftover < 0 && !policy.deficit)) return { inMinutes: 0, cappedMinutes: 0 };
  return { inMinutes: leftover, cappedMinutes: leftover < 0 ? 0 : aboveCap(leftover, policy) };
}

const NOTHING: CarriedIn = { inMinutes: 0, cappedMinutes: 0, lots: [] };
const total = (lots: readonly { readonly minutes: number }[]) =>
  lots.reduce((sum, lot) => sum + lot.minutes, 0);

/** Takes minutes off the lots in their order, each giving no more than it holds. */
function lessen(lots: readonly CarriedLot[], minutes: number): CarriedLot[] {
  let rest = minutes;
  return lots.map((lot) => {
    const gone = Math.min(rest, lot.minutes);
    rest -= gone;
    return { ...lot, minutes: lot.minutes - gone };
  });
}

const inTurn = (a: CarriedLot, b: CarriedLot): number =>
  byLapseDay(a.lapseDay ?? null, b.lapseDay ?? null) || compareDays(a.fromYear, b.fromYear);

function oldLots({
  carried,
}: LeavePots): Pick<CarriedLotBalance, 'kind' | 'fromYear' | 'remainingMinutes' | 'expiresOn'>[] {
  const single = { kind: 'statutory', fromYear: '', expiresOn: null } as const;
  const lots = carried?.lots ?? [{ ...single, remainingMinutes: carried?.remainingMinutes ?? 0 }];
  return lots.filter((lot) => lot.remainingMinutes > 0);
}

/**
 * The lots carried into the next year. Statutory hours become one lot, whose lapse day is set in that year; extra hours
 * keep theirs. A shortfall reduces the statutory lot first, the cap reduces it last.
 */
export function carryOut(pots: LeavePots, leaveYear: string, policy: Terms): CarriedIn {
  if (!pots.totalRemainingMinutes) return NOTHING;
  const carriedRest = pots.carried?.remainingMinutes ?? 0;
  const yearRest = pots.totalRemainingMinutes - carriedRest;
  const old = oldLots(pots);
  const oldMinutes = old.reduce((sum, lot) => sum + lot.remainingMinutes, 0);
  const shortfall = Math.max(0, oldMinutes - carriedRest) + Math.max(0, -yearRest);

  const yearLeft = Math.max(0, yearRest);
  const statutoryLeft = Math.min(pots.year.statutoryRemainingMinutes ?? yearLeft, yearLeft);
  const minutesOf = (kept: (lot: (typeof old)[number]) => boolean) =>
    old.filter(kept).reduce((sum, lot) => sum + lot.remainingMinutes, 0);
  const months = policy.extraExpiryMonths ?? null;
  const statutory: CarriedLot = {
    kind: 'statutory',
    fromYear: leaveYear,
    minutes: statutoryLeft + minutesOf((lot) => lot.kind === 'statutory'),
  };
  const fresh: CarriedLot = {
    kind: 'extra',
    fromYear: leaveYear,
    minutes: yearLeft - statutoryLeft + minutesOf((lot) => lot.kind === 'extra' && !lot.expiresOn),
    lapseDay: months === null ? null : leaveLotLapseDay(leaveYear, months),
  };
  const lapsing = old
    .filter((lot) => lot.kind === 'extra' && lot.expiresOn)
    .map(({ fromYear, remainingMinutes, expiresOn }): CarriedLot => {
      return { kind: 'extra', fromYear, minutes: remainingMinutes, lapseDay: expiresOn };
    });
  const extras = [...lapsing, fresh].sort(inTurn);

  const held = [statutory, ...extras];
  const unpaid = shortfall - total(held);
  if (unpaid > 0) return policy.deficit ? { ...NOTHING, inMinutes: -unpaid } : NOTHING;
  const [statutoryRest, ...extraRest] = lessen(held, shortfall) as [CarriedLot, ...CarriedLot[]];
  const inMinutes = total([statutoryRest, ...extraRest]);
  const cappedMinutes = aboveCap(inMinutes, policy);
  const capped = lessen([...extraRest, statutoryRest], cappedMinutes);
  const lots = [...capped.slice(-1), ...capped.slice(0, -1)].filter((lot) => lot.minutes > 0);
  return { inMinutes, cappedMinutes, lots };
}
