import { expect, test } from 'vitest';
import type { TimeNotice } from '../../time/records';
import { calendarDayLabel } from '../../vocabulary/dates/timeLabels';
import { noticeAsksToDecide, timeNoticeLines, timeNoticeTag, timeSpanLabel } from './timeNoticeTexts';

const TODAY = '2026-03-16';
const DAY = calendarDayLabel(TODAY, TODAY);
const days = { fromDay: TODAY, toDay: TODAY };

function notice(kind: string, fields: Partial<TimeNotice> = {}, item: Partial<TimeNotice['item']> = {}) {
  return {
    kind,
    communityId: 'c1',
    item: { id: 'r1', kind: 'leave', userId: 'ann', ...item },
    ...fields,
  } as TimeNotice;
}

test.each([
  [notice('request', {}, days), 'Time off request', `Ann · ${DAY}`],
  [notice('request', {}, { kind: 'hours' }), 'Hours change request', 'Ann'],
  [notice('escalated'), 'Time off request', 'Ann — the people who usually decide are away'],
  [notice('nudge', { ageDays: 1 }), 'Ann’s time off request has waited 1 day', 'Waiting for a decision'],
  [
    notice('nudge', {}, { kind: 'hours', ...days }),
    'Ann’s hours change request has waited 0 days',
    `Waiting for a decision · ${DAY}`,
  ],
  [notice('step', {}, days), 'An absence follow-up is due', `Due ${DAY} · see the calendar`],
  [notice('step'), 'An absence follow-up is due', 'See the calendar'],
  [notice('absence', {}, days), 'Someone on your team is away', 'See who in the calendar'],
  [notice('cancelled', {}, days), 'Ann cancelled their time off', `Approved earlier · ${DAY}`],
  [notice('decided', { outcome: 'reversed' }), 'Your time off was undone', 'By Bob'],
  [notice('decided', { outcome: 'rejected' }, days), 'Your time off was declined', `By Bob · ${DAY}`],
  [
    notice('expiry', { minutes: 450 }, days),
    '7h 30m of your leave is due to expire',
    `It expires on ${DAY} — plan time off before then to use it`,
  ],
  [notice('expiry'), '0m of your leave is due to expire', 'Plan time off to use it'],
])('the text of %j', (given, title, body) => {
  expect(timeNoticeLines(given, { subjectName: 'Ann', byName: 'Bob' }, TODAY)).toEqual({ title, body });
});

test('only leave from the balance counts as granted without an answer', () => {
  const context = { subjectName: 'Ann', deducts: true };
  expect(timeNoticeLines(notice('nudge', {}, days), context, TODAY)?.body).toBe(
    `Under Dutch law it counts as granted after 14 days · ${DAY}`,
  );
});

test('a notice without names says nothing about them, and an unknown one nothing at all', () => {
  const nobody = { subjectName: '' };
  expect(timeNoticeLines(notice('request', {}, days), nobody, TODAY)?.body).toBe(DAY);
  const approved = notice('decided', { outcome: 'approved' });
  expect(timeNoticeLines(approved, nobody, TODAY)).toEqual({ title: 'Your time off was approved', body: '' });
  expect(timeNoticeLines(notice('toString'), nobody, TODAY)).toBeUndefined();
});

test('a span names a year only where it is another one', () => {
  const label = timeSpanLabel('2026-12-30', '2027-01-02', TODAY);
  expect(label.split(' – ').map((day) => /20\d\d/.test(day))).toEqual([false, true]);
});

test('a notice is shown under its request, or under the day on which leave expires', () => {
  expect(timeNoticeTag(notice('nudge', {}, days))).toBe('time:c1:r1');
  expect(timeNoticeTag(notice('expiry', {}, { fromDay: '2026-03-31' }))).toBe('mytime:c1:2026-03-31');
  expect(timeNoticeTag(notice('expiry'))).toBe('mytime:c1:r1');
  expect(['request', 'escalated', 'nudge', 'step', undefined].map(noticeAsksToDecide)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
});
