import { expect, test } from 'vitest';
import { PERM } from '../../vocabulary/community/permissions';
import { hours } from '../doubles/hours';
import { parseRequestState, transitionRefusal } from './requestStates';
import {
  type TimeAbilityContext,
  type TimeAction,
  type TimeActor,
  type TimeSubject,
  timeAbility,
} from './timeAbility';
import { TIME_REFUSALS as no } from './timeRefusals';

const person = (userId: string, maxRank: number, perms = 0): TimeActor & TimeSubject => ({
  userId,
  maxRank,
  perms,
  isOwner: maxRank === Infinity,
  scheduleFrom: '2026-01-01',
});
const ann = person('ann', 1);
const boss = person('boss', 5, PERM.MANAGE_SCHEDULE | PERM.APPROVE_LEAVE | PERM.MANAGE_LEAVE);
const owner = person('owner', Infinity, boss.perms);

const told = (
  action: TimeAction,
  actor: TimeActor,
  subject: TimeSubject,
  context: TimeAbilityContext = {},
) => {
  const { state, reason } = timeAbility(action, actor, subject, { isCompany: true, ...context });
  return reason ?? state;
};
const days = (fromDay: string, toDay = fromDay) => ({ span: { fromDay, toDay } });
const window = { earliestDay: '2026-01-01', latestDay: '2026-12-31' };
const cover = new Map([['2026-03-05', hours('14-17')]]);
const morning = { startMinute: 540, endMinute: 780 };
const afternoon = { startMinute: 780, endMinute: 1020 };

test.each<[string, TimeSubject, TimeAbilityContext]>([
  ['hidden', boss, {}],
  ['hidden', ann, { isCompany: false }],
  [no.noSchedule, { ...ann, scheduleFrom: null }, days('2026-01-01', '2026-12-01')],
  ['Leave cannot be requested beyond 2026-12-31.', ann, { ...days('2026-12-30', '2027-01-02'), window }],
  ['enabled', ann, days('2026-01-01', '2026-04-02')],
  [no.leaveSpan, ann, days('2026-01-01', '2026-04-03')],
  [no.leaveSpan, ann, days('2026-01-02', '2026-01-01')],
  [no.leaveHours, ann, { ...days('2026-01-01', '2026-01-02'), hours: morning }],
  [no.maxPendingLeave, ann, { pendingCount: 5 }],
  ['enabled', ann, { ...days('2026-03-05'), approvedCover: cover, hours: morning }],
  [
    no.leaveOverlapHours('2026-03-05'),
    ann,
    { ...days('2026-03-05'), approvedCover: cover, hours: afternoon },
  ],
  [no.leaveOverlap('2026-03-05'), ann, { ...days('2026-03-01', '2026-03-09'), approvedCover: cover }],
  [no.leaveOverlap('2026-03-05'), ann, { ...days('2026-03-05'), approvedDays: new Set(['2026-03-05']) }],
  [no.notInForce('2026-03-05'), ann, { ...days('2026-03-05'), pricing: { unpriceable: '2026-03-05' } }],
  [no.nothingToTake, ann, { ...days('2026-03-07'), pricing: { days: [], minutes: 0 } }],
])('asking for leave: %s', (answer, subject, context) => {
  expect(told('requestLeave', ann, subject, context)).toBe(answer);
});

test.each<[TimeAction, TimeActor, TimeSubject, TimeAbilityContext, string]>([
  ['setSchedule', owner, owner, {}, 'enabled'],
  ['setSchedule', boss, boss, {}, 'hidden'],
  ['setSchedule', boss, person('peer', 5), {}, no.setScheduleRank],
  ['setSchedule', boss, ann, {}, 'enabled'],
  ['setSchedule', ann, boss, {}, 'hidden'],
  ['undoLeave', boss, ann, { requestState: 'declined' }, 'hidden'],
  ['undoLeave', boss, ann, { requestState: 'approved' }, 'enabled'],
  ['cancelRequest', ann, ann, { requestedBy: 'ann', requestState: 'pending' }, 'enabled'],
  ['cancelRequest', ann, ann, { requestedBy: 'boss', requestState: 'pending' }, 'hidden'],
  ['decideLeave', boss, ann, {}, 'enabled'],
  ['decideLeave', boss, boss, {}, 'hidden'],
  ['decideLeave', boss, owner, {}, no.decideLeaveRank],
  [
    'decideLeave',
    boss,
    ann,
    { requestState: 'approved', decision: 'decline' },
    'This request has already been approved and cannot be declined.',
  ],
])(
  '%s goes by rights, ranks and the state of the request (case %#)',
  (action, actor, subject, context, answer) => {
    expect(told(action, actor, subject, context)).toBe(answer);
  },
);

test.each([
  ['2026-03-04', 'enabled'],
  ['2026-03-05', no.cancelLeaveStarted],
  ['2026-03-07', 'hidden'],
])('leave from 5 to 6 March, cancelled on %s', (todayKey, answer) => {
  const context = { requestedBy: 'ann', requestState: 'approved' as const, todayKey };
  expect(told('cancelApprovedLeave', ann, ann, { ...context, ...days('2026-03-05', '2026-03-06') })).toBe(
    answer,
  );
});

test('an unknown request state counts as cancelled', () => {
  expect(['PENDING', '', undefined, 'constructor'].map(parseRequestState)).toEqual(
    Array(4).fill('cancelled'),
  );
  expect(transitionRefusal('cancelled', 'cancel')).toBe(
    'This request has been cancelled and cannot be cancelled.',
  );
});
