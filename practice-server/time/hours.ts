import { hoursRequestSpan } from '../../src/time/approvals/timeInbox';
import { TIME_REFUSALS } from '../../src/time/approvals/timeRefusals';
import { parseDayBlocks } from '../../src/time/hours/blockReaders';
import { overlongDay } from '../../src/time/hours/dailyRest';
import { sameDayBlocks } from '../../src/time/hours/dayBlocks';
import { hoursEditWindow } from '../../src/time/hours/hoursEditorRules';
import {
  staleDayKeys,
  validateChangeWindow,
  validateDayChanges,
  validateNeutral,
} from '../../src/time/hours/scheduleChange';
import { planOwnWrite } from '../../src/time/hours/workingRules';
import type { DayChange, HoursRequest, ScheduleDeviation } from '../../src/time/records';
import { hasPerm, PERM } from '../../src/vocabulary/community/permissions';
import { compareDays, isCalendarDay } from '../../src/vocabulary/dates/calendar';
import { given } from '../../src/vocabulary/given';
import { MAX_SCHEDULE_NOTE_LEN } from '../../src/vocabulary/limits';
import { NOT_ALLOWED } from '../communities/communityFrames';
import { type CommunityRecord, outranks, rightsOf } from '../communities/communityRecords';
import type { Concern } from '../concern';
import { objects, text } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import { awayToday } from './absences';
import {
  type CompanyTime,
  decidersOf,
  horizonOf,
  memberTime,
  replaced,
  type TimeAsk,
  timeAnswer,
  timeAsk,
  timeOf,
} from './companyTime';
import { repriceLeave } from './leave';
import { coverOf } from './leaveLedger';
import { hoursItem, notifyDeciders, notifyTime } from './timeNotices';

const GONE = 'That request is gone.';

interface OwnChange {
  readonly changes: readonly DayChange[];
  readonly direct: boolean;
}

/** A day of the change that has approved leave: its hours can't change any more, as the leave was charged for them. */
function dayOnLeave(time: CompanyTime, userId: string, changes: readonly DayChange[]) {
  const cover = coverOf(time, userId);
  return changes.find(({ dayKey }) => cover.has(dayKey))?.dayKey;
}

/** Reads a member's change of their own hours; returns the text of a refusal when it breaks a rule. */
function readChange({ company, time, me, frame, hub }: TimeAsk): OwnChange | string {
  const { today, nowMinute, hoursOn, normalOn, rulesOn } = memberTime(company, me, hub.world.now());
  const changes = objects(frame, 'changes')
    .map((edit): DayChange => {
      const dayKey = text(edit, 'dayKey');
      const revert = edit.blocks === null;
      const to = revert ? (normalOn(dayKey) ?? []) : parseDayBlocks(edit.blocks);
      return { dayKey, from: hoursOn(dayKey) ?? [], to, ...(revert ? { revert } : {}) };
    })
    .sort((a, b) => compareDays(a.dayKey, b.dayKey));
  const { firstDay, lastDay } = hoursEditWindow(today, horizonOf(company));
  const onLeave = dayOnLeave(time, me, changes);
  const tooLong = overlongDay(changes, today);
  const real = changes.filter(({ from, to }) => !sameDayBlocks(from, to));
  const canManageOwn = hasPerm(rightsOf(company, me), PERM.MANAGE_OWN_SCHEDULE);
  const plan = planOwnWrite({ changes: real, rulesFor: rulesOn, canManageOwn, today, nowMinute });
  const refusal =
    validateDayChanges(changes) ??
    (changes.some(({ dayKey }) => !hoursOn(dayKey)) ? 'You have no working schedule on that day.' : null) ??
    validateChangeWindow(changes, { earliestDay: firstDay, latestDay: lastDay }) ??
    validateNeutral(changes) ??
    (onLeave ? TIME_REFUSALS.ownDayCoveredByLeave(onLeave) : null) ??
    (tooLong ? TIME_REFUSALS.dayTooLong(tooLong) : null) ??
    plan.refusals[0]?.reason;
  return refusal ?? { changes, direct: plan.direct };
}

const deviationsFrame = (company: CommunityRecord, userId: string, fromDay: string, toDay: string) => ({
  type: 'schedule-deviations',
  communityId: company.id,
  userId,
  fromDay,
  toDay,
  deviations: (timeOf(company).deviations.get(userId) ?? []).filter(
    ({ dayKey }) => dayKey >= fromDay && dayKey <= toDay,
  ),
  corrections: [],
});

function apply(company: CommunityRecord, userId: string, changes: readonly DayChange[], hub: Hub): void {
  const { deviations } = timeOf(company);
  const changed = new Set(changes.map((change) => change.dayKey));
  const fresh = changes
    .filter((change) => !change.revert)
    .map(({ dayKey, to }): ScheduleDeviation => ({ dayKey, blocks: to, updatedAt: hub.world.now() }));
  const kept = (deviations.get(userId) ?? []).filter(({ dayKey }) => !changed.has(dayKey));
  deviations.set(userId, [...kept, ...fresh]);
  const span = hoursRequestSpan(changes);
  if (span) repriceLeave(company, userId, span, hub);
}

export function hoursList(company: CommunityRecord, reader: string, scope: string, now: number) {
  const approvers = (userId: string) => decidersOf(company, userId, PERM.APPROVE_SCHEDULE);
  const wanted = (request: HoursRequest) =>
    scope === 'pending'
      ? request.state === 'pending' &&
        company.members.has(request.userId) &&
        approvers(request.userId).includes(reader)
      : request.userId === reader;
  const view = (request: HoursRequest) => {
    if (request.state !== 'pending') return request;
    const deciderIds = approvers(request.userId);
    return { ...request, deciderIds, awayDeciderIds: awayToday(company, deciderIds, now) };
  };
  return {
    communityId: company.id,
    scope: scope === 'pending' ? scope : 'mine',
    requests: timeOf(company).hoursRequests.filter(wanted).reverse().map(view),
  };
}

function tellRequests(company: CommunityRecord, userId: string, hub: Hub): void {
  const list = (scope: string) => (reader: string) => ({
    type: 'schedule-requests',
    ...hoursList(company, reader, scope, hub.world.now()),
  });
  hub.push([userId], list('mine'));
  hub.push(decidersOf(company, userId, PERM.APPROVE_SCHEDULE), list('pending'));
}

function setOwn(asked: TimeAsk): string | undefined {
  const { company, me, frame, hub } = asked;
  if (text(frame, 'userId') !== me) return NOT_ALLOWED;
  const read = readChange(asked);
  if (typeof read === 'string') return read;
  if (!read.direct) return 'That change needs an approval. Ask for it.';
  apply(company, me, read.changes, hub);
  // Only who has changed the hours is sent them: after a decision, the member's own device has to ask.
  const span = hoursRequestSpan(read.changes);
  if (span) hub.push([me], deviationsFrame(company, me, span.fromDay, span.toDay));
  return undefined;
}

function ask(asked: TimeAsk): string | undefined {
  const { company, time, me, frame, hub } = asked;
  const read = readChange(asked);
  if (typeof read === 'string') return read;
  const request = given({
    id: newId(),
    userId: me,
    requestedBy: me,
    state: 'pending',
    createdAt: hub.world.now(),
    changes: read.changes,
    note: text(frame, 'note').slice(0, MAX_SCHEDULE_NOTE_LEN) || undefined,
  }) as HoursRequest;
  time.hoursRequests.push(request);
  tellRequests(company, me, hub);
  notifyDeciders(company, hoursItem(request), hub);
  return undefined;
}

const onPending = (act: (ask: TimeAsk, request: HoursRequest) => string | undefined) =>
  timeAsk((asked) => {
    const request = asked.time.hoursRequests.find((r) => r.id === text(asked.frame, 'requestId'));
    if (!request) return GONE;
    if (request.state !== 'pending') return 'This request has already been decided or withdrawn.';
    return act(asked, request);
  }, 'requestId');

const decide = onPending(({ company, time, me, frame, hub }, request) => {
  const { userId, changes } = request;
  if (!decidersOf(company, userId, PERM.APPROVE_SCHEDULE).includes(me)) return NOT_ALLOWED;
  const approve = frame.approve === true;
  const { hoursOn } = memberTime(company, userId, hub.world.now());
  if (approve && staleDayKeys(changes, hoursOn).length > 0)
    return 'Their hours have changed since they asked. They have to ask again.';
  const onLeave = approve && dayOnLeave(time, userId, changes);
  if (onLeave) return TIME_REFUSALS.dayCoveredByLeave(onLeave);
  const note = text(frame, 'note').slice(0, MAX_SCHEDULE_NOTE_LEN);
  const outcome = approve ? 'approved' : 'declined';
  const next = {
    ...request,
    state: outcome,
    decidedBy: me,
    decidedAt: hub.world.now(),
    ...(note ? { decisionNote: note } : {}),
  };
  replaced(time.hoursRequests, next);
  if (approve) apply(company, userId, changes, hub);
  tellRequests(company, userId, hub);
  notifyTime(company, [userId], { kind: 'decided', item: hoursItem(request), byUserId: me, outcome }, hub);
  return undefined;
});

const cancel = onPending(({ company, time, me, hub }, request) => {
  if (request.userId !== me) return NOT_ALLOWED;
  replaced(time.hoursRequests, { ...request, state: 'cancelled', decidedBy: me, decidedAt: hub.world.now() });
  tellRequests(company, me, hub);
  return undefined;
});

/** Only people who approve or manage hours see those of others. */
const seesHoursOf = (company: CommunityRecord, me: string, userId: string): boolean =>
  userId === me ||
  (outranks(company, me, userId) &&
    [PERM.APPROVE_SCHEDULE, PERM.MANAGE_SCHEDULE].some((right) => hasPerm(rightsOf(company, me), right)));

export const hours: Concern = {
  features: { flexHours: true, holidays: true },
  frames: {
    'member-schedule-list-req': timeAnswer('member-schedules', ({ company, time, me, frame }) => {
      const userId = text(frame, 'userId');
      return seesHoursOf(company, me, userId)
        ? { userId, schedules: time.schedules.get(userId) ?? [] }
        : undefined;
    }),
    'schedule-deviation-list-req': timeAnswer('schedule-deviations', ({ company, me, frame }) => {
      const [userId, fromDay, toDay] = [text(frame, 'userId'), text(frame, 'fromDay'), text(frame, 'toDay')];
      const known = isCalendarDay(fromDay) && isCalendarDay(toDay) && seesHoursOf(company, me, userId);
      return known ? deviationsFrame(company, userId, fromDay, toDay) : undefined;
    }),
    'working-rules-req': timeAnswer('working-rules', ({ time }) => time.rules),
    'holiday-calendars-req': timeAnswer('holiday-calendars', ({ time }) => time.holidays),
    'schedule-request-list-req': timeAnswer('schedule-requests', ({ company, me, frame, hub }) =>
      hoursList(company, me, text(frame, 'scope'), hub.world.now()),
    ),
    'schedule-deviation-set': timeAsk(setOwn, 'userId'),
    'schedule-change-request': timeAsk(ask),
    'schedule-change-decide': decide,
    'schedule-request-cancel': cancel,
  },
};
