import { expect, test } from 'vitest';
import type { Roster } from '../../gateway/community/rosters';
import { DAY_MS } from '../../vocabulary/dates/calendar';
import { changed } from '../doubles/hours';
import { askedHours, askedLeave, pricedDay } from '../doubles/requests';
import {
  approverOutLines,
  balanceAfterLine,
  hoursChangeText,
  hoursDecideSummary,
  leaveDecideSummary,
} from './approverLines';
import {
  hoursRequestTitle,
  hoursRequestWhen,
  leaveConfirmText,
  leaveRequestTitle,
  myRequestItems,
  requestChipLabel,
  todayNow,
} from './requestCards';
import { inboxAgeLine, mergeTimeInbox } from './timeInbox';

test('“today” follows the time zone of the member’s schedule', () => {
  const at = (zone: string, now: number) =>
    todayNow({ scheduleToday: { effectiveFrom: '2026-01-01', zone } }, now);
  const newYear = Date.UTC(2026, 11, 31, 23, 30);
  expect([at('Europe/Amsterdam', newYear), at('America/New_York', newYear)]).toEqual([
    '2027-01-01',
    '2026-12-31',
  ]);
  const clocksChange = Date.UTC(2026, 2, 28, 23);
  expect([at('Europe/Amsterdam', clocksChange), at('Europe/London', clocksChange)]).toEqual([
    '2026-03-29',
    '2026-03-28',
  ]);
  expect(at('Nowhere/At_all', clocksChange)).toMatch(/^2026-03-2/);
});

test('own requests: their order, titles, states and questions before an action', () => {
  const [leave, moved] = [askedLeave(), askedHours()];
  expect(myRequestItems([leave], [moved, askedHours({ createdAt: 0 })]).map((item) => item.kind)).toEqual([
    'leave',
    'hours',
    'hours',
  ]);
  expect([leaveRequestTitle('Holiday', leave), hoursRequestTitle(moved)]).toEqual([
    'Holiday · 2 days · 16h',
    'Hours change · 2 days · 1h moved',
  ]);
  expect([hoursRequestWhen(moved, '2026-01-01'), hoursRequestWhen({ changes: [] }, '2026-01-01')]).toEqual([
    'Thu, Mar 5 – Fri, Mar 6',
    '',
  ]);
  const chips = [
    requestChipLabel('reversed', 'leave'),
    requestChipLabel('reversed', 'hours'),
    requestChipLabel('constructor', 'leave'),
  ];
  expect(chips).toEqual(['Undone', 'Unknown', 'Unknown']);
  expect(leaveConfirmText('cancel', leave)).toBe('16h go back to your balance now.');
  expect(leaveConfirmText('cancel', leave, { deducts: false, toldName: 'Ben' })).toBe(
    'The days are yours to work again, and Ben is told.',
  );
  expect(leaveConfirmText('undo', leave)).toMatch('16h go back to your balance');
  expect(leaveConfirmText('undo', leave, { mayBeLost: true })).not.toMatch('16h');
  const sickFor = (minutes: number) => ({ ...leave, sickRefunded: [{ dayKey: '2026-03-05', minutes }] });
  expect(leaveConfirmText('undo', sickFor(480))).toMatch(/^8h go back to your balance/);
  expect(leaveConfirmText('undo', sickFor(960))).not.toMatch(/\dh/);
});

test('the inbox is sorted by age, and only leave from the balance has a deadline', () => {
  const now = new Date(2026, 2, 20, 12).getTime();
  const ago = (days: number) => ({ createdAt: now - days * DAY_MS });
  const items = mergeTimeInbox(
    [
      askedLeave({ id: 'b', ...ago(14) }),
      askedLeave({ id: 'a', ...ago(14), typeId: 'training' }),
      askedLeave({ id: 'done', state: 'approved' }),
      askedLeave({ id: 'new', ...ago(3) }),
    ],
    [askedHours({ id: 'h', ...ago(20), changes: [] })],
    { now, deducts: (typeId) => (typeId === 'training' ? false : undefined) },
  );
  expect(items.map((item) => `${item.id}: ${inboxAgeLine(item)}`)).toEqual([
    'h: asked 20 days ago',
    'a: asked 14 days ago',
    'b: 14 days — under Dutch law this now counts as granted. Decide it.',
    'new: asked 3 days ago · decide by Mar 31',
  ]);
});

test('requests are summed up for the approver', () => {
  const part = askedLeave({
    span: { startMinute: 540, endMinute: 780 },
    days: [{ ...pricedDay('2026-03-05', '9-17', 240), taken: [{ startMinute: 540, minutes: 240 }] }],
    minutes: 240,
  });
  expect([leaveDecideSummary(askedLeave(), 'Ann'), leaveDecideSummary(part, 'Ann')]).toEqual([
    'Ann · 16h across 2 days',
    'Ann · 4h · part of a day',
  ]);
  expect([hoursDecideSummary(askedHours()), hoursChangeText(changed('2026-03-05', '9-17', ''))]).toEqual([
    '1h across 2 days',
    '09:00–17:00 → not working',
  ]);
  const later = { changes: [changed('2026-03-05', '9-17', '10-18')] };
  expect([hoursDecideSummary(later), hoursRequestTitle(later)]).toEqual(['1 day', 'Hours change · 1 day']);
  const after = (...years: [string, number | null][]) =>
    balanceAfterLine({
      balanceAfter: years.map(([leaveYear, remainingMinutes]) => ({ leaveYear, remainingMinutes })),
    });
  expect(after(['2026', -120])).toBe('Balance after this request: −2h — more than they have');
  expect(after(['2026', 240], ['2027', null])).toBe(
    'Balance after this request: 4h (2026), not set up (2027)',
  );
});

test('who else is out: each person once, the approver too', () => {
  const position = { department: 'Ops' };
  const roster = new Map(['ann', 'ben', 'ben2', 'me'].map((id) => [id, { position }])) as unknown as Roster;
  const days = { fromDay: '2026-03-01', toDay: '2026-03-05' };
  const lines = (...ids: string[]) =>
    approverOutLines({
      asked: askedLeave(),
      out: ids.map((userId) => ({ userId, ...days })),
      nameOf: (id) => (id === 'me' ? 'Me' : 'Ben'),
      roster,
      labelFor: (day) => day,
    });
  expect(lines('ann')).toEqual(['Nobody else is out then.']);
  expect(lines('ben', 'ben', 'ben2')).toEqual([
    'Also out then: Ben, Ben.',
    'With this, 3 of the 4 in Ops would be out on 2026-03-05.',
  ]);
  expect(lines('ben', 'ben2', 'me')[1]).toBe('With this, everyone in Ops would be out on 2026-03-05.');
});
