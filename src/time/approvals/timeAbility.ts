// What a user may do with a member's leave and hours now. This table decides which buttons a screen has, and which are
// disabled with a reason.
import { hasPerm, PERM, type PermMask } from '../../vocabulary/community/permissions';
import type { CalendarDay, DaySpan } from '../../vocabulary/dates/calendar';
import { MAX_LEAVE_REQUEST_DAYS, MAX_PENDING_LEAVE_REQUESTS_PER_MEMBER } from '../../vocabulary/limits';
import type { DayBlocks } from '../hours/dayBlocks';
import {
  isLeaveSpan,
  type LeaveWindow,
  leaveCollides,
  leaveSpanDays,
  leaveWindowRefusal,
  type PricedLeave,
} from '../leave/leaveDays';
import type { LeaveSpan } from '../records';
import { isTerminalState, type RequestState, transitionRefusal } from './requestStates';
import { TIME_REFUSALS } from './timeRefusals';

export interface TimeActor {
  readonly userId: string;
  readonly perms: PermMask;
  /** The highest rank of the user's roles; infinite for the owner. */
  readonly maxRank: number;
  readonly isOwner: boolean;
}

export interface TimeSubject {
  readonly userId: string;
  readonly maxRank: number;
  readonly isOwner: boolean;
  /** The first day of the member's first schedule. */
  readonly scheduleFrom: CalendarDay | null;
}

export interface TimeAbilityContext {
  readonly isCompany?: boolean | undefined;
  readonly requestState?: RequestState | undefined;
  readonly requestedBy?: string | undefined;
  readonly decision?: 'approve' | 'decline' | undefined;
  readonly span?: DaySpan | undefined;
  readonly todayKey?: CalendarDay | undefined;
  readonly window?: LeaveWindow | undefined;
  /** Set when only part of a day is asked for. */
  readonly hours?: LeaveSpan | undefined;
  readonly pendingCount?: number | undefined;
  /** The hours of approved leave, by day; new leave can't overlap them. */
  readonly approvedCover?: ReadonlyMap<CalendarDay, DayBlocks> | undefined;
  /** The days of approved leave, for callers that don't know its hours. */
  readonly approvedDays?: ReadonlySet<CalendarDay> | undefined;
  readonly pricing?: PricedLeave | undefined;
}

export interface TimeAbility {
  readonly state: 'hidden' | 'enabled' | 'disabled';
  /** Why the action is disabled. */
  readonly reason?: string;
}

export const HIDDEN: TimeAbility = { state: 'hidden' };
const ENABLED: TimeAbility = { state: 'enabled' };
const disabled = (reason: string): TimeAbility => ({ state: 'disabled', reason });

type Rule = (actor: TimeActor, subject: TimeSubject, context: TimeAbilityContext) => TimeAbility;

const within = (day: CalendarDay, { fromDay, toDay }: DaySpan) => day >= fromDay && day <= toDay;

function overlapRefusal(span: DaySpan, context: TimeAbilityContext): string | null {
  const { hours, approvedCover, approvedDays } = context;
  const taken = approvedCover
    ? [...approvedCover].filter(([, held]) => leaveCollides(held, hours)).map(([day]) => day)
    : [...(approvedDays ?? [])];
  const day = taken.filter((key) => within(key, span)).sort()[0];
  if (!day) return null;
  return approvedCover && hours ? TIME_REFUSALS.leaveOverlapHours(day) : TIME_REFUSALS.leaveOverlap(day);
}

function pricingRefusal({ pricing, hours }: TimeAbilityContext): string | null {
  if (!pricing) return null;
  if (pricing.unpriceable !== undefined) return TIME_REFUSALS.notInForce(pricing.unpriceable);
  if (pricing.minutes !== 0) return null;
  return hours ? TIME_REFUSALS.nothingToTakeHours : TIME_REFUSALS.nothingToTake;
}

function leaveRefusal({ scheduleFrom }: TimeSubject, context: TimeAbilityContext): string | null {
  const { span, window, hours, pendingCount = 0 } = context;
  if (scheduleFrom === null) return TIME_REFUSALS.noSchedule;
  if (span) {
    const { fromDay, toDay } = span;
    const outside = window && leaveWindowRefusal(fromDay, toDay, window);
    if (outside) return outside;
    if (!leaveSpanDays(fromDay, toDay, MAX_LEAVE_REQUEST_DAYS)) return TIME_REFUSALS.leaveSpan;
    if (hours && !isLeaveSpan(hours, fromDay, toDay)) return TIME_REFUSALS.leaveHours;
  }
  if (pendingCount >= MAX_PENDING_LEAVE_REQUESTS_PER_MEMBER) return TIME_REFUSALS.maxPendingLeave;
  return span ? (overlapRefusal(span, context) ?? pricingRefusal(context)) : null;
}

/** Changing others' leave or hours takes the right and a higher rank; only the owner may change their own. */
const onOthers =
  (right: PermMask, refusal: string): Rule =>
  (actor, subject) => {
    if (!hasPerm(actor.perms, right)) return HIDDEN;
    if (actor.userId === subject.userId) return actor.isOwner ? ENABLED : HIDDEN;
    return actor.maxRank > subject.maxRank ? ENABLED : disabled(refusal);
  };

const undoApproved = onOthers(PERM.MANAGE_LEAVE, TIME_REFUSALS.undoLeaveRank);

const RULES = {
  requestLeave(actor, subject, context) {
    if (actor.userId !== subject.userId) return HIDDEN;
    const refusal = leaveRefusal(subject, context);
    return refusal ? disabled(refusal) : ENABLED;
  },
  /** Withdrawing a pending request that the user made. */
  cancelRequest: (actor, _subject, { requestedBy, requestState }) =>
    requestedBy === actor.userId && requestState && !isTerminalState(requestState) ? ENABLED : HIDDEN,
  setEntitlement: onOthers(PERM.MANAGE_LEAVE, TIME_REFUSALS.setLeaveRank),
  setSchedule: onOthers(PERM.MANAGE_SCHEDULE, TIME_REFUSALS.setScheduleRank),
  undoLeave: (actor, subject, context) =>
    (context.requestState ?? 'approved') === 'approved' ? undoApproved(actor, subject, context) : HIDDEN,
  cancelApprovedLeave(actor, subject, { requestedBy, requestState, span, todayKey }) {
    const own = requestedBy === actor.userId && actor.userId === subject.userId;
    if (!own || requestState !== 'approved' || !span || !todayKey || span.toDay < todayKey) return HIDDEN;
    return span.fromDay <= todayKey ? disabled(TIME_REFUSALS.cancelLeaveStarted) : ENABLED;
  },
  decideLeave(actor, subject, { requestState = 'pending', decision = 'approve' }) {
    if (!hasPerm(actor.perms, PERM.APPROVE_LEAVE) || actor.userId === subject.userId) return HIDDEN;
    if (actor.maxRank <= subject.maxRank) return disabled(TIME_REFUSALS.decideLeaveRank);
    const refusal = transitionRefusal(requestState, decision);
    return refusal ? disabled(refusal) : ENABLED;
  },
} satisfies Record<string, Rule>;

export type TimeAction = keyof typeof RULES;

export const timeAbility = (
  action: TimeAction,
  actor: TimeActor,
  subject: TimeSubject,
  context: TimeAbilityContext,
): TimeAbility => (context.isCompany ? (RULES[action] as Rule)(actor, subject, context) : HIDDEN);
