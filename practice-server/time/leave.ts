import {
  type RequestMove,
  type RequestState,
  transitionRefusal,
} from '../../src/time/approvals/requestStates';
import { type TimeAbility, timeAbility } from '../../src/time/approvals/timeAbility';
import { TIME_REFUSALS } from '../../src/time/approvals/timeRefusals';
import { spansMeet } from '../../src/time/leave/absences';
import {
  isLeaveYear,
  leaveCollides,
  leaveSpanDays,
  leaveWindow,
  priceLeave,
} from '../../src/time/leave/leaveDays';
import { preferredPot } from '../../src/time/leave/leavePots';
import type { LeaveSpan } from '../../src/time/records';
import { hasPerm, PERM } from '../../src/vocabulary/community/permissions';
import { type DaySpan, isCalendarDay } from '../../src/vocabulary/dates/calendar';
import { given } from '../../src/vocabulary/given';
import { MAX_LEAVE_REQUEST_DAYS, MAX_SCHEDULE_NOTE_LEN } from '../../src/vocabulary/limits';
import { NOT_ALLOWED } from '../communities/communityFrames';
import { type CommunityRecord, rightsOf } from '../communities/communityRecords';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import { tellAbsences } from './absences';
import {
  actorIn,
  horizonOf,
  memberTime,
  replaced,
  type StoredLeave,
  subjectIn,
  type TimeAsk,
  timeAnswer,
  timeAsk,
  timeOf,
} from './companyTime';
import { coverOf, sickRefundedOf } from './leaveLedger';
import { balanceFrame, leaveList, tellLeave } from './leaveViews';
import { leaveItem, notifyDeciders, notifyTime } from './timeNotices';

const GONE = 'That request is gone.';

function readSpan(value: unknown): LeaveSpan | undefined {
  const { startMinute, endMinute } = (value ?? {}) as Partial<LeaveSpan>;
  return typeof startMinute === 'number' && typeof endMinute === 'number'
    ? { startMinute, endMinute }
    : undefined;
}

function ask({ company, time, me, frame, hub }: TimeAsk): string | undefined {
  const now = hub.world.now();
  const [fromDay, toDay, typeId] = [text(frame, 'fromDay'), text(frame, 'toDay'), text(frame, 'typeId')];
  const type = time.leaveTypes.find((t) => t.id === typeId);
  if (!type || type.archivedAt !== undefined) return 'Pick a kind of leave.';
  if (!isCalendarDay(fromDay) || !isCalendarDay(toDay)) return 'That is not a valid date.';
  const hours = readSpan(frame.span);
  const { today, hoursOn } = memberTime(company, me, now);
  const days = leaveSpanDays(fromDay, toDay, MAX_LEAVE_REQUEST_DAYS) ?? [];
  const pricing = priceLeave(days, hoursOn, hours);
  const { reason } = timeAbility('requestLeave', actorIn(company, me), subjectIn(company, me), {
    isCompany: true,
    span: { fromDay, toDay },
    window: leaveWindow(today, horizonOf(company)),
    hours,
    pendingCount: time.leaveRequests.filter((r) => r.userId === me && r.state === 'pending').length,
    approvedCover: coverOf(time, me),
    pricing,
  });
  if (reason !== undefined || pricing.unpriceable !== undefined) return reason ?? NOT_ALLOWED;
  const request = given({
    id: newId(),
    userId: me,
    requestedBy: me,
    typeId,
    state: 'pending',
    createdAt: now,
    fromDay,
    toDay,
    span: hours,
    minutes: pricing.minutes,
    days: pricing.days,
    note: text(frame, 'note').slice(0, MAX_SCHEDULE_NOTE_LEN) || undefined,
    pot: preferredPot(frame.pot),
    // Nobody could approve the owner's leave, so it is granted at once.
    ...(company.ownerId === me ? { state: 'approved', decidedBy: me, decidedAt: now } : {}),
  }) as StoredLeave;
  time.leaveRequests.push(request);
  tellLeave(company, request, hub);
  if (request.state === 'approved') tellAbsences(company, me, request, hub);
  else notifyDeciders(company, leaveItem(request), hub);
  return undefined;
}

/** Changes the state of a request, if the sender may do that. */
const settle = (
  act: (ask: TimeAsk, request: StoredLeave, now: number) => Partial<StoredLeave> | string,
  tell: (ask: TimeAsk, request: StoredLeave, before: StoredLeave) => void,
) =>
  timeAsk((asked) => {
    const { company, time, frame, hub } = asked;
    const request = time.leaveRequests.find((r) => r.id === text(frame, 'requestId'));
    if (!request) return GONE;
    const now = hub.world.now();
    const changes = act(asked, request, now);
    if (typeof changes === 'string') return changes;
    const { today } = memberTime(company, request.userId, now);
    const next = { ...given({ ...request, sickRefunded: sickRefundedOf(time, request, today) }), ...changes };
    replaced(time.leaveRequests, next);
    tellLeave(company, next, hub);
    if (request.state === 'approved' || next.state === 'approved')
      tellAbsences(company, next.userId, next, hub);
    tell(asked, next, request);
    return undefined;
  }, 'requestId');

const refusalOf = ({ state, reason }: TimeAbility): string | undefined =>
  state === 'enabled' ? undefined : (reason ?? NOT_ALLOWED);

/** Prices the leave again when it is granted, as the member's hours may have changed since the request. */
function grant({ company, time }: TimeAsk, request: StoredLeave, now: number): Partial<StoredLeave> | string {
  const { userId, fromDay, toDay, span } = request;
  const cover = coverOf(time, userId);
  const days = leaveSpanDays(fromDay, toDay, MAX_LEAVE_REQUEST_DAYS) ?? [];
  const taken = days.find((day) => leaveCollides(cover.get(day) ?? [], span));
  if (taken) return `They already have approved leave on ${taken}.`;
  const priced = priceLeave(days, memberTime(company, userId, now).hoursOn, span);
  return priced.unpriceable === undefined
    ? { days: priced.days, minutes: priced.minutes }
    : TIME_REFUSALS.notInForce(priced.unpriceable);
}

/** Prices waiting requests again after the hours of their days have changed. */
export function repriceLeave(company: CommunityRecord, userId: string, changed: DaySpan, hub: Hub): void {
  const { leaveRequests } = timeOf(company);
  const { hoursOn } = memberTime(company, userId, hub.world.now());
  const waiting = leaveRequests.filter(
    (request) => request.userId === userId && request.state === 'pending' && spansMeet(request, changed),
  );
  for (const request of waiting) {
    const days = request.days.map(({ dayKey }) => dayKey);
    const priced = priceLeave(days, hoursOn, request.span);
    if (priced.unpriceable !== undefined) continue;
    const next = { ...request, days: priced.days, minutes: priced.minutes };
    replaced(leaveRequests, next);
    tellLeave(company, next, hub);
  }
}

const decide = settle(
  (asked, request, now) => {
    const { company, me, frame } = asked;
    const approve = frame.approve === true;
    const refusal = refusalOf(
      timeAbility('decideLeave', actorIn(company, me), subjectIn(company, request.userId), {
        isCompany: true,
        requestState: request.state as RequestState,
        decision: approve ? 'approve' : 'decline',
      }),
    );
    const granted = !refusal && approve ? grant(asked, request, now) : {};
    if (refusal || typeof granted === 'string') return refusal ?? (granted as string);
    const decisionNote = text(frame, 'note').slice(0, MAX_SCHEDULE_NOTE_LEN);
    return {
      ...granted,
      state: approve ? 'approved' : 'declined',
      decidedBy: me,
      decidedAt: now,
      ...(decisionNote ? { decisionNote } : {}),
    };
  },
  ({ company, me, hub }, request) =>
    notifyTime(
      company,
      [request.userId],
      { kind: 'decided', item: leaveItem(request), byUserId: me, outcome: request.state },
      hub,
    ),
);

const cancel = settle(
  ({ company, me, frame }, request, now) => {
    const requestState = request.state as RequestState;
    const about = { isCompany: true, requestedBy: request.requestedBy, requestState };
    const [actor, subject] = [actorIn(company, me), subjectIn(company, request.userId)];
    const settled = request.userId === me && transitionRefusal(requestState, 'cancel' satisfies RequestMove);
    if (frame.approved !== true) {
      const refusal = refusalOf(timeAbility('cancelRequest', actor, subject, about));
      return refusal ? settled || refusal : { state: 'cancelled', cancelledBy: me, decidedAt: now };
    }
    // The request may have been cancelled on another device.
    if (settled && requestState !== 'approved') return settled;
    const { today: todayKey } = memberTime(company, me, now);
    const ability = timeAbility('cancelApprovedLeave', actor, subject, { ...about, span: request, todayKey });
    return refusalOf(ability) ?? { state: 'cancelled', cancelledBy: me, cancelledAt: now };
  },
  ({ company, me, hub }, request, before) => {
    const told = before.state === 'approved' && before.decidedBy;
    if (told && told !== me)
      notifyTime(company, [told], { kind: 'cancelled', item: leaveItem(request) }, hub);
  },
);

const reverse = settle(
  ({ company, me, frame }, request, now) => {
    const ability = timeAbility('undoLeave', actorIn(company, me), subjectIn(company, request.userId), {
      isCompany: true,
      requestState: request.state as RequestState,
    });
    const note = text(frame, 'note').slice(0, MAX_SCHEDULE_NOTE_LEN);
    const undone = {
      state: 'reversed',
      cancelledBy: me,
      decidedAt: now,
      ...(note ? { decisionNote: note } : {}),
    };
    return refusalOf(ability) ?? undone;
  },
  ({ company, me, hub }, request) => {
    if (request.userId === me) return;
    const notice = { kind: 'decided', item: leaveItem(request), byUserId: me, outcome: 'reversed' } as const;
    notifyTime(company, [request.userId], notice, hub);
  },
);

/** Only people who approve or manage leave see that of others. */
const seesLeaveOf = (company: CommunityRecord, me: string, userId: string): boolean =>
  userId === me ||
  [PERM.APPROVE_LEAVE, PERM.MANAGE_LEAVE].some((right) => hasPerm(rightsOf(company, me), right));

export const leave: Concern = {
  features: { leaveSpans: true, leaveCancel: true, leaveCarry: true },
  frames: {
    'leave-types-req': timeAnswer('leave-types', ({ time }) => ({ types: time.leaveTypes })),
    'leave-balance-req': timeAnswer('leave-balance', ({ company, me, frame, hub }) => {
      const [userId, leaveYear] = [text(frame, 'userId'), text(frame, 'leaveYear')];
      const known = company.members.has(userId) && isLeaveYear(leaveYear) && seesLeaveOf(company, me, userId);
      return known ? balanceFrame(company, userId, leaveYear, hub.world.now()) : undefined;
    }),
    'leave-request-list-req': timeAnswer('leave-requests', ({ company, me, frame, hub }) =>
      leaveList(company, me, text(frame, 'scope'), hub.world.now()),
    ),
    'leave-request': timeAsk(ask),
    'leave-request-decide': decide,
    'leave-request-cancel': cancel,
    'leave-request-reverse': reverse,
  },
};
