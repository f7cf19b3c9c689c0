// Checks the records of working time as they arrive: valid days and times, blocks in order. All other code relies on
// them.

import {
  anything,
  day,
  fields,
  flag,
  list,
  maybe,
  number,
  or,
  orNull,
  type Reader,
  record,
  text,
  time,
  truth,
  zone,
} from '../gateway/readers';
import { compareDays } from '../vocabulary/dates/calendar';
import {
  parseCoreOverrides,
  parseCoreWeek,
  parseDayBlocks,
  parseNullableWeek,
  parseScheduleMode,
  parseWeekBlocks,
} from './hours/blockReaders';
import { inOrder } from './hours/dayBlocks';
import type {
  CarriedLotBalance,
  CarriedPot,
  DayChange,
  HolidayDay,
  HoursRequest,
  LeaveEntry,
  LeavePayout,
  LeavePots,
  LeaveRequest,
  LeaveSpan,
  LeaveType,
  MemberSchedule,
  PricedDay,
  ScheduleDeviation,
  SickFigures,
  SickReport,
  TeamAbsence,
  TimeRequest,
  WorkingRules,
} from './records';

const nullable =
  <T>(reader: Reader<T>): Reader<T | null> =>
  (value) =>
    value === null ? null : reader(value);

/** Reads all entries or none: a list with some of them missing would be a wrong answer. */
const every =
  <T>(reader: Reader<T>): Reader<readonly T[]> =>
  (value) => {
    const read = list(reader)(value);
    return read?.length === (value as unknown[] | undefined)?.length ? read : undefined;
  };

const blocks = (value: unknown) => inOrder(parseDayBlocks(value));
const week = (value: unknown) => parseWeekBlocks(value)?.map(inOrder) ?? [];

export const schedule = record<MemberSchedule>({
  effectiveFrom: day,
  // A schedule with unreadable blocks stays, without hours: if it were dropped, an older one would price the leave.
  blocks: week,
  mode: parseScheduleMode,
  contractedWeeklyMinutes: maybe(number),
  zone: maybe(zone),
  holidayCalendarId: maybe(nullable(text)),
  workingRulesId: maybe(nullable(text)),
  coreOverrides: maybe(nullable(parseCoreOverrides)),
});

export const deviation = record<ScheduleDeviation>({ dayKey: day, blocks, updatedAt: or(time, 0) });

const dayChange = record<DayChange>({ dayKey: day, from: blocks, to: blocks, revert: maybe(truth) });

const changes: Reader<readonly DayChange[]> = (value) =>
  [...(every(dayChange)(value) ?? [])].sort((a, b) => compareDays(a.dayKey, b.dayKey));

const ids = list(text);
const requestFields = {
  id: text,
  userId: text,
  state: or(text, ''),
  createdAt: time,
  requestedBy: maybe(text),
  note: maybe(text),
  decidedBy: maybe(text),
  decidedAt: maybe(time),
  decisionNote: maybe(text),
  deciderIds: maybe(ids),
  awayDeciderIds: maybe(ids),
};

/** A request with unreadable fields stays in its list, but without a known state. */
const orUnreadable =
  <T extends TimeRequest>(reader: Reader<T>, rest: Omit<T, keyof TimeRequest>): Reader<T> =>
  (value) => {
    const read = reader(value);
    if (read) return read;
    const known = record<Pick<T, 'id' | 'userId'>>({ id: text, userId: text })(value);
    if (!known) return undefined;
    const { createdAt } = value as Partial<T>;
    return { id: known.id, userId: known.userId, state: '', createdAt: time(createdAt) ?? 0, ...rest } as T;
  };

export const hoursRequest = orUnreadable(record<HoursRequest>({ ...requestFields, changes }), {
  changes: [],
});

const pricedDay = record<PricedDay>({ dayKey: day, blocks, minutes: number, taken: maybe(blocks) });

const leaveSpan = record<LeaveSpan>({ startMinute: number, endMinute: number });

export const leaveRequest = orUnreadable(
  record<LeaveRequest>({
    ...requestFields,
    typeId: or(text, ''),
    fromDay: day,
    toDay: day,
    span: maybe(leaveSpan),
    minutes: number,
    days: every(pricedDay),
    balanceAfter: maybe(every(fields({ leaveYear: text, remainingMinutes: nullable(number) }))),
    cancelledBy: maybe(text),
    cancelledAt: maybe(time),
    repricedAt: maybe(time),
    sickRefunded: maybe(list(fields({ dayKey: day, minutes: or(number, 0) }))),
  }),
  { typeId: '', fromDay: '', toDay: '', minutes: 0, days: [] },
);

export const leaveType = record<LeaveType>({
  id: text,
  name: or(text, ''),
  deductsFromBalance: or(truth, true),
  archivedAt: maybe(number),
});

const minutes = or(number, 0);
const lot = record<CarriedLotBalance>({
  kind: (value) => (value === 'extra' ? 'extra' : 'statutory'),
  fromYear: or(text, ''),
  inMinutes: minutes,
  takenMinutes: minutes,
  paidOutMinutes: minutes,
  expiresOn: orNull(day),
  expiredMinutes: minutes,
  atRiskMinutes: minutes,
  remainingMinutes: minutes,
});

const carriedPot = record<CarriedPot>({
  inMinutes: minutes,
  cappedMinutes: minutes,
  takenMinutes: minutes,
  paidOutMinutes: minutes,
  expiredMinutes: minutes,
  atRiskMinutes: minutes,
  expiresOn: orNull(day),
  remainingMinutes: minutes,
  lots: maybe(list(lot)),
});

const pots = record<LeavePots>({
  takenMinutes: minutes,
  year: fields({
    entitlementMinutes: orNull(number),
    takenMinutes: minutes,
    remainingMinutes: orNull(number),
    statutoryMinutes: maybe(number),
    statutoryRemainingMinutes: maybe(number),
  }),
  carried: maybe(nullable(carriedPot)),
  totalRemainingMinutes: orNull(number),
  notCarriedMinutes: maybe(number),
});

const leaveEntry = record<LeaveEntry>({
  typeId: text,
  deducts: or(truth, true),
  kind: or(text, ''),
  minutes,
});
const payout = record<LeavePayout>({ id: text, dayKey: day, minutes: number });
const sickFigures = record<SickFigures>({ usedMinutes: minutes, allowanceMinutes: orNull(number) });

export const balanceFields = {
  entitlementMinutes: orNull(number),
  usedMinutes: minutes,
  remainingMinutes: orNull(number),
  entries: maybe(list(leaveEntry)),
  pots: maybe(pots),
  payouts: maybe(list(payout)),
  sick: maybe(sickFigures),
};

export const absence = record<TeamAbsence>({
  fromDay: day,
  toDay: day,
  startTs: maybe(time),
  endTs: maybe(time),
});

export const sickReport = record<SickReport>({
  id: text,
  userId: text,
  fromDay: day,
  expectedBackDay: maybe(day),
  recoveredDay: maybe(day),
  reportedBy: maybe(text),
  note: maybe(text),
  ackedBy: maybe(text),
  steps: maybe(anything),
});

export const holidayDay = record<HolidayDay>({
  calendarId: text,
  dayKey: day,
  name: or(text, ''),
  removed: maybe(flag),
});

export const workingRules = record<WorkingRules>({
  id: text,
  name: maybe(text),
  flex: flag,
  window: parseNullableWeek,
  core: parseCoreWeek,
  maxBlocksPerDay: orNull(number),
  minBlockMinutes: orNull(number),
});
