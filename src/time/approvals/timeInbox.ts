// The approver's inbox: pending requests for leave and for hours in one list, oldest first.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { shortDate } from '../../vocabulary/dates/timeLabels';
import type { DeductsOf } from '../leave/leaveBalance';
import { askedPhrase, LEAVE_DECISION_DAYS, LEAVE_DECISION_MS, requestAgeDays } from '../leave/leaveTexts';
import type { DayChange, HoursRequest, LeaveRequest } from '../records';

interface InboxEntry {
  readonly id: string;
  readonly userId: string;
  readonly createdAt: number;
  /** Whole periods of 24 hours, not calendar days. */
  readonly ageDays: number;
  /** The deadline for a decision: leave from the balance counts as granted if nobody decides in time. */
  readonly clock: 'overdue' | 'running' | 'none';
  readonly decideBy?: number;
  /** Empty for an hours request without readable changes. */
  readonly fromDay: CalendarDay;
  readonly toDay: CalendarDay;
}

export type TimeInboxItem = InboxEntry &
  (
    | { readonly kind: 'leave'; readonly leave: LeaveRequest }
    | { readonly kind: 'hours'; readonly hours: HoursRequest }
  );

export function hoursRequestSpan(
  changes: readonly DayChange[],
): { fromDay: CalendarDay; toDay: CalendarDay } | null {
  const [first, last] = [changes[0], changes.at(-1)];
  return first && last ? { fromDay: first.dayKey, toDay: last.dayKey } : null;
}

const isPending = ({ state }: { readonly state: string }) => state === 'pending';

export function mergeTimeInbox(
  pendingLeave: readonly LeaveRequest[] | undefined,
  pendingHours: readonly HoursRequest[] | undefined,
  { now, deducts }: { readonly now: number; readonly deducts: DeductsOf },
): TimeInboxItem[] {
  const leaveItem = (leave: LeaveRequest): TimeInboxItem => {
    const { id, userId, createdAt, fromDay, toDay } = leave;
    const ageDays = requestAgeDays(createdAt, now);
    const entry = { kind: 'leave', leave, id, userId, createdAt, ageDays, fromDay, toDay } as const;
    if (deducts(leave.typeId) === false) return { ...entry, clock: 'none' };
    const clock = ageDays >= LEAVE_DECISION_DAYS ? 'overdue' : 'running';
    return { ...entry, clock, decideBy: createdAt + LEAVE_DECISION_MS };
  };
  const hoursItem = (hours: HoursRequest): TimeInboxItem => {
    const { id, userId, createdAt } = hours;
    const span = hoursRequestSpan(hours.changes) ?? { fromDay: '', toDay: '' };
    const ageDays = requestAgeDays(createdAt, now);
    return { kind: 'hours', hours, id, userId, createdAt, ageDays, clock: 'none', ...span };
  };
  const items = [
    ...(pendingLeave ?? []).filter(isPending).map(leaveItem),
    ...(pendingHours ?? []).filter(isPending).map(hoursItem),
  ];
  return items.sort((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0));
}

export function inboxAgeLine({ clock, ageDays, decideBy }: TimeInboxItem): string {
  if (clock === 'overdue') return `${ageDays} days — under Dutch law this now counts as granted. Decide it.`;
  const asked = askedPhrase(ageDays);
  return clock === 'running' && decideBy !== undefined
    ? `${asked} · decide by ${shortDate(decideBy)}`
    : asked;
}
