// A member's own requests as cards, and what can be done with them.
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../vocabulary/dates/timeLabels';
import { plural } from '../../vocabulary/plural';
import { formatMinutes } from '../hours/durations';
import { changeSummary } from '../hours/scheduleChange';
import { scheduleZone, workClock } from '../hours/schedules';
import { leaveRequestSize } from '../leave/leaveDays';
import { minutesToReturn, named, type SentencePart, said } from '../leave/leaveTexts';
import type { HoursRequest, LeaveRequest, MemberSchedule } from '../records';
import { parseRequestState } from './requestStates';
import { HIDDEN, type TimeAbility, type TimeActor, type TimeSubject, timeAbility } from './timeAbility';
import { hoursRequestSpan } from './timeInbox';

export const HOURS_WITHDRAW_CONFIRM = 'Nothing changes — this just takes it out of the queue.';

/** What the cards need to know of the member whose time is on the screen. */
interface OwnTime {
  readonly scheduleToday: Pick<MemberSchedule, 'effectiveFrom' | 'zone'> | null;
  /** Whether the server supports cancelling approved leave. */
  readonly cancelOn: boolean;
  readonly actor: TimeActor;
  readonly self: TimeSubject;
  readonly isCompany: boolean;
}

type RequestItem =
  | { readonly kind: 'leave'; readonly at: number; readonly r: LeaveRequest }
  | { readonly kind: 'hours'; readonly at: number; readonly h: HoursRequest };

/** Today in the time zone of the member's schedule; the device's when that isn't known. */
export function todayNow({ scheduleToday }: Pick<OwnTime, 'scheduleToday'>, now = Date.now()): CalendarDay {
  return workClock(scheduleToday ? scheduleZone([scheduleToday], now) : undefined, now).today;
}

/** The user who made the request: the member, unless the server names somebody else. */
export const askerOf = ({ requestedBy, userId }: Pick<LeaveRequest, 'requestedBy' | 'userId'>): string =>
  requestedBy ?? userId;

export function cancelAbility(model: OwnTime, request: LeaveRequest, now?: number): TimeAbility {
  if (!model.cancelOn) return HIDDEN;
  return timeAbility('cancelApprovedLeave', model.actor, model.self, {
    isCompany: model.isCompany,
    requestState: parseRequestState(request.state),
    requestedBy: askerOf(request),
    span: request,
    todayKey: todayNow(model, now),
  });
}

/** Requests for leave and for hours in one list, newest first. */
export function myRequestItems(
  leave: readonly LeaveRequest[],
  hours: readonly HoursRequest[] | undefined,
): RequestItem[] {
  const items: RequestItem[] = [
    ...leave.map((r) => ({ kind: 'leave' as const, at: r.createdAt, r })),
    ...(hours ?? []).map((h) => ({ kind: 'hours' as const, at: h.createdAt, h })),
  ];
  return items.sort((a, b) => b.at - a.at);
}

const CHIPS: ReadonlyMap<string, string> = new Map([
  ['pending', 'Pending'],
  ['approved', 'Approved'],
  ['declined', 'Declined'],
  ['cancelled', 'Withdrawn'],
  ['reversed', 'Undone'],
]);

export const requestChipLabel = (state: string, kind: RequestItem['kind']): string =>
  (kind === 'hours' && state === 'reversed' ? undefined : CHIPS.get(state)) ?? 'Unknown';

export const leaveRequestTitle = (typeName: string, request: LeaveRequest): string =>
  [typeName, leaveRequestSize(request), formatMinutes(request.minutes)].join(' · ');

export function hoursRequestTitle({ changes }: Pick<HoursRequest, 'changes'>): string {
  const { days, movedMinutes } = changeSummary(changes);
  // No day becomes shorter if the hours are only placed differently.
  const moved = movedMinutes > 0 ? ` · ${formatMinutes(movedMinutes)} moved` : '';
  return `Hours change · ${plural(days, 'day')}${moved}`;
}

export function hoursRequestWhen({ changes }: Pick<HoursRequest, 'changes'>, today: CalendarDay): string {
  const span = hoursRequestSpan(changes);
  const days = span ? [...new Set([span.fromDay, span.toDay])] : [];
  return days.map((day) => calendarDayLabel(day, today)).join(' – ');
}

export const leaveApproverName = (
  { decidedBy }: Pick<LeaveRequest, 'decidedBy'>,
  viewerId: string,
  nameOf: (userId: string) => string,
): string | null => (decidedBy && decidedBy !== viewerId ? nameOf(decidedBy) : null);

/** Undoing is offered only for leave that can't be cancelled. */
export const leaveShowsUndo = (undo: TimeAbility, cancel: TimeAbility): boolean =>
  undo.state !== 'hidden' && cancel.state !== 'enabled';

export type LeaveAct = 'withdraw' | 'cancel' | 'undo';

const ACT_LABELS: Readonly<Record<LeaveAct, readonly [idle: string, busy: string]>> = {
  withdraw: ['Withdraw', 'Withdrawing…'],
  cancel: ['Cancel this leave', 'Cancelling…'],
  undo: ['Undo this leave', 'Undoing…'],
};

export const leaveActLabel = (act: LeaveAct, busy: boolean): string => ACT_LABELS[act][busy ? 1 : 0];

interface LeaveActEffects {
  /** Whether the leave comes from the balance; undefined counts as yes. */
  readonly deducts?: boolean | undefined;
  /** Who is notified. */
  readonly toldName?: string | null | undefined;
  /** The hours may have expired, and then don't come back. */
  readonly mayBeLost?: boolean;
}

export function leaveConfirmText(
  act: LeaveAct,
  request: Pick<LeaveRequest, 'minutes' | 'sickRefunded'>,
  { deducts, toldName, mayBeLost }: LeaveActEffects = {},
): string {
  if (act === 'withdraw') return 'Nothing has been charged — this just takes it out of the queue.';
  const minutes = minutesToReturn(request);
  const back = `${formatMinutes(minutes)} go back to your balance`;
  if (act === 'cancel') {
    const told = toldName ? `, and ${toldName} is told` : '';
    const isFree = deducts === false || minutes === 0;
    return `${isFree ? 'The days are yours to work again' : `${back} now`}${told}.`;
  }
  if (deducts === false)
    return 'The days are yours to work again. This leave never came out of your balance.';
  if (minutes === 0)
    return 'The days are yours to work again. Their hours came back to your balance when you were sick.';
  return mayBeLost
    ? 'The days are yours to work again. Hours that have expired since don’t come back.'
    : `${back}, and the days are yours to work again.`;
}

/** The beginning of a sentence about who can set something up; the screen goes on with it. */
export const ownerOrAboveParts = (
  ownerName: string | null,
  what: 'leave' | 'working hours',
): SentencePart[] =>
  ownerName
    ? [named(ownerName), said(` (the owner), or someone above you who manages ${what}`)]
    : [said(`The owner, or someone above you who manages ${what}`)];
