import { expect, test } from 'vitest';
import type { LeavePots } from '../records';
import {
  carriedClosedBy,
  carriedLapsingBy,
  carriedLotRows,
  describeCarriedExpiry,
  describeCarriedPot,
  describeEntitlementSplit,
  describeNotCarried,
  mayHaveLapsed,
} from './carriedTexts';
import {
  DEFAULT_LEAVE_CARRY_POLICY,
  describeLeaveCarryPolicy,
  leaveCarryExpiryDay,
  leaveLotLapseDay,
  parseLeaveCarryPolicy,
  serializeLeaveCarryPolicy,
} from './leaveCarry';
import { type CarriedLot, leavePots, splitForPots } from './leavePots';
import { statementCsvLines } from './leaveStatement';
import { carryOut, carryTarget } from './yearEnd';

const policy = DEFAULT_LEAVE_CARRY_POLICY;

test.each([
  ['', policy],
  ['null', policy],
  ['{', policy],
  ['{"enabled":"true","deficit":true}', policy],
  ['{"enabled":true,"deficit":true,"capMinutes":120001}', policy],
  ['{"enabled":true,"deficit":true,"expiryMonths":13}', policy],
  ['{"enabled":false,"deficit":true,"capMinutes":0,"more":1}', { ...policy, enabled: false, capMinutes: 0 }],
])('a carry-over policy stored as %s', (text, read) => {
  expect(parseLeaveCarryPolicy(text)).toEqual(read);
});

test('a carry-over policy is stored and described, with its expiry days', () => {
  expect(serializeLeaveCarryPolicy({ enabled: true, deficit: true, capMinutes: null })).toBeNull();
  const stored =
    '{"enabled":true,"deficit":true,"capMinutes":null,"expiryMonths":null,"extraExpiryMonths":24}';
  expect(serializeLeaveCarryPolicy({ extraExpiryMonths: 24, ...policy })).toBe(stored);
  expect(
    describeLeaveCarryPolicy({ ...policy, capMinutes: 2400, expiryMonths: 3, extraExpiryMonths: 18 }),
  ).toBe(
    'leftover leave carries, a deficit carries, at most 40h, carried hours expire on 1 April, extra hours expire after 18 months',
  );
  expect([leaveCarryExpiryDay('2027', 6), leaveCarryExpiryDay('2027', 12)]).toEqual([
    '2027-07-01',
    '2028-01-01',
  ]);
  expect([6, 12, 18, 120].map((months) => leaveLotLapseDay('2026', months))).toEqual([
    '2027-07-01',
    '2028-01-01',
    '2028-07-01',
    '2037-01-01',
  ]);
});

const statutory: CarriedLot = { kind: 'statutory', fromYear: '2026', minutes: 2400, lapseDay: '2027-07-01' };
const extra: CarriedLot = { kind: 'extra', fromYear: '2026', minutes: 960, lapseDay: null };
const carrying = (lots: readonly CarriedLot[], cappedMinutes = 0) => ({
  inMinutes: lots.reduce((sum, lot) => sum + lot.minutes, cappedMinutes),
  cappedMinutes,
  lots,
});

test('leave comes from the lot that lapses first, a payout from the extra hours', () => {
  const charges = [{ fromDay: '2027-03-01', createdAt: 1, minutes: 1440, prefer: 'carried' as const }];
  const payouts = [{ dayKey: '2027-02-01', minutes: 480 }];
  const pots = leavePots(9600, carrying([statutory, extra]), charges, 0, { payouts });
  expect(pots.carried).toMatchObject({ expiresOn: '2027-07-01', atRiskMinutes: 960, remainingMinutes: 1440 });
  expect(pots.carried?.lots?.map((lot) => lot.remainingMinutes)).toEqual([960, 480]);
  expect([pots.takenMinutes, pots.totalRemainingMinutes]).toEqual([1440, 11040]);
  // On its lapse day a lot can no longer be used.
  expect(splitForPots(1000, 'carried', pots, '2027-06-30')).toEqual({ carried: 1000, year: 0 });
  expect(splitForPots(1000, 'carried', pots, '2027-07-01')).toEqual({ carried: 480, year: 520 });
  expect(splitForPots(1000, 'year', pots, '2027-07-01')).toEqual({ carried: 0, year: 1000 });
});

test('the carry-over cap cuts the extra hours first, and a shortfall is carried on or forgiven', () => {
  const full = leavePots(2000, carrying([{ ...statutory, lapseDay: null }, extra]), []);
  expect(carryOut(full, '2027', { ...policy, capMinutes: 4000 })).toEqual({
    inMinutes: 5360,
    cappedMinutes: 1360,
    lots: [{ kind: 'statutory', fromYear: '2027', minutes: 4000 }],
  });
  const short = leavePots(400, { inMinutes: -600, cappedMinutes: 0, lots: [] }, []);
  const outcome = (deficit: boolean) => carryOut(short, '2027', { ...policy, deficit }).inMinutes;
  expect([outcome(true), outcome(false)]).toEqual([-200, 0]);
  expect(carryTarget(3000, { ...policy, capMinutes: 2400 })).toEqual({ inMinutes: 3000, cappedMinutes: 600 });
  expect(carryTarget(-300, { ...policy, deficit: false }).inMinutes).toBe(0);
});

test('lapsed hours are shown as such, and aren’t offered for later days', () => {
  const april = { ...statutory, fromYear: '2025', lapseDay: '2027-04-01', minutes: 60 };
  const both = leavePots(2400, carrying([april, statutory]), []);
  expect([carriedClosedBy(both, '2027-08-01'), carriedLapsingBy(both, '2027-08-01')]).toEqual([
    '2027-07-01',
    2460,
  ]);
  expect([carriedClosedBy(both, '2027-06-30'), carriedLapsingBy(both, '2027-06-30')]).toEqual([null, 60]);
  const lapsed = (fromDay: string, undoneOn: string) => mayHaveLapsed(both, { fromDay, undoneOn });
  expect([lapsed('2027-03-31', '2027-04-01'), lapsed('2027-03-30', '2027-03-31')]).toEqual([true, false]);
  expect([
    lapsed('2027-07-01', '2027-09-01'),
    mayHaveLapsed(null, { fromDay: '2027-01-01', undoneOn: '2027-12-31' }),
  ]).toEqual([false, false]);
  expect(describeCarriedExpiry(both, '2027')).toBe('1h of it expires on 1 April');
  const gone = leavePots(2400, carrying([{ ...april, passed: true }, extra], 600), [], 0, {
    notCarriedMinutes: 720,
  });
  expect(carriedLotRows(gone, '2027').map((row) => row.value)).toEqual(['1h expired on 1 April', '16h left']);
  expect(describeCarriedExpiry(gone, '2027')).toBe('1h expired on 1 April');
  expect(describeCarriedPot(gone, '2027')).toBe('17h carried from 2026 (10h over the cap didn’t carry)');
  expect(describeNotCarried(gone, '2027')?.sentence).toBe('2026’s 12h were not carried over.');
  expect(carriedLotRows(leavePots(2400, carrying([statutory]), []), '2027')).toEqual([]);
  const split = (entitled: number, statutoryMinutes?: number) =>
    describeEntitlementSplit(
      leavePots(entitled, null, [], 0, { statutoryMinutes: statutoryMinutes ?? null }),
    );
  expect([split(12000, 9600), split(0, 0), split(60, 0), split(60)]).toEqual([
    'of which 160h statutory, 40h extra',
    'all of it statutory',
    'all of it extra',
    null,
  ]);
});

test('the statement names every movement of the year', () => {
  const pots: LeavePots = leavePots(9600, carrying([statutory]), [
    { fromDay: '2027-03-01', createdAt: 1, minutes: 480, prefer: 'carried' },
  ]);
  const entry = (typeId: string, minutes: number, deducts = true) => ({
    typeId,
    deducts,
    kind: 'leave',
    minutes,
  });
  const entries = [
    entry('holiday', 480),
    entry('training', 60, false),
    entry('holiday', 0),
    entry('moved', 60),
    entry('moved', -60),
  ];
  const balance = { entitlementMinutes: 9600, usedMinutes: 480, remainingMinutes: 11520, entries, pots };
  const lines = statementCsvLines(balance, '2027', (id) => id).map(({ what, minutes }) => [what, minutes]);
  expect(lines).toEqual([
    ['Entitlement', 9600],
    ['Left over from 2026', 2400],
    ['Taken from carried hours', 480],
    ['holiday', 480],
    ['training (not from balance)', 60],
    ['Taken from balance', 480],
    ['Remaining', 11520],
  ]);
});
