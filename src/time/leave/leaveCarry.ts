// Whether and how unused leave is carried into the next year, and when it lapses there. No screen sets this yet:
// so far, the app uses only `leaveCarryExpiryLabel`, and the practice server most of the rest.
import { type CalendarDay, calendarDayOf } from '../../vocabulary/dates/calendar';
import {
  LEAVE_CARRY_CAP_MAX_MINUTES,
  LEAVE_CARRY_EXPIRY_MAX_MONTHS,
  LEAVE_CARRY_EXTRA_EXPIRY_MAX_MONTHS,
} from '../../vocabulary/limits';
import { plural } from '../../vocabulary/plural';
import { formatMinutes } from '../hours/durations';

export interface LeaveCarryPolicy {
  /** Unused leave is carried over at all. */
  readonly enabled: boolean;
  /** Leave taken beyond the entitlement is carried over as a deficit; otherwise it is forgiven. */
  readonly deficit: boolean;
  readonly capMinutes: number | null;
  /** When carried hours expire, in months from the start of the year that receives them; null: never. */
  readonly expiryMonths?: number | null;
  /** When hours beyond the statutory ones expire, counted in the same way. */
  readonly extraExpiryMonths?: number | null;
}

export const DEFAULT_LEAVE_CARRY_POLICY: LeaveCarryPolicy = {
  enabled: true,
  deficit: true,
  capMinutes: null,
  expiryMonths: null,
};
/** The first leave year whose unused leave is carried over. */
export const LEAVE_CARRY_FIRST_FROM_YEAR = 2026;

// Always in English, like the sentences around them.
const MONTHS = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
];

const isWhole = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most;

const isLeaveCarryExpiryMonths = (value: unknown): value is number =>
  isWhole(value, 1, LEAVE_CARRY_EXPIRY_MAX_MONTHS);
const isLeaveCarryExtraExpiryMonths = (value: unknown): value is number =>
  isWhole(value, 1, LEAVE_CARRY_EXTRA_EXPIRY_MAX_MONTHS);

export const expiryMonthsOf = ({ expiryMonths }: LeaveCarryPolicy): number | null => expiryMonths ?? null;
const extraExpiryMonthsOf = ({ extraExpiryMonths }: LeaveCarryPolicy): number | null =>
  extraExpiryMonths ?? null;

/** Null if the value is no valid policy. */
export function normalizeLeaveCarryPolicy(value: unknown): LeaveCarryPolicy | null {
  if (typeof value !== 'object' || value === null) return null;
  const { enabled, deficit, capMinutes, expiryMonths, extraExpiryMonths } = value as Record<string, unknown>;
  if (typeof enabled !== 'boolean' || typeof deficit !== 'boolean') return null;
  const [cap, expiry, extraExpiry] = [capMinutes ?? null, expiryMonths ?? null, extraExpiryMonths ?? null];
  if (cap !== null && !isWhole(cap, 0, LEAVE_CARRY_CAP_MAX_MINUTES)) return null;
  if (expiry !== null && !isLeaveCarryExpiryMonths(expiry)) return null;
  if (extraExpiry !== null && !isLeaveCarryExtraExpiryMonths(extraExpiry)) return null;
  return {
    enabled,
    deficit,
    capMinutes: cap,
    expiryMonths: expiry,
    ...(extraExpiry === null ? {} : { extraExpiryMonths: extraExpiry }),
  };
}

export function parseLeaveCarryPolicy(text: string | null | undefined): LeaveCarryPolicy {
  try {
    return normalizeLeaveCarryPolicy(JSON.parse(text || 'null')) ?? { ...DEFAULT_LEAVE_CARRY_POLICY };
  } catch {
    return { ...DEFAULT_LEAVE_CARRY_POLICY };
  }
}

/** Null for the default policy. */
export function serializeLeaveCarryPolicy(policy: LeaveCarryPolicy): string | null {
  if (sameLeaveCarryPolicy(policy, DEFAULT_LEAVE_CARRY_POLICY)) return null;
  const explicit = { ...policy, expiryMonths: expiryMonthsOf(policy) };
  return JSON.stringify(normalizeLeaveCarryPolicy(explicit) ?? explicit);
}

const sameLeaveCarryPolicy = (a: LeaveCarryPolicy, b: LeaveCarryPolicy): boolean =>
  a.enabled === b.enabled &&
  a.deficit === b.deficit &&
  a.capMinutes === b.capMinutes &&
  expiryMonthsOf(a) === expiryMonthsOf(b) &&
  extraExpiryMonthsOf(a) === extraExpiryMonthsOf(b);

/** The first day on which hours carried into `leaveYear` can't be used any more. */
export const leaveCarryExpiryDay = (leaveYear: string, months: number): CalendarDay =>
  months >= 12 ? calendarDayOf(Number(leaveYear) + 1, 1, 1) : calendarDayOf(Number(leaveYear), months + 1, 1);

/** The first day on which extra hours left over from `fromYear` can't be used any more. */
export const leaveLotLapseDay = (fromYear: string, months: number): CalendarDay =>
  calendarDayOf(Number(fromYear) + 1 + Math.floor(months / 12), (months % 12) + 1, 1);

const leaveCarryExpiryMonthDay = (months: number): string => `1 ${MONTHS[Math.min(Math.max(months, 1), 11)]}`;

/** "1 July", with the year if it isn't the leave year. */
export function leaveCarryExpiryLabel(day: CalendarDay, leaveYear?: string): string {
  const [year = '', month, date] = day.split('-');
  const label = `${Number(date)} ${MONTHS[Number(month) - 1]}`;
  return leaveYear && leaveYear !== year ? `${label} ${year}` : label;
}

function describeLeaveCarryExpiry(months: number | null): string {
  if (months === null) return 'never expire';
  return months >= 12 ? 'expire at the year end' : `expire on ${leaveCarryExpiryMonthDay(months)}`;
}

function describeLeaveCarryExtraExpiry(months: number | null): string {
  if (months === null) return 'never expire';
  return `expire after ${months % 12 === 0 ? plural(months / 12, 'year') : plural(months, 'month')}`;
}

export function describeLeaveCarryPolicy(policy: LeaveCarryPolicy): string {
  if (!policy.enabled) return 'leftover leave does not carry';
  const extraMonths = extraExpiryMonthsOf(policy);
  return [
    'leftover leave carries',
    policy.deficit ? 'a deficit carries' : 'a deficit is forgiven',
    policy.capMinutes === null ? 'no cap' : `at most ${formatMinutes(policy.capMinutes)}`,
    `carried hours ${describeLeaveCarryExpiry(expiryMonthsOf(policy))}`,
    ...(extraMonths === null ? [] : [`extra hours ${describeLeaveCarryExtraExpiry(extraMonths)}`]),
  ].join(', ');
}
