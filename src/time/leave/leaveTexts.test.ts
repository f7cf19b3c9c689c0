import { expect, test } from 'vitest';
import { DAY_MS } from '../../vocabulary/dates/calendar';
import { workweek } from '../doubles/hours';
import { askedLeave } from '../doubles/requests';
import type { LeaveRequest } from '../records';
import { deciderParts, describeLeaveBalance, describeLeaveRequest, leaveRequestWhen } from './leaveTexts';

const names = new Map([
  ['a', 'Zoe'],
  ['b', 'Ben'],
  ['c', 'Cleo'],
  ['d', 'Dan'],
  ['e', 'Eve'],
]);
const context = {
  viewerId: 'ann',
  ownerId: 'owner',
  managerId: 'a',
  nameOf: (id: string) => names.get(id) ?? 'someone',
};

test.each([
  ['a', '', 'Waiting for Zoe'],
  ['b a owner', '', 'Waiting for Zoe, Ben or the owner'],
  ['a b c', '', 'Waiting for Zoe, Ben or 1 other'],
  ['a b c owner', '', 'Waiting for Zoe, Ben or 2 others'],
  ['owner ann', '', 'Waiting for the owner — nobody else here can approve your leave'],
  ['', '', 'Nobody can decide this right now — ask the owner'],
  ['d a owner', 'd', 'Dan is away — Zoe or the owner can decide'],
  ['d e owner', 'e d', 'Dan and Eve are away — the owner can decide'],
  ['d e', 'd e', 'Waiting for Dan or Eve'],
  ['d ann', 'd', 'Waiting for Dan'],
])('deciders %s, away %s', (deciders, away, sentence) => {
  const ids = (text: string) => text.split(' ').filter(Boolean);
  const parts = deciderParts(ids(deciders), context, undefined, ids(away));
  expect(parts.map((part) => part.text).join('')).toBe(sentence);
});

const at = new Date(2026, 2, 10, 12).getTime();
test.each<[Partial<LeaveRequest>, boolean | undefined, string, string]>([
  [
    { createdAt: at - 14 * DAY_MS + 1 },
    undefined,
    'pending',
    'Waiting for a decision · asked 13 days ago · counts as granted on Mar 10 if nobody answers',
  ],
  [
    { createdAt: at - 14 * DAY_MS },
    undefined,
    'overdue',
    'Waiting for a decision · asked 14 days ago · 14 days without an answer — under Dutch law it now counts as granted',
  ],
  [{ createdAt: at - 20 * DAY_MS }, false, 'pending', 'Waiting for a decision · asked 20 days ago'],
  [{ createdAt: at + 5 }, false, 'pending', 'Waiting for a decision · asked today'],
  [
    { state: 'approved', decidedBy: 'b', decidedAt: at, decisionNote: 'Enjoy' },
    true,
    'approved',
    'Approved by Ben on Mar 10 — “Enjoy” · 16h taken from your balance',
  ],
  [
    { state: 'approved', decidedBy: 'ann', sickRefunded: [{ dayKey: '2026-03-05', minutes: 480 }] },
    true,
    'approved',
    'Approved · 16h taken from your balance · sick Thu, Mar 5 while on leave · 8h returned',
  ],
  [{ state: 'declined', decidedBy: 'ann' }, true, 'declined', 'Declined by someone'],
  [{ state: 'cancelled' }, true, 'muted', 'You withdrew this'],
  [
    { state: 'cancelled', cancelledAt: at, decidedBy: 'b' },
    true,
    'muted',
    'You cancelled this on Mar 10 · approved by Ben · 16h returned',
  ],
  [
    {
      state: 'reversed',
      cancelledBy: 'b',
      decidedAt: at,
      sickRefunded: [{ dayKey: '2026-03-05', minutes: 480 }],
    },
    true,
    'muted',
    'Undone by Ben on Mar 10 · 8h returned',
  ],
  [{ state: 'reversed', cancelledBy: 'b', decidedAt: at }, false, 'muted', 'Undone by Ben on Mar 10'],
  [
    { state: 'constructor' },
    true,
    'unknown',
    'This request is in a state this version of Rozerivu can’t read yet.',
  ],
])('the text about a leave request, case %#', (fields, deducts, tone, sentence) => {
  const told = describeLeaveRequest(askedLeave(fields), { ...context, now: at, deducts });
  expect([told.tone, told.parts.map((part) => part.text).join('')]).toEqual([tone, sentence]);
});

test('hours that had lapsed when leave was undone aren’t told as returned', () => {
  const undone = askedLeave({ state: 'reversed', decidedAt: at });
  const told = (isLost: boolean) =>
    describeLeaveRequest(undone, { ...context, now: at, mayBeLost: () => isLost }).parts.at(-1)?.text;
  expect([told(false), told(true)]).toEqual([' · 16h returned', ' on Mar 10']);
});

test('days name their year when it is another, and unreadable ones are left out', () => {
  const over = { fromDay: '2026-12-31', toDay: '2027-01-01' };
  expect(leaveRequestWhen(over, '2026-12-01')).toBe('Thu, Dec 31 – Fri, Jan 1, 2027');
  const part = { fromDay: '2026-03-05', toDay: '2026-03-05', span: { startMinute: 540, endMinute: 780 } };
  expect(leaveRequestWhen(part, '2026-12-01')).toBe('Thu, Mar 5 · 09:00–13:00');
  expect(leaveRequestWhen({ fromDay: '', toDay: '' }, '2026-12-01')).toBe('');
});

test('the balance is shown in days or hours, whichever the schedule counts leave in', () => {
  const told = (remainingMinutes: number | null, mode?: 'fullDays' | 'partialDays') => {
    const { headline, secondary } = describeLeaveBalance(
      { remainingMinutes },
      mode ? workweek('9-17', { mode }) : null,
    );
    return [headline, secondary];
  };
  expect(told(2400, 'fullDays')).toEqual(['You have ≈ 5 days left', '40h']);
  expect(told(2400, 'partialDays')).toEqual(['You have 40h left', '≈ 5 days']);
  expect(told(-90)).toEqual(['You are 1h 30m over', undefined]);
  expect(describeLeaveBalance({ remainingMinutes: 60 }, null, true).headline).toBe('You had 1h left');
  expect(describeLeaveBalance({ remainingMinutes: -60 }, null, true).headline).toBe('You were 1h over');
  expect(told(null)).toEqual(['Your leave has not been set up yet', undefined]);
});
