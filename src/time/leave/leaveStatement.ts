// The leave year line by line, for the screen and for a CSV file, which no screen offers yet.
import { compareDays } from '../../vocabulary/dates/calendar';
import type { LeaveBalance } from '../records';
import {
  carriedLotRows,
  describeNotCarried,
  entitlementSplitOf,
  type LeaveStatementLine,
  yearBefore,
} from './carriedTexts';

export interface LeaveStatementRow {
  readonly key: string;
  readonly typeId: string;
  readonly deducts: boolean;
  readonly minutes: number;
  /** The part of `minutes` that came with a change of contract. */
  readonly repriced: number;
  /** The part of `minutes` that was given back for sick days. */
  readonly sick: number;
}

/** The total of each type of leave; types with a total of zero are left out. */
export function leaveStatementRows(balance: Pick<LeaveBalance, 'entries'> | undefined): LeaveStatementRow[] {
  const rows = new Map<string, LeaveStatementRow>();
  for (const { typeId, deducts, kind, minutes } of balance?.entries ?? []) {
    const key = `${typeId}:${deducts}`;
    const row = rows.get(key) ?? { key, typeId, deducts, minutes: 0, repriced: 0, sick: 0 };
    rows.set(key, {
      ...row,
      minutes: row.minutes + minutes,
      repriced: row.repriced + (kind === 'reprice' ? minutes : 0),
      sick: row.sick + (kind === 'sickRefund' ? minutes : 0),
    });
  }
  return [...rows.values()].filter((row) => row.minutes !== 0);
}

export function carriedMovements(
  pots: LeaveBalance['pots'],
): { inMinutes: number; cappedMinutes: number } | null {
  const { inMinutes = 0, cappedMinutes = 0 } = pots?.carried ?? {};
  return inMinutes !== 0 || cappedMinutes !== 0 ? { inMinutes, cappedMinutes } : null;
}

/** Names of leave types are free text: code that writes these lines to a file has to quote them. */
export function statementCsvLines(
  balance: LeaveBalance | undefined,
  leaveYear: string,
  typeName: (typeId: string) => string,
): LeaveStatementLine[] {
  if (!balance) return [];
  const { pots, payouts = [] } = balance;
  const year = yearBefore(leaveYear);
  const line = (what: string, minutes: number | null, day: string | null = null) => ({ what, day, minutes });
  const when = (shown: boolean, ...lines: LeaveStatementLine[]) => (shown ? lines : []);
  const split = entitlementSplitOf(pots);
  const notCarried = describeNotCarried(pots, leaveYear);
  const {
    inMinutes = 0,
    cappedMinutes = 0,
    takenMinutes = 0,
    expiredMinutes = 0,
    expiresOn = null,
  } = pots?.carried ?? {};
  const lots = pots ? carriedLotRows(pots, leaveYear) : [];
  return [
    line('Entitlement', balance.entitlementMinutes),
    ...(split
      ? [line('Of which statutory', split.statutoryMinutes), line('Of which extra', split.extraMinutes)]
      : []),
    ...when(
      inMinutes !== 0,
      line(`${inMinutes < 0 ? 'Over' : 'Left over'} from ${year}`, Math.abs(inMinutes)),
    ),
    ...when(cappedMinutes > 0, line('Over the carry-over cap (did not carry)', cappedMinutes)),
    ...(notCarried ? [line(notCarried.label, notCarried.minutes)] : []),
    ...when(takenMinutes > 0, line('Taken from carried hours', takenMinutes)),
    ...[...payouts]
      .sort((a, b) => compareDays(a.dayKey, b.dayKey))
      .map(({ dayKey, minutes }) => line('Paid out', minutes, dayKey)),
    ...lots.map((row) => row.csv),
    ...when(
      lots.length === 0 && expiredMinutes > 0,
      line('Carried hours expired', expiredMinutes, expiresOn),
    ),
    ...leaveStatementRows(balance).map(({ typeId, deducts, minutes }) =>
      line(`${typeName(typeId)}${deducts ? '' : ' (not from balance)'}`, minutes),
    ),
    line('Taken from balance', balance.usedMinutes),
    line('Remaining', balance.remainingMinutes),
  ];
}
