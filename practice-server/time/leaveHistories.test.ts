// Random years of leave, reckoned twice: by the rules, and hour by hour with nothing but a list of hours.
// LEAVE_HISTORIES=10000 npx vitest run practice-server/time/leaveHistories.test.ts
import { expect, test } from 'vitest';
import { pick, seededDice } from '../../src/platform/doubles/dice';
import type { DayBlocks } from '../../src/time/hours/dayBlocks';
import type { LeaveCarryPolicy } from '../../src/time/leave/leaveCarry';
import {
  leaveCollides,
  leaveHeldBlocks,
  leaveKeptBlocks,
  leaveTakenBlocks,
  priceLeave,
} from '../../src/time/leave/leaveDays';
import type { CarriedLotBalance, LeavePot, LeavePots } from '../../src/time/records';
import { calendarDayOf } from '../../src/vocabulary/dates/calendar';
import { type LeaveYearRecord, potsOf } from './leaveYears';

const HISTORIES = Number(process.env.LEAVE_HISTORIES ?? 200);
const SEED = Number(process.env.LEAVE_SEED ?? 16);
const FIRST = 2026;
const YEARS = 5;
const NEVER = '9999-99-99';

interface Hour {
  readonly extra: boolean;
  readonly from: number;
  readonly lapse: string;
}
interface History {
  readonly policy: LeaveCarryPolicy;
  readonly years: readonly LeaveYearRecord[];
  /** All minutes of the history are multiples of this. */
  readonly unit: number;
}

const roll = seededDice(SEED);
const upTo = (most: number) => roll(most + 1);
const maybe = <T>(value: T): T | null => (upTo(2) === 0 ? null : value);
const times = <T>(count: number, make: () => T): T[] => Array.from({ length: count }, make);

function randomHistory(): History {
  const unit = 1 + upTo(240);
  const dayIn = (year: number) => calendarDayOf(year, 1 + upTo(11), 1 + upTo(2));
  const years = Array.from({ length: YEARS }, (_, i) => ({
    entitlementMinutes: upTo(9) === 0 ? null : upTo(20) * unit,
    ...(upTo(1) ? { statutoryMinutes: upTo(24) * unit } : {}),
    charges: times(upTo(5), () => ({
      fromDay: dayIn(FIRST + i),
      createdAt: upTo(3),
      minutes: upTo(8) * unit,
      prefer: pick<LeavePot>(roll, ['carried', 'year']),
    })),
    payouts: times(upTo(2), () => ({ dayKey: dayIn(FIRST + i), minutes: upTo(6) * unit })),
  }));
  const policy = {
    enabled: true,
    deficit: upTo(1) === 1,
    capMinutes: maybe(upTo(30) * unit),
    expiryMonths: maybe(1 + upTo(11)),
    extraExpiryMonths: maybe(1 + upTo(40)),
  };
  return { unit, years, policy };
}

/** Removes the usable hour that comes first by its key. */
function takeFirst(hours: Hour[], usable: (hour: Hour) => boolean, keys: (hour: Hour) => string): boolean {
  let best = -1;
  for (const [i, hour] of hours.entries()) {
    if (usable(hour) && (best < 0 || keys(hour) < keys(hours[best]!))) best = i;
  }
  if (best >= 0) hours.splice(best, 1);
  return best >= 0;
}

const firstOfMonth = (year: number, months: number) => {
  const date = new Date(Date.UTC(year, months, 1));
  return date.toISOString().slice(0, 10);
};
const leaveKeys = (h: Hour) => `${h.lapse}${Number(h.extra)}${h.from}`;
const payoutKeys = (h: Hour) => `${Number(!h.extra)}${leaveKeys(h)}`;

/** Each year's hours left at its end by kind, and what is owed, calculated one unit at a time. */
function plainly({ policy, years, unit }: History) {
  let hours: Hour[] = [];
  let owed = 0;
  let capped = 0;
  return years.map((record, i) => {
    const year = FIRST + i;
    const carriedIn = hours.length * unit;
    const entitled = (record.entitlementMinutes ?? 0) / unit;
    let used = 0;
    let taken = 0;
    const inOrder = <T extends object>(items: readonly T[], key: (item: T) => string) =>
      [...items].sort((a, b) => (key(a) < key(b) ? -1 : key(a) > key(b) ? 1 : 0));
    for (const payout of inOrder(record.payouts, (p) => p.dayKey)) {
      for (let n = 0; n < payout.minutes / unit; n++)
        if (!takeFirst(hours, (h) => h.lapse > payout.dayKey, payoutKeys)) used++;
    }
    for (const charge of inOrder(record.charges, (c) => `${c.fromDay}${c.createdAt}`)) {
      const fromLot = () => takeFirst(hours, (h) => h.lapse > charge.fromDay!, leaveKeys);
      for (let n = 0; n < charge.minutes / unit; n++) {
        const yearFirst = charge.prefer === 'year' && used < entitled;
        if (!yearFirst && fromLot()) continue;
        used++;
        taken++;
      }
    }
    const lapsed = hours.filter((h) => h.lapse <= `${year + 1}-01-01`).length;
    hours = hours.filter((h) => h.lapse > `${year + 1}-01-01`);
    // Without an entitlement, hours carried in or a payout there is no account that could be overdrawn.
    const noAccount =
      record.entitlementMinutes === null &&
      !record.payouts.some((p) => p.minutes) &&
      carriedIn + owed + capped === 0;
    const own = noAccount ? 0 : entitled - used;
    const result = {
      carriedIn,
      taken: taken * unit,
      lapsed: lapsed * unit,
      left: (hours.length - owed + own) * unit,
    };

    // The year end.
    const statutory = record.entitlementMinutes === null ? undefined : record.statutoryMinutes;
    const legal = Math.max(0, Math.min((statutory ?? Infinity) / unit, entitled) - used);
    for (let n = 0; n < own; n++) hours.push({ extra: n >= legal, from: year, lapse: 'new' });
    const carryLapse = policy.expiryMonths ? firstOfMonth(year + 1, policy.expiryMonths) : NEVER;
    const extraLapse = policy.extraExpiryMonths ? firstOfMonth(year + 1, policy.extraExpiryMonths) : NEVER;
    hours = hours.map((h) => {
      if (!h.extra) return { extra: false, from: year, lapse: carryLapse };
      return h.lapse === 'new' || h.lapse === NEVER ? { extra: true, from: year, lapse: extraLapse } : h;
    });
    owed += Math.max(0, -own);
    while (
      owed > 0 &&
      takeFirst(
        hours,
        () => true,
        (h) => `${Number(h.extra)}${h.lapse}${h.from}`,
      )
    )
      owed--;
    if (!policy.deficit) owed = 0;
    const cap = policy.capMinutes === null ? Infinity : policy.capMinutes / unit;
    capped = Math.max(0, hours.length - cap);
    while (hours.length > cap)
      takeFirst(
        hours,
        () => true,
        (h) => `${Number(!h.extra)}${h.lapse}${h.from}`,
      );
    return result;
  });
}

const sum = (lots: readonly CarriedLotBalance[], field: keyof CarriedLotBalance) =>
  lots.reduce((all, lot) => all + Number(lot[field]), 0);

/** Checks that all minutes of the year were taken, paid out, expired or are left. */
function expectBalanced({ carried, year, totalRemainingMinutes, takenMinutes }: LeavePots) {
  const lots = carried?.lots ?? [];
  for (const lot of lots) {
    const parts = [lot.takenMinutes, lot.paidOutMinutes, lot.expiredMinutes, lot.remainingMinutes];
    expect(Math.min(...parts)).toBeGreaterThanOrEqual(0);
    expect(parts.reduce((a, b) => a + b)).toBe(lot.inMinutes);
  }
  const received = carried ? carried.inMinutes - carried.cappedMinutes : 0;
  const gone = takenMinutes + (carried?.paidOutMinutes ?? 0) + (carried?.expiredMinutes ?? 0);
  const left = totalRemainingMinutes ?? -gone;
  expect(received + (year.entitlementMinutes ?? 0)).toBe(gone + left);
}

test(`${HISTORIES} histories of leave come out the same hour by hour`, () => {
  for (let n = 0; n < HISTORIES; n++) {
    const history = randomHistory();
    const plain = plainly(history);
    const reckoned = history.years.map((_, i) => {
      const pots = potsOf((y) => history.years[y - FIRST]!, FIRST + i, history.policy, '2099-01-01');
      expectBalanced(pots);
      const lots = pots.carried?.lots ?? [];
      return {
        carriedIn: sum(lots, 'inMinutes'),
        taken: pots.year.takenMinutes,
        lapsed: sum(lots, 'expiredMinutes'),
        left: pots.totalRemainingMinutes ?? 0,
      };
    });
    expect(reckoned, JSON.stringify(history)).toEqual(plain);
  }
});

test(`${HISTORIES} days of leave cost what is worked in them minute by minute`, () => {
  const minutesOf = (blocks: DayBlocks) =>
    new Set(blocks.flatMap((b) => Array.from({ length: b.minutes }, (_, i) => b.startMinute + i)));
  const listed = (minutes: ReadonlySet<number>) => [...minutes].sort((a, b) => a - b);
  for (let n = 0; n < HISTORIES; n++) {
    let at = 0;
    const blocks = times(upTo(4), () => {
      const startMinute = at + upTo(200);
      at = startMinute + 1 + upTo(150);
      return { startMinute, minutes: at - startMinute };
    });
    const spanOf = () => {
      const startMinute = upTo(1400);
      return { startMinute, endMinute: startMinute + 1 + upTo(1439 - startMinute) };
    };
    const span = upTo(2) ? spanOf() : undefined;
    const other = spanOf();
    const priced = priceLeave(['2026-03-29'], () => blocks, span);
    if (priced.unpriceable !== undefined) throw new Error('the day has hours');
    const [day] = priced.days;
    const within = (m: number, s = span) => !s || (m >= s.startMinute && m < s.endMinute);
    const worked = listed(minutesOf(blocks));
    const taken = worked.filter((m) => within(m));
    expect(priced.minutes).toBe(taken.length);
    expect(listed(minutesOf(leaveTakenBlocks(day!)))).toEqual(taken);
    expect(listed(minutesOf(leaveKeptBlocks(day!)))).toEqual(span ? worked.filter((m) => !within(m)) : []);
    const overlap =
      taken.length > 0 &&
      Array.from({ length: 1440 }, (_, m) => m).some((m) => within(m) && within(m, other));
    expect(leaveCollides(leaveHeldBlocks(day!), other)).toBe(overlap);
  }
});
