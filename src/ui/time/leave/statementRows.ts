// The lines of the leave statement as the screen shows them.
import { formatMinutes, signedMinutes } from '../../../time/hours/durations';
import { carriedLotRows, describeNotCarried, yearBefore } from '../../../time/leave/carriedTexts';
import { leaveCarryExpiryLabel } from '../../../time/leave/leaveCarry';
import {
  carriedMovements,
  type LeaveStatementRow,
  leaveStatementRows,
} from '../../../time/leave/leaveStatement';
import type { LeaveBalance } from '../../../time/records';
import { calendarDayLabel } from '../../../vocabulary/dates/timeLabels';

export interface StatementRow {
  readonly key: string;
  readonly label: string;
  readonly value: string;
  readonly note?: string | undefined;
}

function typeRow(row: LeaveStatementRow, typeName: (typeId: string) => string): StatementRow {
  const { key, typeId, deducts, minutes, repriced, sick } = row;
  const notes = [
    repriced !== 0 && `incl. ${signedMinutes(repriced)} after a contract change`,
    sick !== 0 && `incl. ${signedMinutes(sick)} for sick days`,
  ].filter(Boolean);
  return {
    key,
    label: `${typeName(typeId)}${deducts ? '' : ' (not from your balance)'}`,
    value: formatMinutes(minutes),
    note: notes.join(' · ') || undefined,
  };
}

export function statementRows(
  balance: LeaveBalance,
  year: string,
  typeName: (typeId: string) => string,
): StatementRow[] {
  const { pots, payouts = [] } = balance;
  const { inMinutes, cappedMinutes } = carriedMovements(pots) ?? { inMinutes: 0, cappedMinutes: 0 };
  const notCarried = describeNotCarried(pots, year);
  const lots = pots ? carriedLotRows(pots, year) : [];
  const { takenMinutes = 0, expiredMinutes = 0, expiresOn = null } = pots?.carried ?? {};
  const row = (shown: boolean, label: string, minutes: number): StatementRow[] =>
    shown ? [{ key: label, label, value: formatMinutes(minutes) }] : [];
  const before = yearBefore(year);
  return [
    ...row(inMinutes !== 0, `${inMinutes < 0 ? 'Over' : 'Left over'} from ${before}`, inMinutes),
    ...row(cappedMinutes > 0, 'Over the carry-over cap — didn’t carry', cappedMinutes),
    ...(notCarried ? row(true, notCarried.label, notCarried.minutes) : []),
    ...row(takenMinutes > 0, 'Taken from carried hours', takenMinutes),
    ...payouts.map(({ id, dayKey, minutes }) => ({
      key: id,
      label: `Paid out, ${calendarDayLabel(dayKey, `${year}-01-01`)}`,
      value: formatMinutes(minutes),
    })),
    ...lots.map(({ key, label, value, note }) => ({ key, label, value, note: note ?? undefined })),
    ...(expiresOn && lots.length === 0
      ? row(
          expiredMinutes > 0,
          `Carried hours expired on ${leaveCarryExpiryLabel(expiresOn, year)}`,
          expiredMinutes,
        )
      : []),
    ...leaveStatementRows(balance).map((one) => typeRow(one, typeName)),
  ];
}

/** Whether there is anything to list for the year. */
export function hasStatement({ entries = [], payouts = [], pots }: LeaveBalance, year: string): boolean {
  return (
    entries.length > 0 ||
    payouts.length > 0 ||
    (pots?.carried?.expiredMinutes ?? 0) > 0 ||
    (pots !== undefined && carriedLotRows(pots, year).length > 0) ||
    describeNotCarried(pots, year) !== null
  );
}
